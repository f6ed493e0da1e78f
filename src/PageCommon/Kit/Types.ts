import { CircleAlert, CircleCheck, Info, TriangleAlert } from '@lucide/vue';
import type { Component } from 'vue';

export type Tone = 'success' | 'warning' | 'danger' | 'info';
export type Family = 'input' | 'output' | 'value' | 'lifecycle' | 'infrastructure' | 'device' | 'unknown';
export type ButtonVariant = 'primary' | 'quiet' | 'link' | 'danger' | 'destructive';
/** 112 px, 360 px or all there is; without one, 240 px. */
export type FieldWidth = 'short' | 'long' | 'full';
export type RowKey = string | number;

/** A colour never stands alone: each tone has its icon. */
export const TONE_ICONS: Record<Tone, Component> = {
    success: CircleCheck,
    warning: CircleAlert,
    danger: TriangleAlert,
    info: Info,
};

export interface Option<Value> {
    value: Value;
    label: string;
    /** Muted text beside or under the label, such as the number of a property. */
    note?: string;
    /** Further names, such as an abbreviation: typed in full, each of them names this option too. */
    names?: readonly string[];
    icon?: Component;
    tip?: string;
    disabled?: boolean;
    /** Comes before others that fit a typed text equally well. */
    isLikely?: boolean;
    /** Stands for another way to choose: typed text takes it only by its full label. */
    isOtherWay?: boolean;
    /** A heading over this option and those after it that have the same. */
    group?: string;
}

export interface NavGroup<Value> {
    /** Items of a group without a label stand on their own and never fold. */
    label?: string;
    items: readonly Option<Value>[];
}

export interface MenuItem {
    label: string;
    icon?: Component;
    tip?: string;
    disabled?: boolean;
    run: () => unknown;
}
export type MenuEntry = MenuItem | 'separator';

export interface Point {
    x: number;
    y: number;
}

export interface Column<Row> {
    /** Also the name of the slot that draws the column's cells. */
    key: string;
    label: string;
    /** In pixels. Columns without one share the rest, which is never less than 96 for each. */
    width?: number;
    number?: boolean;
    mono?: boolean;
    /** The cell's text, where no slot draws it. */
    text?: (row: Row) => string | number | undefined;
}
