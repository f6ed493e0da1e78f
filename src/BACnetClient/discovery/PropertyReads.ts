import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { PropertyElement, TaskMeta } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { objectProperties } from '../../Enumerations/Lookup';
import type { ClientCore, Messenger } from '../contracts';
import { BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME, BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST } from './DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION, ShouldSkipPropertyListAutoRead } from './DiscoveryCapabilities';

/** All properties of an object, one request each: for devices that can't, or won't, answer a read of ALL. */

const FIRST_REVISION_WITH_PROPERTY_LIST = 14;
/** Of an answer: the Error about a property that the object lacks, as most of those asked for by their names alone are. */
const OCTETS_PER_REFUSED_PROPERTY = 10;

export interface Reader extends Pick<ClientCore, 'networkCatch'> {
    messenger: Pick<Messenger, 'SendReadProperty'>;
}

export interface NetworkObject {
    /** For a Device object the device key. */
    networkKey: string;
    objectType: number;
    target(propertyIdentifier: number, arrayIndex?: number): PropertyElement;
}

/** Undefined for a key that names neither an object nor a device. */
export function ObjectOfKey(networkKey: string): NetworkObject | undefined {
    const objectType = networkKeyDecoder.GetObjectType(networkKey);
    const objectInstance = networkKeyDecoder.GetObjectInstance(networkKey);
    return objectType === false || objectInstance === false ? undefined : ObjectAt(networkKey, objectType, objectInstance);
}

export function ObjectAt(networkKey: string, objectType: number, objectInstance: number): NetworkObject {
    return {
        networkKey,
        objectType,
        target: (propertyIdentifier, arrayIndex) => ({
            objectType,
            objectInstance,
            propertyIdentifier,
            usePropertyArrayIndex: arrayIndex !== undefined,
            propertyArrayIndex: arrayIndex ?? 0,
        }),
    };
}

/** With the name first, which no Property_List names (clause 12.1.1.4.1). Answers how many reads were queued. */
export function ReadEach(
    object: NetworkObject,
    properties: Iterable<number>,
    isWanted: (property: number) => boolean,
    meta: TaskMeta,
    { messenger }: Reader,
): number {
    let queued = 0;
    for (const property of new Set([BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME, ...properties])) {
        if (ShouldSkipPropertyListAutoRead(property) || !isWanted(property)) continue;
        if (messenger.SendReadProperty(object.networkKey, [object.target(property)], meta)) queued++;
    }
    return queued;
}

/** Whatever the standard allows the object's type, less what the device has already denied having. */
export function ReadStandardProperties(object: NetworkObject, meta: TaskMeta, reader: Reader): void {
    const isWanted = (property: number) => !reader.networkCatch.isUnknownProperty(object.networkKey, property);
    ReadEach(
        object,
        objectProperties(object.objectType)?.keys() ?? [],
        isWanted,
        { ...meta, objectRead: 'standard-property' },
        reader,
    );
}

/** The standard's properties but for those `given` already, in as few requests as the device can answer. */
export function ReadByName(object: NetworkObject, given: readonly number[], meta: TaskMeta, reader: Reader): void {
    const { messenger, networkCatch } = reader;
    const deviceKey = networkKeyDecoder.GetDeviceNetworkKey(object.networkKey) || object.networkKey;
    const wanted = [...(objectProperties(object.objectType)?.keys() ?? [])].filter(
        property =>
            !given.includes(property) &&
            !ShouldSkipPropertyListAutoRead(property) &&
            !networkCatch.isUnknownProperty(object.networkKey, property),
    );
    const maxApdu = Number(networkCatch.get(deviceKey, PROPERTY.MAX_APDU_LENGTH_ACCEPTED) ?? Infinity);
    const atATime = Math.max(1, Math.floor(maxApdu / OCTETS_PER_REFUSED_PROPERTY));
    for (let start = 0; start < wanted.length; start += atATime) {
        const targets = wanted.slice(start, start + atATime).map(property => object.target(property));
        messenger.SendReadProperty(object.networkKey, targets, { ...meta, objectRead: 'standard-property' });
    }
}

export function ReadPropertyList({ networkKey, target }: NetworkObject, meta: TaskMeta, { messenger }: Reader): void {
    const propertyList = target(BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST);
    messenger.SendReadProperty(networkKey, [propertyList], { ...meta, objectRead: 'property-list' });
}

/** By way of the Property_List, where the device may have one. */
export function ReadOneByOne(object: NetworkObject, meta: TaskMeta, reader: Reader): void {
    const deviceKey = networkKeyDecoder.GetDeviceNetworkKey(object.networkKey) || object.networkKey;
    const revision = Number(reader.networkCatch.get(deviceKey, BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION));
    const read = revision < FIRST_REVISION_WITH_PROPERTY_LIST ? ReadStandardProperties : ReadPropertyList;
    read(object, meta, reader);
}
