/** What a property points at, what a Group reads, and who wrote a value. */
import { BitsOf, ListOf, Member, MembersOf, NumberOf, ObjectIdOf, ValueMember, type PacketNode } from '../../../Common/Packet';
import { StartCase } from '../../../Common/TextTransforms';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { FirstLeaf, GetPropertyByName } from '../../Common/Values/PropertyNodes';
import { ReferenceParameters } from '../../Common/Values/ReferenceParameters';
import { Text, Value, type MaybeNode } from '../../Common/Wording/BasicLabels';
import { LeafText } from '../../Common/Wording/LeafText';
import { ObjectTypeTitle } from '../../Common/Wording/PropertyNames';
import {
    FormatAddress,
    FormatDevice,
    FormatObject,
    FormatProperty,
    FormatReference,
    IndexText,
    PropertyNameOf,
} from '../../Common/Wording/ReferenceText';
import { ValueSummary } from '../../Common/Wording/ValueSummary';
import { Join } from '../../Common/Wording/Words';
import type { Renderer } from './Contract';
import type { Line } from './LineRenderer';
import {
    BLANK_READ_ACCESS_SPECIFICATION_ROW,
    ListButtons,
    OpenWritePage,
    ReadAccessSpecificationRows,
} from './ListElementEditing';
import { ObjectHere } from './ReferredObjects';
import { Muted, SheetRenderer, TableOr } from './Sheet';

/**
 * Both the members this renderer reads and the names it is registered under at the end of the
 * file, so a key added here takes effect in both places.
 */
const REFERENCE_KEYS = ['DeviceObjectPropertyReference', 'ObjectPropertyReference', 'DeviceObjectReference'];
/**
 * Properties for which the table may offer an edit button. Being listed isn't enough: the value
 * must also hold no more than one reference.
 */
const SINGLE_REFERENCE_PROPERTIES: readonly number[] = [
    PROPERTY.CONTROLLED_VARIABLE_REFERENCE,
    PROPERTY.MANIPULATED_VARIABLE_REFERENCE,
    PROPERTY.OBJECT_PROPERTY_REFERENCE,
    PROPERTY.SETPOINT_REFERENCE,
    PROPERTY.LOG_DEVICE_OBJECT_PROPERTY,
];
const OBJECT_TYPE_GROUP = OBJECT_TYPE.GROUP;

/**
 * Shows a table of references and, for a single writable one, an edit button. That button needs an
 * object path, a listed property and at most one reference. A missing property number becomes NaN,
 * which isn't in the list, so it gives no button.
 */
const DeviceObjectPropertyReference = SheetRenderer({ layout: 'block', reads: REFERENCE_KEYS }, source => {
    const { value, objectPath, propertyNumber = NaN } = source;
    const references = ValueMember(value)?.nodes ?? [];
    // If no reference names a property, the third column goes. Header and rows are cut to the same
    // width, or the cells would no longer stand under their headings.
    const width = references.some(FormatProperty) ? 3 : 2;
    // The page writes the whole property: of a Trend Log Multiple's references it would keep the first alone.
    const isSingle = SINGLE_REFERENCE_PROPERTIES.includes(propertyNumber) && references.length <= 1;
    return [
        TableOr('No references.', {
            columns: ['Device', 'Object', 'Property'].slice(0, width),
            rows: references.map(reference =>
                [
                    FormatDevice(Member(reference, 'DeviceIdentifier')) || 'This device',
                    source.referring(FormatObject(Member(reference, 'ObjectIdentifier')), ObjectHere(source, reference)),
                    FormatProperty(reference),
                ].slice(0, width),
            ),
        }),
        !!objectPath &&
            isSingle && {
                kind: 'edit',
                label: 'Edit',
                // An empty property can be edited too: references[0] is then undefined and goes to
                // ReferenceParameters like that. The property number is put in first, beside the
                // parameters of the reference.
                run: () =>
                    OpenWritePage(
                        objectPath,
                        'SendWriteObjectPropertyReference',
                        { propertyIdentifier: propertyNumber, ...ReferenceParameters(references[0]) },
                        `DeviceObjectPropertyReference: editing property ${propertyNumber}`,
                    ),
            },
    ];
});

/**
 * Undefined means that the member can be removed, which needs exactly one row. With 3 rows the
 * sentence says that the member reads 3 properties; with 0 it says that no single object and
 * property is named.
 */
function CannotRemoveReason(rowCount: number): string | undefined {
    if (rowCount === 1) return undefined;
    const why =
        rowCount === 0
            ? 'names no single object and property'
            : `reads ${rowCount} properties, and the stack sends one property per element`;
    return `This member ${why}, so it can't be removed from here. Write the whole list instead.`;
}

/**
 * A member without a list of properties, or with one that yields no text, reads 'All properties'.
 */
const FormatProperties = (member: PacketNode) =>
    Join(ListOf(member, 'ListOfPropertyReferences', 'PropertyReference').map(FormatProperty)) || 'All properties';

/**
 * Numbers the members from 1 in list order. As in the other editable lists, the action finds its
 * member by row index, so no member may be left out of the rows.
 */
const ReadAccessSpecification = SheetRenderer({ layout: 'wide', reads: ['ReadAccessSpecification'] }, source => {
    const members = ListOf(source.value, 'ReadAccessSpecification');
    const objectOf = (member: MaybeNode) => FormatObject(Member(member, 'ObjectIdentifier'));
    const buttons = ListButtons(source, {
        objectType: OBJECT_TYPE_GROUP,
        propertyIdentifier: PROPERTY.LIST_OF_GROUP_MEMBERS,
        elementShape: 'readAccessSpecification',
    });
    return [
        TableOr('No members. This group reads nothing.', {
            columns: ['#', 'Object', 'Properties'],
            mono: [0],
            rows: members.map((member, index) => [
                Muted(String(index + 1)),
                source.referring(objectOf(member), ObjectHere(source, member)),
                FormatProperties(member),
            ]),
            action:
                buttons &&
                (index => {
                    // The count of these rows decides whether the member can be removed. The first
                    // row is passed in any case, but it stands for the whole member only when it
                    // is the only one; otherwise the reason goes along with it.
                    const rows = ReadAccessSpecificationRows(members[index]);
                    const name = `Remove ${objectOf(members[index])} from the List of group members`;
                    return buttons.remove(name, rows[0], CannotRemoveReason(rows.length));
                }),
        }),
        buttons?.add('Add member', BLANK_READ_ACCESS_SPECIFICATION_ROW),
    ];
});

/**
 * An error takes precedence over a value. Otherwise a value with one plain member is shown as its
 * text, and lists, several members or an empty text fall through to the summary.
 */
function resultText(result: PacketNode): Line {
    const error = Member(result, 'PropertyAccessError');
    if (error) {
        // Each half has its own '?', so a class without a code still shows, as 'Error: name, ?'.
        const [errorClass, errorCode] = ['ErrorClass', 'ErrorCode'].map(name => LeafText(Member(error, name)) || '?');
        return { text: `Error: ${errorClass}, ${errorCode}`, mark: 'bad' };
    }
    const value = Member(result, 'PropertyValue');
    const [member, ...others] = MembersOf(value);
    return (member && !member.isList && others.length === 0 && LeafText(member.node)) || ValueSummary(value);
}

/**
 * One object can return many properties, and each result becomes a row that repeats the object.
 * ReadAccessResult flattens these rows, so an object without results adds none, and the table is
 * empty if that holds for all of them.
 */
function resultRows(results: PacketNode) {
    const object = ObjectIdOf(results, 'ObjectIdentifier');
    return ListOf(results, 'ListOfResults', 'ReadResult').map(result => {
        // Used by name if there is one, then by number, then as '(unknown)', so the cell isn't
        // blank before the array index is joined on.
        const property = Member(result, 'PropertyIdentifier');
        return [
            object ? `${ObjectTypeTitle(object.type)} ${object.instance}` : '(unknown object)',
            Join([StartCase(PropertyNameOf(property)) || Value(property) || '(unknown)', IndexText(result)]),
            resultText(result),
        ];
    });
}

const ReadAccessResult = SheetRenderer({ layout: 'wide' }, ({ value }) => [
    TableOr('No values. This group read nothing back.', {
        columns: ['Object', 'Property', 'Value'],
        mono: [2],
        rows: ListOf(value, 'ReadAccessResult').flatMap(resultRows),
    }),
]);

/** Empty where nothing is written. */
function sourceText(source: MaybeNode): string {
    // An object reference wins over an address. The empty result further down matters to
    // ValueSource, which takes it as a priority that nobody has written.
    if (Member(source, 'Object')) return FormatReference(Member(source, 'Object'));
    const address = Member(source, 'Address');
    if (!address) return '';
    return Text(address, 'MacAddress') ? FormatAddress(address) : "An address the decoder didn't read";
}

/**
 * The number of sources sets the form: none gives a muted note, one gives a single line, and more
 * are read as a priority array.
 */
const ValueSource = SheetRenderer({ layout: 'block' }, ({ value }) => {
    const sources = ListOf(value, 'ValueSource').map(sourceText);
    if (sources.length === 0) return [Muted('No value source.')];
    if (sources.length === 1) return [sources[0] || 'Nothing written'];
    // Empty slots are dropped, but the number comes from the position before that. With '' and
    // 'Device 5' as the first two texts, the row reads 'Priority 2'.
    const rows = sources.flatMap((text, index) => (text ? [[`Priority ${index + 1}`, text]] : []));
    return [TableOr(`${sources.length} priorities, nothing written at any of them.`, { rows })];
});

/** The alarms of an object whose class is gone reach nobody. Many objects name one without having any alarms to report. */
const NotificationClass = SheetRenderer({ layout: 'block', inline: true, reads: ['UnsignedInteger'] }, source => {
    // May be undefined if nothing was decoded. Class 0 is a valid instance, which is why the test
    // below compares with undefined and not by truth.
    const instance = NumberOf(source.value, 'UnsignedInteger');
    // Without a set bit in event-enable, or without that property, no object is passed on and the
    // number is shown without a reference to check.
    const reports = BitsOf(FirstLeaf(GetPropertyByName(source.objectProperties, 'event-enable')))?.includes(true);
    const object = reports && instance !== undefined ? { type: OBJECT_TYPE.NOTIFICATION_CLASS, instance } : undefined;
    return [source.referring(Value(source.value, 'UnsignedInteger'), object)];
});

/**
 * The three reference keys share one renderer, which finds out for itself which member the value
 * holds.
 */
export const referenceRenderers: Record<string, Renderer> = {
    ...Object.fromEntries(REFERENCE_KEYS.map(key => [key, DeviceObjectPropertyReference])),
    ReadAccessSpecification,
    ReadAccessResult,
    ValueSource,
    NotificationClass,
};
