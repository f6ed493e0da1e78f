import { BOUNDS } from '../../../Common/taskParameters';
import type { Action } from '../../contracts';
import { BACNET_IP_NETWORK_PORT_INSTANCE } from '../../networking/core/NetworkPortInstances';
import { Counted, MISSING_KEY_OR_PROPERTIES, Refuse, TargetOf, UnconfirmedAction } from '../frame';
import type { ActionRun } from '../frame';
import { ParseBdtEntries, ParseBipAddress } from './bvllParameters';

/** Messages to the BBMD that the key's connection string names (Annex J.2). Its answer arrives like any other frame. */

function requireIp({ fields, context }: ActionRun, message: string): void {
    if (TargetOf(fields.given.networkKey, context).networkPortInstance === BACNET_IP_NETWORK_PORT_INSTANCE) return;
    Refuse(`${message} goes to a BBMD's IP address; it can't be sent on this network.`);
}

const register = UnconfirmedAction('SendRegisterForeignDevice', {
    read(fields) {
        fields.requireKey(MISSING_KEY_OR_PROPERTIES);
        fields.require(['timeToLive'], 'Missing required parameters: timeToLive.');
        return fields.number('timeToLive', BOUNDS.uint16);
    },
    send: (stack, timeToLive, to) =>
        stack.SendRegisterForeignDevice(to.networkPortInstance, timeToLive, ...Counted(to.connectionString)),
    failure: 'Failed to send message',
});

/** By way of the BBMD we meet devices that could not answer before. */
export const SendRegisterForeignDevice: Action = (task, context) => {
    const outcome = register(task, context);
    if (outcome.ok) context.ownDevice.NoteMove();
    return outcome;
};

function tableRead(name: 'SendReadBroadcastDistributionTable' | 'SendReadForeignDeviceTable') {
    return UnconfirmedAction(name, {
        read() {},
        send: (stack, _nothing, to) => stack[name](to.networkPortInstance, ...Counted(to.connectionString)),
    });
}

export const SendReadBroadcastDistributionTable = tableRead('SendReadBroadcastDistributionTable');
export const SendReadForeignDeviceTable = tableRead('SendReadForeignDeviceTable');

/** The stack drops the table that it was building when it refuses an entry or the send, so nothing stays for the next. */
export const SendWriteBroadcastDistributionTable = UnconfirmedAction('SendWriteBroadcastDistributionTable', {
    read(fields, run) {
        const entries = ParseBdtEntries(fields);
        requireIp(run, 'Write-Broadcast-Distribution-Table');
        return entries;
    },
    testTool: 'Sending Write-Broadcast-Distribution-Table',
    send: (stack, entries, to) =>
        entries.every(({ address, mask }) => stack.BuildWriteBroadcastDistributionTable(...Counted(address), ...Counted(mask))) &&
        stack.SendWriteBroadcastDistributionTable(to.networkPortInstance, ...Counted(to.connectionString)),
});

export const SendDeleteForeignDeviceTableEntry = UnconfirmedAction('SendDeleteForeignDeviceTableEntry', {
    read(fields, run) {
        const foreignDevice = ParseBipAddress(fields, fields.given.foreignDeviceAddress, 'foreignDeviceAddress');
        requireIp(run, 'Delete-Foreign-Device-Table-Entry');
        return foreignDevice;
    },
    testTool: 'Sending Delete-Foreign-Device-Table-Entry',
    send: (stack, foreignDevice, to) =>
        stack.SendDeleteForeignDeviceTableEntry(
            to.networkPortInstance,
            ...Counted(foreignDevice),
            ...Counted(to.connectionString),
        ),
    failure: 'SendDeleteForeignDeviceTableEntry failed. The stack may be built without BBMD support.',
});
