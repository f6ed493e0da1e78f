/*
 * Defines three unconfirmed actions, each with a `read` step that checks the task's fields and a
 * `send` step that passes the result to the stack. I-Am is refused early when its link or its
 * device instance doesn't allow it. The other two share the reading of vendor, model and serial
 * number. Arguments are spread by position, so the order inside the tuples built in `read` is the
 * order the stack receives.
 */
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../Common/NetworkKey';
import { BOUNDS, QuotedValue } from '../../../Common/taskParameters';
import { BACnetConstants } from '../../contracts';
import type { TaskFields } from '../frame';
import { AddressedOrBroadcast, AddressedUncounted, Refuse, SILENT_SENDS_NOTHING, UnconfirmedAction } from '../frame';

/** I-Am, Who-Am-I and You-Are: a device says, asks or is told who it is. */

const MAX_IDENTITY_STRING_BYTES = 255;
const MAX_DEVICE_MAC_ADDRESS_BYTES = 7;
/**
 * One entry for each of the two texts, model name and serial number.
 */
const CHARACTER_SETS = [BACnetConstants.CHARACTER_SET_UTF8, BACnetConstants.CHARACTER_SET_UTF8] as const;

/**
 * A network type of `false` doesn't equal BACnet/IP and so isn't blocked here.
 */
export function ShouldBlockSendIAmForDisconnectedIp(networkType: number | false, isIpConnected: boolean): boolean {
    return networkType === BACnetConstants.NETWORK_TYPE_BACNET_IP && !isIpConnected;
}

export const SendIAm = UnconfirmedAction('SendIAm', {
    read(fields, { task, context }) {
        fields.requireKey('Missing required parameters: networkKey.');
        const { networkKey } = task.parameters;
        const networkType = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
        // Without an `ipLink` the comparison yields false, so a missing link counts as
        // disconnected.
        if (ShouldBlockSendIAmForDisconnectedIp(networkType, context.ipLink?.IsConnected() === true)) {
            Refuse(`SendIAm blocked: BACnet/IP is not connected yet. networkKey=${networkKey}`, 'info');
        }
        // A missing or empty instance becomes 0 and passes only if 0 is among the hosted devices.
        const device = fields.given.deviceInstance || 0;
        const hosted = context.ownDevice.GetLocalDeviceInstances();
        // Text such as "12" matches the hosted 12, while "abc" becomes NaN and is refused.
        if (!hosted.includes(Number(device))) {
            Refuse(
                `SendIAm blocked: deviceInstance=${QuotedValue(device)} isn't one of this Brindor's own devices ${JSON.stringify(hosted)}. ` +
                    'The QRV BACnet Stack can only announce a device it holds.',
            );
        }
        return { device: Number(device), hosted, broadcast: fields.isSet('broadcast') };
    },
    send: (stack, { device, broadcast }, to) => stack.SendIAm(device, ...AddressedOrBroadcast(to, broadcast)),
    failure: ({ device, hosted }) =>
        `SendIAm failed for deviceInstance=${device}. This Brindor's own device instances: ${JSON.stringify(hosted)}. ${SILENT_SENDS_NOTHING}`,
});

const vendorId = (fields: TaskFields) => fields.number('vendorId', BOUNDS.uint16);

function modelAndSerialNumber(fields: TaskFields) {
    // A minimum of 0 lets an empty text through.
    const text = (field: string) => Buffer.from(fields.text(field, { min: 0, max: MAX_IDENTITY_STRING_BYTES })).toString();
    return [text('modelName'), text('serialNumber')] as const;
}

export const SendWhoAmI = UnconfirmedAction('SendWhoAmI', {
    read: fields => ({ identity: [vendorId(fields), ...modelAndSerialNumber(fields)], broadcast: fields.flag('broadcast') }),
    oversized: 'The Who-Am-I',
    send: (stack, { identity, broadcast }, to) =>
        stack.SendWhoAmI(...identity, ...AddressedUncounted(to, broadcast), ...CHARACTER_SETS),
});

export const SendYouAre = UnconfirmedAction('SendYouAre', {
    read(fields) {
        const useAddress = fields.flag('useDeviceMACAddress');
        // Checked first, so a task that assigns nothing is refused before its other fields are
        // read.
        if (!useAddress && !fields.flag('useDeviceIdentifier')) {
            Refuse('SendYouAre needs a Device instance, a Device MAC address, or both.');
        }
        const vendor = vendorId(fields);
        // 4194303 is allowed: it puts the device back into the unconfigured state.
        const instance = fields.numberIf('useDeviceIdentifier', 'deviceInstance', BOUNDS.instance);
        const texts = modelAndSerialNumber(fields);
        // Without the switch, `deviceMACAddress` isn't read at all, and an empty array takes its
        // place.
        const address = useAddress
            ? fields.hex('deviceMACAddress', { min: 1, max: MAX_DEVICE_MAC_ADDRESS_BYTES })
            : new Uint8Array();
        // Each part of `assigned` is led by a flag that says whether it counts. Comparing with
        // `undefined` keeps instance 0 a real assignment; the 0 after `??` only fills the
        // position.
        return {
            identity: [vendor, ...texts],
            assigned: [instance !== undefined, BACNET_OBJECT_TYPE_DEVICE, instance ?? 0, useAddress, address],
            broadcast: fields.flag('broadcast'),
        };
    },
    oversized: 'The You-Are',
    send: (stack, { identity, assigned, broadcast }, to) =>
        stack.SendYouAre(...identity, ...assigned, ...AddressedUncounted(to, broadcast), ...CHARACTER_SETS),
    failure: 'SendYouAre failed. A Device MAC address can only be assigned over MS/TP.',
});
