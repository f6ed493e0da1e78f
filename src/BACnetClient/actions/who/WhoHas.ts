/*
 * Asks who has an object, by identifier or by name, and sends the matching answer, I-Have. Both
 * questions read an optional device range first; its presence later picks the stack call with
 * limits and the wording of the failure, so the two always agree.
 */
import { BOUNDS } from '../../../Common/taskParameters';
import { BACnetConstants } from '../../contracts';
import { AddressedOrBroadcast, Counted, Refuse, UnconfirmedAction } from '../frame';
import { DeviceRangeOf } from './deviceRange';

/**
 * Bounds the name in I-Have only; the Who-Has by name sets no maximum of its own in `read`.
 */
const MAX_I_HAVE_OBJECT_NAME_BYTES = 1024;
const { CHARACTER_SET_UTF8 } = BACnetConstants;

export const SendWhoHasWithObjectIdentifier = UnconfirmedAction('SendWhoHasWithObjectIdentifier', {
    read(fields) {
        fields.requireKey();
        fields.require(['objectType', 'objectInstance'], 'Missing required parameters: objectType or objectInstance.');
        // A faulty range is handled as "refused" here, whereas `DiscoverDevices` passes "ignored".
        return {
            object: fields.object(),
            range: DeviceRangeOf(fields, 'SendWhoHasWithObjectIdentifierAndLimits', 'refused'),
            broadcast: fields.isSet('broadcast'),
        };
    },
    send(stack, { object, range, broadcast }, to) {
        // Built once for both calls, which differ only in the range placed in front. `as const`
        // keeps it a tuple, so the compiler can check the spread arguments.
        const rest = [...object, ...AddressedOrBroadcast(to, broadcast)] as const;
        return range
            ? stack.SendWhoHasWithObjectIdentifierAndLimits(...range, ...rest)
            : stack.SendWhoHasWithObjectIdentifier(...rest);
    },
    failure: ({ range }) =>
        range ? 'SendWhoHasWithObjectIdentifierAndLimits failed.' : 'SendWhoHasWithObjectIdentifier failed.',
});

export const SendWhoHasWithObjectName = UnconfirmedAction('SendWhoHasWithObjectName', {
    read(fields) {
        fields.requireKey();
        const name = String(fields.given.objectName ?? '');
        // Trimming serves this test alone. The name is sent as given, so " Pump" keeps its leading
        // blank, while a name of blanks only is refused.
        if (name.trim() === '') Refuse('Missing required parameter: objectName.');
        return {
            name: Buffer.from(name),
            range: DeviceRangeOf(fields, 'SendWhoHasWithObjectNameAndLimits', 'refused'),
            broadcast: fields.isSet('broadcast'),
        };
    },
    oversized: 'The Who-Has',
    send(stack, { name, range, broadcast }, to) {
        // The character set comes last, after the address.
        const rest = [...Counted(name), ...AddressedOrBroadcast(to, broadcast), CHARACTER_SET_UTF8] as const;
        return range ? stack.SendWhoHasWithObjectNameAndLimits(...range, ...rest) : stack.SendWhoHasWithObjectName(...rest);
    },
    failure: ({ range }) => (range ? 'SendWhoHasWithObjectNameAndLimits failed.' : 'SendWhoHasWithObjectName failed.'),
});

/** It may name any device: it is there to see how other clients take an I-Have. */
export const SendIHave = UnconfirmedAction('SendIHave', {
    read: fields => ({
        device: fields.number('deviceInstance', BOUNDS.instance),
        object: fields.object(),
        name: fields.text('objectName', { min: 1, max: MAX_I_HAVE_OBJECT_NAME_BYTES }),
        broadcast: fields.flag('broadcast'),
    }),
    oversized: 'The I-Have',
    testTool: 'Sending I-Have',
    send: (stack, { device, object, name, broadcast }, to) =>
        stack.SendIHave(device, ...object, ...Counted(name), ...AddressedOrBroadcast(to, broadcast)),
});
