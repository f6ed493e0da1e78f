/*
 * Flattens the channel table into one object from constant to string. Each row of `CHANNELS` gives
 * its own constant and, if it has a twin, the twin's constant too; the unused names and the task
 * actions are then spread over the result, so a later source would win on an equal key.
 */
import type { ChannelRow, RowsOf } from './ChannelRow';
import { CHANNELS } from './Channels';
import { TASK_ACTIONS } from './TaskActions';

export type { TaskAction } from './TaskActions';

/** Nobody sends or listens on these; their values stay taken. */
const unused = {
    EVENT_BROKER_BACNET_QUEUE_POP: 'broker:BACnetQueuePop',
    EVENT_BROKER_BACNET_QUEUE_LENGTH: 'broker:BACnetQueueLength',
    EVENT_BROKER_BACNET_QUEUE_DIAGNOSTICS: 'broker:BACnetQueueDiagnostics',
    EVENT_BROKER_IS_TASK_STILL_IN_QUEUE: 'broker:IsTaskStillInQueue',
    EVENT_BROKER_GET_REFERENCE_IN_QUEUE: 'broker:GetReferenceInQueue',
    EVENT_BACNET_CLIENT_GET_REFERENCE_IN_QUEUE: 'bacnetClient:GetReferenceInQueue',
    EVENT_FRONTEND_IMPORT: 'frontend:Import',
    EVENT_FRONTEND_UPDATE_DEVICES: 'frontend:UpdateDevices',
    EVENT_MAIN_IMPORT: 'main:Import',
    EVENT_MONITOR_LIST_ADD_ITEM: 'monitorList:AddItem',
} as const;

type Table = typeof CHANNELS;
/**
 * Rows without a twin have only `undefined` here, which `NonNullable` drops.
 */
type Twins = NonNullable<RowsOf<Table>['twin']>;
type ChannelNames = { readonly [Constant in keyof Table]: Table[Constant]['name'] } & {
    /**
     * Runs over the union of twin objects and takes the key of each. A twin with two keys would
     * give both the union of its values.
     */
    readonly [Twin in Twins as keyof Twin]: Twin[keyof Twin];
};

/**
 * `Object.fromEntries` forgets which key has which literal, so the cast to `ChannelNames` restores
 * that; the compiler doesn't check that the two agree.
 */
const channelNames = Object.fromEntries(
    Object.entries<ChannelRow>(CHANNELS).flatMap(([constant, { name, twin }]) => [
        [constant, name],
        ...Object.entries(twin ?? {}),
    ]),
) as ChannelNames;

/** The name of every message channel between the processes, and of every task action of the client window. */
export const BrokerNames = { ...channelNames, ...unused, ...TASK_ACTIONS } as const;
