/** A constructed value is described as notes, tables and buttons; one component draws them all. */
import { h, type FunctionalComponent } from 'vue';
import type { ObjectId, PacketNode } from '../../../Common/Packet';
import type { PropertyElement } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { PropertyNumberOf } from '../../Common/Values/PropertyNodes';
import { useRendererContext, type Renderer, type RendererContext, type RendererProps } from './Contract';
import type { Line } from './LineRenderer';
import { IsGone } from './ReferredObjects';
import ValueSheet from './ValueSheet.vue';

export interface SheetAction {
    kind: 'edit' | 'add' | 'remove';
    label: string;
    /** For screen readers, where the label doesn't tell which row is meant. */
    name?: string;
    /** Why it can't be done. */
    refusal?: string;
    run: () => void;
}

/** Several lines stand side by side. */
export type Cell = Line | Line[];

export interface SheetTable {
    title?: string;
    /** Without them, the first cell of each row is its heading. */
    columns?: readonly string[];
    /** The places of the columns in a fixed-width font. */
    mono?: readonly number[];
    rows: readonly (readonly Cell[])[];
    /** The button at the end of each row. */
    action?: (index: number) => SheetAction;
}

export type Block = Line | { heading: string } | SheetTable | SheetAction;

export interface SheetSource extends RendererContext {
    value: PacketNode | undefined;
    propertyNumber: number | undefined;
    /** The words for an object of this device, marked where it is gone. */
    referring(text: string, object: ObjectId | undefined): Line;
    /** What is said here rests on these properties too: they are read when the user opens or refreshes the page, and each minute. */
    restsOn(object: ObjectId, ...properties: number[]): void;
}

export const Muted = (text: string): Line => ({ text, mark: 'muted' });

export const TableOr = (emptyNote: string, table: SheetTable): Block => (table.rows.length > 0 ? table : Muted(emptyNote));

/** Blocks that are false or empty are left out. `inline` puts them on one line. */
export function SheetRenderer(
    { inline, ...renderer }: Omit<Renderer, 'component'> & { inline?: boolean },
    blocksOf: (source: SheetSource) => (Block | false | undefined)[],
): Renderer {
    const component: FunctionalComponent<RendererProps> = ({ property }) => {
        const context = useRendererContext().value;
        const value = property?.PropertyValue;
        const grounds: PropertyElement[][] = [];
        const source: SheetSource = {
            ...context,
            value,
            propertyNumber: PropertyNumberOf(property),
            referring(text, object) {
                if (!object || !IsGone(context, object)) return text;
                // One that is newer than the Object_List answers.
                source.restsOn(object, PROPERTY.OBJECT_NAME);
                return { text: `${text}, not on this device`, mark: 'bad' };
            },
            restsOn: ({ type, instance }, ...properties) =>
                void grounds.push(
                    properties.map(propertyIdentifier => ({
                        objectType: type,
                        objectInstance: instance,
                        propertyIdentifier,
                    })),
                ),
        };
        const blocks = blocksOf(source).filter((block): block is Block => !!block);
        return h(ValueSheet, { inline, blocks, grounds });
    };
    component.props = ['property', 'type', 'textConversion'];
    return { ...renderer, component };
}
