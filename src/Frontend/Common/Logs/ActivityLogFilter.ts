import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../Common/NetworkKey';
import { InvokeIdOf, type BACnetJSONPacket } from '../../../Common/Packet';
import type { RequestData } from '../../../Common/Records/Replies';
import { FormatObjectId } from '../Wording/ActivityLogSummary';
import { Join, textOf } from '../Wording/Words';
import { ExtractNetworkKeyFields, InfoOf, type ActivityLogEntry } from './ActivityLogEntry';

export interface ActivityLogFilters {
    text?: string;
    /** "inbound" or "outbound"; anything else stands for both. */
    direction?: string;
    errorsOnly?: boolean;
}

const FAILURE_PACKET_TYPES = ['Error', 'Reject', 'Abort'];
const REQUEST_PACKET_TYPES = ['Confirmed Request', 'Request'];
/** A plain number would also match times and addresses. */
const EXACT_TOKEN = /^(request|invoke):(.+)/;
/** Beside the Info line, the likeliest first. */
const SEARCHED_FIELDS = [
    'connectionString',
    'networkKey',
    'deviceId',
    'objectId',
    'direction',
    'service',
    'packetType',
    'networkType',
    'invokeId',
    'timestamp',
    'id',
] as const;

export const IsFailure = ({ packetType }: ActivityLogEntry): boolean => FAILURE_PACKET_TYPES.includes(packetType);

const tokensOf = (text = '') => text.toLowerCase().split(/\s+/).filter(Boolean);

export const IsSearchForOneMessage = (text: string): boolean => tokensOf(text).some(token => EXACT_TOKEN.test(token));

function testOf(token: string): (entry: ActivityLogEntry) => boolean {
    const [, kind, id] = EXACT_TOKEN.exec(token) ?? [];
    if (kind === 'request') return entry => entry.requestId.toLowerCase() === id;
    if (kind === 'invoke') return entry => entry.invokeId === id;
    const word = new RegExp(token.replace(/[^\w]/g, '\\$&'), 'i');
    // Sent frames have no key, and many others only that of an address or a device: they are found by whom and what they name.
    const key = token.toUpperCase();
    const station = (networkKeyDecoder.GetRouterNetworkKey(key) || '').toLowerCase();
    const object = networkKeyDecoder.IsDeviceNetworkKey(key) ? '' : ExtractNetworkKeyFields(key).objectId;
    return entry =>
        word.test(InfoOf(entry)) ||
        SEARCHED_FIELDS.some(field => word.test(String(entry[field]))) ||
        (!!station && entry.subjectKey.toLowerCase() === station && (!object || entry.objectId === object)) ||
        (!!station && entry.stationKey.toLowerCase() === station && !object);
}

export function FilterActivityLog(entries: readonly ActivityLogEntry[], filters: ActivityLogFilters): ActivityLogEntry[] {
    const tests = tokensOf(filters.text).map(testOf);
    if (filters.errorsOnly) tests.unshift(IsFailure);
    if (filters.direction === 'inbound' || filters.direction === 'outbound')
        tests.unshift(entry => entry.direction === filters.direction);
    return entries.filter(entry => tests.every(test => test(entry)));
}

interface Sought {
    requestId?: string;
    requestData?: RequestData;
    networkKey?: string;
    payload?: BACnetJSONPacket;
    _timeoutInvokeId?: number;
}

/** The search that shows one request with its reply, for a failure's notice or a request id. Empty when there is none. */
export function ActivityLogFilterFor({ requestId, requestData, networkKey, payload, _timeoutInvokeId }: Sought): string {
    const request = requestId || requestData?.parameters?._meta?.requestId;
    if (request) return `request:${request}`;
    const invokeId = _timeoutInvokeId ?? InvokeIdOf(payload?.BACnetPacket);
    if (invokeId === undefined) return '';
    const connection =
        textOf(payload?.BACnetPacket.ConnectionString) ||
        networkKeyDecoder.GetConnectionString(requestData?.parameters?.networkKey || networkKey);
    return Join([`invoke:${invokeId}`, (connection || '').split(':')[0]], ' ');
}

/**
 * The test for what goes to or from the program's own device. Virtual devices are hosted too, but they are what a tester looks
 * at. Who answers at another address isn't ours, even with our instance.
 */
export function OwnTrafficTest(
    own: readonly number[],
    isOurs: (deviceKey: string) => boolean,
): (entry: ActivityLogEntry) => boolean {
    const instances = new Map(
        own.flatMap(instance => [
            [String(instance), instance],
            [FormatObjectId(BACNET_OBJECT_TYPE_DEVICE, instance), instance],
        ]),
    );
    return ({ deviceId, objectId, direction, packetType, stationKey, networkKey }) => {
        const instance = instances.get(deviceId || objectId);
        if (instance === undefined) return false;
        // A request speaks of whom it is for, all others of their sender.
        const isOfStation = (direction === 'outbound') === REQUEST_PACKET_TYPES.includes(packetType);
        const station = stationKey || networkKeyDecoder.GetRouterNetworkKey(networkKey);
        return !isOfStation || !station || isOurs(`${station}/${instance}`);
    };
}
