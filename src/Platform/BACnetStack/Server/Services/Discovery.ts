/*
 * Lets peers find the hosted devices and their objects, and takes note of the devices that
 * announce themselves. An arriving I-Am feeds the address book and the notifications, while Who-Is
 * and Who-Has are first held against the device's instance range and then answered to the sender
 * alone. The replies are built from property values fetched through the reader, so they say the
 * same as a read of those properties would.
 */
import { textOf } from '../../Codec/CharacterSets';
import { characterString, enumerated, unsigned } from '../../Codec/Primitives';
import { decode, encode, type Type } from '../../Codec/Type';
import { unconfirmedServices } from '../../Messages/Services';
import { deviceObject, findObject, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import type { PropertyReader } from '../Properties/Reading';
import { unconfirmed, type UnconfirmedService } from './Service';

const { whoIs, whoHas, iAm, iHave } = unconfirmedServices;

const NO_SEGMENTATION = 3;

/**
 * A property that the reader can't find falls back to a fixed value, so the announcement can be
 * encoded even for a device that holds none of the three.
 */
export function iAmParameters(reader: PropertyReader, device: HostedDevice): Uint8Array {
    const own = deviceObject(device);
    const read = (type: Type<number>, property: number, otherwise: number) => {
        const value = reader.find(own, property);
        return value ? decode(type, value) : otherwise;
    };
    return encode(iAm.request, {
        iAmDeviceIdentifier: own.identifier,
        maxApduLengthAccepted: read(unsigned, properties.maxApduLengthAccepted, 0),
        segmentationSupported: read(enumerated, properties.segmentationSupported, NO_SEGMENTATION),
        vendorId: read(unsigned, properties.vendorIdentifier, 0),
    });
}

interface Range {
    deviceInstanceRangeLowLimit?: number | undefined;
    deviceInstanceRangeHighLimit?: number | undefined;
}

/** Half a range is none, and leaves nobody asked (clause 16.10). */
function isAsked(
    { instance }: HostedDevice,
    { deviceInstanceRangeLowLimit: low, deviceInstanceRangeHighLimit: high }: Range,
): boolean {
    // A request without limits asks every device.
    if (low === undefined && high === undefined) return true;
    // Both ends count: limits 100 and 200 ask instances 100, 150 and 200, but not 201. With only
    // the low limit given the result is false for any instance.
    return low !== undefined && high !== undefined && low <= instance && instance <= high;
}

function nameOf(reader: PropertyReader, object: HostedObject): string {
    return textOf(decode(characterString, reader.read(object, properties.objectName)));
}

export const discoveryServices: UnconfirmedService[] = [
    {
        ...unconfirmed(iAm, 26, ({ iAmDeviceIdentifier: { instance } }, { from }, { addresses, notifications }) => {
            // The address is handed over before the notification, so that it's already there for
            // whatever reacts to the news.
            addresses.learn(instance, from);
            notifications.found(instance);
        }),
        isShared: true,
    },

    unconfirmed(whoIs, 34, (request, { device, from }, { reader, transport }) => {
        if (isAsked(device, request) && !device.isOutdone(from))
            transport.sendUnconfirmed(from, iAm.choice, iAmParameters(reader, device), { sender: device });
    }),

    unconfirmed(whoHas, 33, (request, { device, from }, { reader, transport }) => {
        // Who-Has needs full communication: both 'disabled' and 'initiationDisabled' end here.
        if (device.communication !== 'enabled' || !isAsked(device, request) || device.isOutdone(from)) return;
        const { object: wanted } = request;
        // Names are compared as text, so the stored name and the asked one are both decoded first.
        const name = 'objectName' in wanted ? textOf(wanted.objectName) : undefined;
        const object =
            'objectIdentifier' in wanted
                ? findObject(device, wanted.objectIdentifier)
                : [...device.objects.values()].find(each => nameOf(reader, each) === name);
        // An unconfirmed request has no error reply, so a miss is met with silence.
        if (!object) return;
        const objectName = decode(characterString, reader.read(object, properties.objectName));
        const { identifier: deviceIdentifier } = deviceObject(device);
        transport.sendUnconfirmed(
            from,
            iHave.choice,
            encode(iHave.request, { deviceIdentifier, objectIdentifier: object.identifier, objectName }),
            { sender: device },
        );
    }),
];
