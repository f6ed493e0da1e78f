/**
 * Packets and property values for tests, encoded as a device would and read by the real decoder.
 * Object types and properties go by number or by their standard name ("analog-value", "present-value").
 */
import { Member, type BACnetPacket, type PacketNode } from '../src/Common/Packet';
import { enumerationValue, propertyRecord } from '../src/Enumerations/Lookup';
import { utf8 } from '../src/Platform/BACnetStack/Codec/CharacterSets';
import { encode, type ValueOf } from '../src/Platform/BACnetStack/Codec/Type';
import { Writer } from '../src/Platform/BACnetStack/Codec/Writer';
import { writeApduHeader, type ApduHeader } from '../src/Platform/BACnetStack/Frame/Apdu';
import { writeBvll } from '../src/Platform/BACnetStack/Frame/Bvll';
import type { NetworkType } from '../src/Platform/BACnetStack/Frame/Frame';
import { writeNpduHeader } from '../src/Platform/BACnetStack/Frame/Npdu';
import { confirmedServices, unconfirmedServices } from '../src/Platform/BACnetStack/Messages/Services';
import { any, treeOf } from '../src/Platform/BACnetStack/testing/Frames';
import { datatypeOf } from '../src/Platform/BACnetStack/Types/PropertyTypes';
import type { Type } from '../src/Platform/BACnetStack/Codec/Type';

/** `any(datatype, value)` gives the octets of a primitive value, `utf8(text)` a character string inside a constructed one. */
export { any, utf8 };
/** A value of every datatype and a message of every service, for tests that must meet them all. */
export { messageCases } from '../src/Platform/BACnetStack/testing/MessageCases';
export { propertyCases } from '../src/Platform/BACnetStack/testing/PropertyCases';

type Confirmed = typeof confirmedServices;
type Services = Confirmed & typeof unconfirmedServices;
type Named = number | string;

export interface FrameOptions {
    /** 7 unless given. */
    invokeId?: number;
    /** For a device behind a router. */
    source?: { network: number; address: Uint8Array };
    destination?: { network: number; address: Uint8Array };
}

/** What the decoder makes of a frame with its link header. */
export const Decode = (octets: Uint8Array, networkType: NetworkType = 0) => treeOf({ networkType, octets }) as BACnetPacket;

function frame(header: ApduHeader, body: Uint8Array | undefined, { source, destination }: FrameOptions): Uint8Array {
    const writer = new Writer();
    writeNpduHeader(writer, { expectingReply: header.kind === 'confirmedRequest', priority: 0, source, destination });
    writeApduHeader(writer, header);
    if (body) writer.take(body);
    return writeBvll('originalUnicastNPDU', {}, writer.finish());
}

const services: Record<keyof Services, { choice: number } & Partial<Record<'request' | 'ack' | 'error', Type<unknown>>>> = {
    ...confirmedServices,
    ...unconfirmedServices,
};
const reply = (service: keyof Services, { invokeId = 7 }: FrameOptions) => ({ service: services[service].choice, invokeId });

function numberOf(table: string, name: Named): number {
    const number = typeof name === 'number' ? name : enumerationValue(table, name);
    if (number === undefined) throw new Error(`${table} has no "${name}".`);
    return number;
}

/**
 * The octets of a property's value, in the datatype that the standard gives it: 72.5, 'Room 1', { type: 2, instance: 1 }.
 * A list or an array takes an array. A value that is a Uint8Array counts as encoded already: see `any`.
 */
export function ValueOctets(objectType: Named, property: Named, value: unknown, arrayIndex?: number): Uint8Array {
    if (value instanceof Uint8Array) return value;
    if (arrayIndex === 0) return any(2, value);
    const record = propertyRecord(numberOf('BACnetObjectType', objectType), numberOf('BACnetPropertyIdentifier', property));
    const datatype = record && datatypeOf(record);
    if (!datatype) throw new Error(`The standard gives ${property} of ${objectType} no datatype: hand in octets.`);
    const isList = (record.IsArray || record.IsList) && arrayIndex === undefined && datatype.name !== 'PriorityArray';
    const elements = isList ? (value as unknown[]) : [value];
    return Buffer.concat(elements.map(element => encode(datatype, typeof element === 'string' ? utf8(element) : element)));
}

export type TestObject = [type: Named, instance: number];
const identifierOf = ([type, instance]: TestObject) => ({ type: numberOf('BACnetObjectType', type), instance });

/** In place of a value in `ReadPropertyMultipleAck`. Unless told otherwise: property, unknown-property. */
export class Refused {
    constructor(
        readonly errorClass = 2,
        readonly errorCode = 32,
    ) {}
}

/** BACnet/IP frames, as octets. */
export const Frames = {
    Request<S extends keyof Services>(service: S, value: ValueOf<Services[S]['request']>, options: FrameOptions = {}) {
        const header: ApduHeader =
            service in unconfirmedServices
                ? { kind: 'unconfirmedRequest', service: services[service].choice }
                : {
                      kind: 'confirmedRequest',
                      ...reply(service, options),
                      segmentedResponseAccepted: true,
                      maxSegments: 5,
                      maxApdu: 5,
                  };
        return frame(header, encode(services[service].request!, value), options);
    },
    Ack<S extends keyof Confirmed>(
        service: S,
        value: Confirmed[S] extends { ack: infer A } ? ValueOf<A> : never,
        options: FrameOptions = {},
    ) {
        return frame({ kind: 'complexAck', ...reply(service, options) }, encode(services[service].ack!, value), options);
    },
    SimpleAck(service: keyof Confirmed, options: FrameOptions = {}) {
        return frame({ kind: 'simpleAck', ...reply(service, options) }, undefined, options);
    },
    Error<S extends keyof Confirmed>(service: S, value: ValueOf<Confirmed[S]['error']>, options: FrameOptions = {}) {
        return frame({ kind: 'error', ...reply(service, options) }, encode(services[service].error!, value), options);
    },
    Reject(reason: number, options: FrameOptions = {}) {
        return frame({ kind: 'reject', invokeId: options.invokeId ?? 7, reason }, undefined, options);
    },
    Abort(reason: number, options: FrameOptions = {}) {
        return frame({ kind: 'abort', invokeId: options.invokeId ?? 7, reason, server: true }, undefined, options);
    },
    ReadPropertyAck(
        object: TestObject,
        property: Named,
        value: unknown,
        options: FrameOptions & { arrayIndex?: number } = {},
    ): Uint8Array {
        const ack = {
            objectIdentifier: identifierOf(object),
            propertyIdentifier: numberOf('BACnetPropertyIdentifier', property),
            propertyArrayIndex: options.arrayIndex,
            propertyValue: ValueOctets(object[0], property, value, options.arrayIndex),
        };
        return Frames.Ack('readProperty', ack, options);
    },
    /** `[[['analog-value', 1], { 'present-value': 72.5, description: new Refused() }]]` */
    ReadPropertyMultipleAck(objects: [TestObject, Record<Named, unknown>][], options: FrameOptions = {}): Uint8Array {
        const ack = objects.map(([object, values]) => ({
            objectIdentifier: identifierOf(object),
            listOfResults: Object.entries(values).map(([name, value]) => {
                const property = numberOf('BACnetPropertyIdentifier', /^\d+$/.test(name) ? Number(name) : name);
                const result =
                    value instanceof Refused
                        ? { propertyAccessError: value }
                        : { propertyValue: ValueOctets(object[0], property, value) };
                return { propertyIdentifier: property, result };
            }),
        }));
        return Frames.Ack('readPropertyMultiple', ack, options);
    },
};

/** The `PropertyValue` node of a read: `PropertyValue('analog-value', 'present-value', 72.5)`. */
export function PropertyValue(objectType: Named, property: Named, value: unknown, arrayIndex?: number): PacketNode {
    const packet = Decode(Frames.ReadPropertyAck([objectType, 1], property, value, { arrayIndex }));
    return Member(packet, 'ComplexAckPDU', 'ReadPropertyAck', 'PropertyValue')!;
}
