/** The datatypes that read as one short text. */
import { Member, NumberOf, type PacketNode } from '../../../Common/Packet';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { defaultBACnetVendorIdentifier } from '../../../Enumerations/VendorNames';
import { BacnetBooleanIsTrue } from '../../../PageCommon/Values/PropertyValueFormatter';
import { ResolveEnumeratedName } from '../../Common/Values/Enumerations';
import { ConvertScientificNotationToReadable } from '../../Common/Values/Math';
import { IsStateGood } from '../../Common/Values/ObjectHero';
import { FirstLeaf, PropertyNumberOf } from '../../Common/Values/PropertyNodes';
import { DateText, TimeText } from '../../Common/Wording/BACnetDateTimeText';
import { Text, Value } from '../../Common/Wording/BasicLabels';
import BitString from './BitString.vue';
import type { Renderer, RendererContext, RendererProps } from './Contract';
import { Judged, LineRenderer, type Line } from './LineRenderer';
import BACnetObjectIdentifier from './BACnetObjectIdentifier.vue';
import OctetString from './OctetString.vue';

const EVENT_STATE_TYPE = 36;
const RELIABILITY_TYPE = 103;

/**
 * Every callback must cope with an undefined leaf, since the property may hold none. Props and
 * context are passed through for the renderers whose text depends on the property or on its
 * object.
 */
export const leafRenderer = (
    lineOf: (leaf: PacketNode | undefined, props: RendererProps, context: RendererContext) => Line,
): Renderer => LineRenderer((props, context) => lineOf(FirstLeaf(props.property), props, context));

/**
 * For values that are absent or empty, so that the words standing in for them are marked and can't
 * be taken for text the device sent.
 */
const missing = (text: string): Line => ({ text, mark: 'error' });

/**
 * This name hides the global Boolean in the whole module, so nothing here can call Boolean() as a
 * conversion. Out_Of_Service is judged the other way round: True is the state to notice, so it
 * counts as not good, and other booleans get no mark.
 */
const Boolean = leafRenderer((leaf, { property }) => {
    const isTrue = BacnetBooleanIsTrue(leaf?._value);
    const text = isTrue ? 'True' : 'False';
    return PropertyNumberOf(property) === PROPERTY.OUT_OF_SERVICE ? Judged(text, !isTrue) : text;
});

const SignedInteger = leafRenderer(leaf => Value(leaf));

/**
 * The tip appears only if reading the shown text back gives another number. 0.0004 shown as 0
 * differs and gets 'Exact value', while 21.5 shown as 21.5 gets none. A missing or infinite value
 * fails isFinite and has no tip.
 */
const Real = leafRenderer(leaf => {
    const text = ConvertScientificNotationToReadable(leaf?._value ?? null);
    const exact = NumberOf(leaf);
    // Three decimals can hide all there is of a small number.
    return { text, tip: Number.isFinite(exact) && Number(text) !== exact ? `Exact value: ${Value(leaf)}` : undefined };
});

const OctetCells: Renderer = { component: OctetString, layout: 'block' };

/**
 * The property number decides about the mark. An event state is judged together with the other
 * properties of its object, a reliability is good only at 0, and any other enumeration stays plain
 * text. The object type goes to the name lookup because the same number can have different names.
 */
const Enumerated = leafRenderer((leaf, { property }, { presentValueObjectType, objectProperties }) => {
    const number = PropertyNumberOf(property);
    const text = ResolveEnumeratedName(number, leaf?._text, leaf?._value, presentValueObjectType);
    if (number === EVENT_STATE_TYPE) return Judged(text, IsStateGood(leaf, objectProperties));
    return number === RELIABILITY_TYPE ? Judged(text, NumberOf(leaf) === 0) : text;
});

/**
 * A missing number becomes NaN, which finds no name. A number without a known name is shown bare,
 * and the word 'undefined' is left for when there is no value at all.
 */
const VendorIdentifier = leafRenderer(leaf => {
    const name = defaultBACnetVendorIdentifier.en['vendor-identifier'][NumberOf(leaf) ?? NaN];
    return name ? `${name} (${Value(leaf)})` : Value(leaf) || 'undefined';
});

/**
 * Keyed by datatype name. Some datatypes arrive under two names, and both must lead to the same
 * renderer: Integer and SignedInteger, Double and Real, OctString and OctetString.
 */
export const primitiveRenderers: Record<string, Renderer> = {
    Null: LineRenderer(() => 'Null'),
    Boolean,
    UnsignedInteger: leafRenderer((leaf, { textConversion }) =>
        textConversion ? `${textConversion} (${Value(leaf)})` : Value(leaf),
    ),
    SignedInteger,
    Integer: SignedInteger,
    Real,
    Double: Real,
    OctetString: OctetCells,
    OctString: OctetCells,
    CharacterString: leafRenderer(
        leaf => leaf?._text ?? missing(leaf?._length === '0' ? '{Zero length Character String}' : 'Undefined'),
    ),
    BitString: { component: BitString, layout: 'block' },
    Enumerated,
    Date: leafRenderer(leaf => (leaf?._text === undefined ? missing('Date Not Present') : DateText(leaf))),
    Time: leafRenderer(leaf => TimeText(leaf) || 'Time Undefined'),
    DateTime: leafRenderer(node => {
        // Date and time are checked apart, so one missing half is named in brackets and the other
        // is still shown.
        const date = Text(node, 'Date') ? DateText(Member(node, 'Date')) : '(Date Not Present)';
        return `${date}, ${Text(node, 'Time') ? TimeText(Member(node, 'Time')) : '(Time Not Present)'}`;
    }),
    ObjectIdentifier: { component: BACnetObjectIdentifier, layout: 'line' },
    VendorIdentifier: { ...VendorIdentifier, reads: ['UnsignedInteger'] },
    BACnetCov: leafRenderer(function ClientCov(node) {
        // The presence of this member is the whole answer, so its value isn't read. It goes first
        // because the fallback below would otherwise report that nothing was decoded.
        if (Member(node, 'DefaultIncrement')) return "Default: the monitored object's COV increment";
        return Text(node, 'RealIncrement') || 'No value decoded.';
    }),
};
