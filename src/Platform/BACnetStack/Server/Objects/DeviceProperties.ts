/*
 * Maps property numbers of the Device object to functions that give their encoded values. Entries
 * about services, objects and segmentation are computed from the hosted device when they are asked
 * for, so they follow its changes, while the version numbers are fixed when the module loads. The
 * longest APDU and the restart time ask the callbacks as well. The helpers above the map each
 * build one such value, and the map ties them to their properties.
 */
import { utf8 } from '../../Codec/CharacterSets';
import { bitString, characterString, enumerated, objectIdentifier, unsigned } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { linkLimits } from '../../Engine/Outgoing';
import { timeStamp } from '../../Types/Common';
import { layerVersion, PROTOCOL_REVISION } from '../../Version';
import { objectList, type HeldProperty, type HostedDevice, type HostedObject, type PropertySource } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { always, fixed, otherwise, type Held } from '../Properties/Held';
import { heldForBackup, systemStatus } from './BackupAndRestore';

const SEGMENTED_RECEIVE = 2;
const NO_SEGMENTATION = 3;
/** Of our protocol revision: services up to you-are, object types up to audit-reporter. */
const SERVICE_BITS = 49;
/**
 * Bits count from 0, so 63 of them cover the types 0 to 62.
 */
const OBJECT_TYPE_BITS = 63;

/**
 * Bit n tells whether the set holds n: a count of 4 and a set of 0 and 2 give 1010. Numbers from
 * count upwards drop out silently, so a vendor's object type of 128 doesn't show in the string of
 * object types.
 */
function bits(count: number, set: ReadonlySet<number>): Uint8Array {
    return encode(
        bitString,
        Array.from({ length: count }, (_, bit) => set.has(bit)),
    );
}

/**
 * Joins the types of the objects that are there with those that can be created, so a creatable
 * type shows as supported before its first object exists.
 */
function objectTypes({ objects, creatable }: HostedDevice): Set<number> {
    return new Set([...[...objects.values()].map(({ identifier }) => identifier.type), ...creatable]);
}

/**
 * Objects without file details drop out in the filter. The identifiers are encoded one by one in
 * the order of the device's objects, and without a configuration file the list is empty.
 */
function configurationFiles({ objects }: HostedDevice): Uint8Array[] {
    const files = [...objects.values()].filter(({ file }) => file?.isConfiguration);
    return files.map(({ identifier }) => encode(objectIdentifier, identifier));
}

/** Never more than the link carries. */
function maxApdu(object: HostedObject, { callbacks }: PropertySource): Uint8Array {
    // The callback can lower the length but not raise it past the link: were the link's limit
    // 1476, an answer of 480 would give 480 and one of 5000 would give 1476. No answer gives the
    // limit itself.
    const longest = linkLimits[object.device.link].apdu;
    return encode(
        unsigned,
        Math.min(longest, callbacks.get('UnsignedInteger', object, properties.maxApduLengthAccepted) ?? longest),
    );
}

/** The system's table has it as a date and a time. */
function restartTime(object: HostedObject, { callbacks }: PropertySource): Uint8Array | undefined {
    // Date and time are asked for separately. If either is missing the result is undefined, not a
    // time stamp that is half filled.
    const date = callbacks.get('Date', object, properties.timeOfDeviceRestart);
    const time = callbacks.get('Time', object, properties.timeOfDeviceRestart);
    return date && time && encode(timeStamp, { dateTime: { date, time } });
}

/**
 * A Map keeps the last entry of a number, so one from heldForBackup would replace an entry above
 * it and give way to one below. Without segmentation the device states one segment and a segment
 * timeout of 0.
 */
export const heldByDevice: Held = new Map<number, HeldProperty>([
    [properties.firmwareRevision, always(fixed(characterString, utf8(layerVersion.join('.'))))],
    [properties.protocolVersion, always(fixed(unsigned, 1))],
    [properties.protocolRevision, always(fixed(unsigned, PROTOCOL_REVISION))],
    [properties.protocolServicesSupported, always(({ device }) => bits(SERVICE_BITS, device.services))],
    [properties.protocolObjectTypesSupported, always(({ device }) => bits(OBJECT_TYPE_BITS, objectTypes(device)))],
    [
        properties.segmentationSupported,
        always(({ device }) => encode(enumerated, device.segmentation ? SEGMENTED_RECEIVE : NO_SEGMENTATION)),
    ],
    [properties.maxSegmentsAccepted, always(({ device }) => encode(unsigned, device.segmentation?.maxSegments ?? 1))],
    [properties.apduSegmentTimeout, always(({ device }) => encode(unsigned, device.segmentation?.timeoutMs ?? 0))],
    [properties.maxApduLengthAccepted, always(maxApdu)],
    [properties.databaseRevision, always(({ device }) => encode(unsigned, device.databaseRevision))],
    [properties.objectList, always(({ device }) => objectList(device))],
    [properties.configurationFiles, always(({ device }) => configurationFiles(device))],
    ...heldForBackup,
    [properties.timeOfDeviceRestart, always(restartTime)],
    [properties.deviceAddressBinding, otherwise(() => [])],
    [properties.systemStatus, otherwise(({ device }) => encode(enumerated, systemStatus(device)))],
    [properties.apduTimeout, otherwise(fixed(unsigned, 10000))],
    [properties.numberOfApduRetries, otherwise(fixed(unsigned, 3))],
]);
