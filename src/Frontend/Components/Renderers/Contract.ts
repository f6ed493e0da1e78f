import { computed, inject, provide, shallowRef, type Component, type InjectionKey, type Ref } from 'vue';
import type { PropertyNode } from '../../../Common/Records/Properties';
import type { NumberOrText } from '../../../Common/Tasks';
import type { ObjectProperties } from '../../Common/Values/PropertyNodes';
import type { PropertyMap } from '../../stores/PropertyMap';

/** What every renderer is given. It shows the value without its units and never changes the node. */
export interface RendererProps {
    property?: PropertyNode | null;
    /** The property's number; inside a priority slot that of the Priority_Array. */
    type?: NumberOrText;
    /** The State_Text of a Present_Value. */
    textConversion?: string | false;
}

export interface Renderer {
    component: Component;
    /** `line` fits a table's cell, `block` stands beside its label, `wide` under it. */
    layout: 'line' | 'block' | 'wide';
    /** The members that it can draw, where a property's number alone may lead to it. Any other value goes to the outline. */
    reads?: readonly string[];
}

export interface PropertyActionContext {
    path?: string;
    property?: PropertyNode;
    /** The property's number: `index` from a row, `key` from a priority slot. */
    index?: NumberOrText;
    key?: number;
    priority?: number;
    /** Of an array: `property` is that element alone. */
    arrayIndex?: number;
}

/** What a host tells the renderers inside it of their object. A renderer leaves out the controls that need what is absent. */
export interface RendererContext {
    readonly objectPath?: string;
    readonly objectType?: number | null;
    readonly objectProperties?: ObjectProperties;
    /** What has been read of other objects. */
    readonly allProperties?: PropertyMap;
    /** How often the user has asked for the page to be read again. */
    readonly refreshes?: number;
    /** The object type whose Present_Value names bare enumerated values. */
    readonly presentValueObjectType?: number | null;
    /** Absent where the host carries out no actions. */
    readonly requestPropertyAction?: (action: 'write' | 'readRange', context?: PropertyActionContext) => void;
}

const CONTEXT: InjectionKey<Readonly<Ref<RendererContext>>> = Symbol('renderer context');
const noContext = shallowRef<RendererContext>({});

export const provideRendererContext = (context: () => RendererContext): void => provide(CONTEXT, computed(context));

export const useRendererContext = (): Readonly<Ref<RendererContext>> => inject(CONTEXT, noContext);
