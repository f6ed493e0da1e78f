import { DEFAULT_IP_PORT } from '../../../Common/NetworkKey';
import { BOUNDS, IsUnsignedIntegerInRange, MAX_UINT16, QuotedValue } from '../../../Common/taskParameters';
import { BACNET_IP_NETWORK_PORT_INSTANCE as IP_PORT } from '../../networking/core/NetworkPortInstances';
import { Counted, LocalAction, Refuse } from '../frame';
import type { ActionRun, TaskFields } from '../frame';
import { BipAddress, ParseMaskOctets, ParseOctets } from './bvllParameters';

/** Our own BBMD and its two tables. Nothing of it is saved. */

function entryIndexOf(fields: TaskFields): number {
    fields.require(['entryIndex'], 'Missing required parameter: entryIndex.');
    return fields.number('entryIndex', BOUNDS.uint16);
}

function requireConfirmation({ given, actionName }: TaskFields, flag: string): void {
    if (given[flag] !== true) Refuse(`${actionName} requires ${flag}=true.`);
}

export const SetBBMD = LocalAction('SetBBMD', ({ fields, context }) =>
    context.stack.SetBBMD(
        fields.setting('deviceInstance', BOUNDS.instance),
        fields.setting('networkPortInstance', BOUNDS.instance),
    ),
);

export const AddBDTEntry = LocalAction('AddBDTEntry', ({ fields, context, logger }) => {
    fields.require(['ipAddress', 'broadcastMask'], 'Missing required AddBDTEntry parameters.');
    const dotted = (label: string, value: unknown, parse = ParseOctets) =>
        parse(value) ?? void logger.error(`Invalid ${label}: ${QuotedValue(value)}`);
    const ipAddress = dotted('BDT IP address', fields.given.ipAddress);
    const mask = dotted('BDT broadcast mask', fields.given.broadcastMask, ParseMaskOctets);
    if (!ipAddress || !mask) return Refuse('Invalid AddBDTEntry IP address or broadcast mask.');
    const udpPort = fields.given.udpPort || 0;
    if (!IsUnsignedIntegerInRange(udpPort, MAX_UINT16)) Refuse('Invalid AddBDTEntry UDP port.');
    return context.stack.AddBDTEntry(
        IP_PORT,
        ...Counted(BipAddress(ipAddress, Number(udpPort) || DEFAULT_IP_PORT)),
        ...Counted(mask),
    );
});

/** `read` fills the address area and answers the rest of the entry. The entry goes to the log alone. */
function entryReader(name: string, read: (run: ActionRun, entryIndex: number, address: Buffer) => object | false) {
    return LocalAction(name, run => {
        const entryIndex = entryIndexOf(run.fields);
        const address = Buffer.alloc(6);
        const rest = read(run, entryIndex, address) || Refuse(`${name} failed for entryIndex=${entryIndex}.`);
        const entry = { entryIndex, ipAddress: address.subarray(0, 4).join('.'), udpPort: address.readUInt16BE(4), ...rest };
        run.logger.info(`${name} successful: ${JSON.stringify(entry)}`);
        return true;
    });
}

export const GetBDTEntry = entryReader('GetBDTEntry', ({ context }, entryIndex, address) => {
    const mask = new Uint8Array(4);
    return (
        context.stack.GetBDTEntry(IP_PORT, entryIndex, ...Counted(address), ...Counted(mask)) > 0 && {
            broadcastMask: mask.join('.'),
        }
    );
});

export const GetFDTEntry = entryReader('GetFDTEntry', ({ context }, entryIndex, address) => {
    const [timeToLive, timeRemaining] = [Buffer.alloc(2), Buffer.alloc(2)];
    const isFound = context.stack.GetFDTEntry(IP_PORT, entryIndex, ...Counted(address), timeToLive, timeRemaining) > 0;
    return isFound && { timeToLive: timeToLive.readUInt16LE(), timeRemaining: timeRemaining.readUInt16LE() };
});

function deletion(name: 'DeleteBDTEntry' | 'DeleteFDTEntry') {
    return LocalAction(name, ({ fields, context }) => {
        requireConfirmation(fields, 'confirmDelete');
        return context.stack[name](entryIndexOf(fields));
    });
}

function clearing(table: 'BroadcastDistributionTable' | 'ForeignDeviceTable') {
    return LocalAction(`Clear${table}`, ({ fields, context }) => {
        requireConfirmation(fields, 'confirmClear');
        return context.stack[`Reset${table}`]();
    });
}

export const DeleteBDTEntry = deletion('DeleteBDTEntry');
export const DeleteFDTEntry = deletion('DeleteFDTEntry');
export const ClearBroadcastDistributionTable = clearing('BroadcastDistributionTable');
export const ClearForeignDeviceTable = clearing('ForeignDeviceTable');
