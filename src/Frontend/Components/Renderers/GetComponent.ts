/** Chooses the one renderer that draws a property. */
import { h, type Component, type FunctionalComponent } from 'vue';
import { IsListOrArrayProperty } from '../../../Common/ObjectTypeProperties';
import { EntriesOf, MembersOf, type PacketNode } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { GetDataTypeNameFromPropertyValue } from '../../Common/Values/Enumerations';
import { HasArrayInPropertyValue } from '../../Common/Values/PropertyGetters';
import { IdentifierOf, PropertyNumberOf } from '../../Common/Values/PropertyNodes';
import {
    GetObjectTypeRenderer,
    GetPropertyIdentifierRenderer,
    type RenderTypeRow,
} from '../../Common/Values/PropertyRenderTypes';
import { ValueSummary } from '../../Common/Wording/ValueSummary';
import AsJson from './AsJson.vue';
import { authorizationRenderers } from './Authorization';
import type { Renderer, RendererProps } from './Contract';
import { LineRenderer } from './LineRenderer';
import { networkRenderers } from './Networks';
import { primitiveRenderers } from './Primitives';
import PriorityArray from './PriorityArray.vue';
import PropertyAccessError from './PropertyAccessError.vue';
import { recipientRenderers } from './Recipients';
import { referenceRenderers } from './References';
import { scheduleRenderers } from './Schedules';
import { smallValueRenderers } from './SmallValues';

type Node = PropertyNode | null | undefined;

/** By render type: the name of the value's member, or what the property's row in the render-type table says. */
const RENDERERS = new Map<string, Renderer>(
    Object.entries({
        ...primitiveRenderers,
        ...smallValueRenderers,
        ...scheduleRenderers,
        ...recipientRenderers,
        ...referenceRenderers,
        ...networkRenderers,
        ...authorizationRenderers,
        PriorityArray: {
            component: (props: RendererProps) => h(PriorityArray, { ...props, valueView: ValueLine }),
            layout: 'wide',
        },
    }),
);

/** Lists that mean something only as a whole: a table, or elements that are told apart by their place. */
export const WHOLE_VALUE_DATATYPES: ReadonlySet<string> = new Set(
    `AbstractSyntaxType SCHubConnection AccessToken AddressBinding AuthorizationPolicy AuthorizationScopeDescription
    BACnetDailySchedule CalendarEntry DailySchedule Destination DeviceObjectPropertyReference DeviceObjectReference
    ObjectPropertyReference ReadAccessResult ReadAccessSpecification SpecialEvent TimeStamp ValueSource`.split(/\s+/),
);

const outline: Renderer = { component: AsJson, layout: 'block' };
const accessError: Renderer = { component: PropertyAccessError, layout: 'line' };
const UndefinedPropertyError = LineRenderer(() => ({ text: 'N/A', mark: 'error' }));
const NoDecodedValue = LineRenderer(({ property }, { objectType }) => {
    const isList = IsListOrArrayProperty(
        objectType ?? IdentifierOf(property)?._objectType ?? NaN,
        PropertyNumberOf(property) ?? NaN,
    );
    return { text: isList ? 'Empty list.' : 'No value decoded.', mark: 'muted' };
});

/** The row of the object type comes first. */
function rowsOf(node: Node): RenderTypeRow[] {
    const number = PropertyNumberOf(node);
    return [GetObjectTypeRenderer(IdentifierOf(node)?._objectType, number), GetPropertyIdentifierRenderer(number)].filter(
        row => row !== false,
    );
}

const memberNames = (value: PacketNode | undefined) => EntriesOf(value).map(([name]) => name);

export const RendersWholeValue = (value: PacketNode | undefined): boolean =>
    memberNames(value).some(name => WHOLE_VALUE_DATATYPES.has(name));

const rowRenderer = (node: Node) => RENDERERS.get(rowsOf(node)[0]?.renderType ?? '');

/** A property with a renderer of its own leaves it to that one to say what an empty list means. */
export const HasNoDecodedValue = (node: Node): boolean =>
    !!node?.PropertyValue && memberNames(node.PropertyValue).length === 0 && !rowRenderer(node);

export function GetRenderer(node: Node): Renderer {
    if (!node) return UndefinedPropertyError;
    if (node.PropertyAccessError) return accessError;
    if (HasNoDecodedValue(node)) return NoDecodedValue;
    // A proprietary value can hold several datatypes, and a datatype's renderer would show the first alone.
    if (MembersOf(node.PropertyValue).length > 1) return outline;
    const [name] = memberNames(node.PropertyValue);
    const renderer =
        rowsOf(node).length > 0 ? rowRenderer(node) : RENDERERS.get(GetDataTypeNameFromPropertyValue(node.PropertyValue) || '');
    // A value of another form must not pass for an empty list, and be offered for editing as one.
    if (!renderer || (name && renderer.reads?.includes(name) === false)) return outline;
    // The note of an empty table stands beside its label.
    return !name && renderer.layout === 'wide' ? { ...renderer, layout: 'block' } : renderer;
}

export const GetComponent = (node: Node): Component => GetRenderer(node).component;

/** The elements of a list that is drawn one by one; those not read yet are null. Undefined for what one renderer draws. */
export function ElementsOf(node: Node): (PropertyNode | null)[] | undefined {
    const value = node?.PropertyValue;
    const [name = '', ...others] = memberNames(value);
    const list = value?.[name];
    if (!node || !Array.isArray(list) || others.length > 0 || node.PropertyAccessError) return undefined;
    if (rowsOf(node).some(row => row.whole) || RendersWholeValue(value)) return undefined;
    return Array.from(list, element =>
        element ? { PropertyIdentifier: node.PropertyIdentifier, PropertyValue: { [name]: element } } : null,
    );
}

/** A value where there is room for one line only: by its renderer if that fits, else in words. */
export const ValueLine: FunctionalComponent<RendererProps> = props => {
    const { component, layout } = GetRenderer(props.property);
    const value = props.property?.PropertyValue;
    // A copy: Vue changes this record in place, and a renderer that is given the same one again isn't drawn again.
    return layout === 'line' && !HasArrayInPropertyValue(value) ? h(component, { ...props }) : h('span', ValueSummary(value));
};
ValueLine.props = ['property', 'type', 'textConversion'];
