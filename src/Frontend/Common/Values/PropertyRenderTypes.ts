/*
 * Picks the renderer for a property's value by number, from one constant table with a part for
 * properties and a part for object types. Each part has its own lookup below, which turns its
 * arguments into numbers first, so 54 and "54" find the same row. Where no row fits, the lookups
 * answer false. Rows used by several properties are shared objects, so a change to one changes the
 * drawing of all of them.
 */
import type { NumberOrText } from '../../../Common/Tasks';

/** How a property is drawn where the datatype of its value would pick the wrong renderer, or an empty list none. */
export interface RenderTypeRow {
    renderType?: string;
    /** One renderer draws the whole list. */
    whole?: boolean;
}

/**
 * Partial makes the row of an unlisted number possibly undefined to the compiler, so a lookup has
 * to say what it answers then.
 */
type Rows = Readonly<Partial<Record<string, RenderTypeRow>>>;

const address = { renderType: 'IPAddress' };
const authorization = { renderType: 'Authorization', whole: true };
const references = { renderType: 'DeviceObjectPropertyReference' };
const bindings = { renderType: 'DeviceAddressBinding' };

export const defaultPropertyRenderTypes: {
    BACnetPropertyIdentifier: Rows;
    BACnetObjectType: Readonly<Partial<Record<string, Rows>>>;
} = {
    BACnetPropertyIdentifier: {
        17: { renderType: 'NotificationClass' },
        23: { renderType: 'DateList' },
        30: bindings,
        38: { renderType: 'SpecialEvent', whole: true },
        53: { renderType: 'ReadAccessSpecification', whole: true },
        54: references,
        102: { renderType: 'Destination', whole: true },
        109: references,
        120: { renderType: 'VendorIdentifier' },
        123: { renderType: 'WeeklySchedule', whole: true },
        132: references,
        170: bindings,
        171: bindings,
        400: address,
        401: address,
        405: address,
        406: address,
        409: address,
        411: address,
        486: { renderType: 'NameValue', whole: true },
        4194343: authorization,
        4194345: authorization,
        4194346: authorization,
        4194347: authorization,
        4194348: authorization,
    },
    BACnetObjectType: {},
};

export const GetObjectTypeRenderer = (objectType?: NumberOrText, propertyIdentifier?: NumberOrText): RenderTypeRow | false =>
    defaultPropertyRenderTypes.BACnetObjectType[Number(objectType)]?.[Number(propertyIdentifier)] ?? false;

/**
 * Without an argument the key becomes NaN, which no row has, so the answer is false as for an
 * unlisted property.
 */
export const GetPropertyIdentifierRenderer = (propertyIdentifier?: NumberOrText): RenderTypeRow | false =>
    defaultPropertyRenderTypes.BACnetPropertyIdentifier[Number(propertyIdentifier)] ?? false;
