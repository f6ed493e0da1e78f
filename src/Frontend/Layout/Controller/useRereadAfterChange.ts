import { onScopeDispose, ref, watch } from 'vue';
import type { BACnetJSONPacket } from '../../../Common/Packet';
import { ObjectTypeDefinesProperty } from '../../../Common/ObjectTypeProperties';
import { IsFlagSet } from '../../../Common/taskParameters';
import type { PropertyElement, TaskParameters } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { propertyRecord } from '../../../Enumerations/Lookup';
import { useChannel } from '../../../PageCommon/useChannel';
import { IdentityOf, IsOfState, IsReadInTurn, ReadsInTurn } from '../../BACnetActions/ReadsInTurn';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { RefusedValues } from '../../Common/Fates';
import { StationOf } from '../../Common/Values/Elements';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { DestinationKeyOf } from '../../Components/Commands/Pages/PageDestination';
import { CARRIED_OUT_MS } from '../../Components/Commands/Sending/AcceptedLately';
import { useNetworkChange } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { propertyMap } from '../../stores/PropertyMap';
import { KeyOfAsked } from './useSilenceNotices';

/** Most devices have carried a write out by the first look, all by the last. */
const LOOKS_MS = [250, 2000, 5000, CARRIED_OUT_MS];
/** For what takes long to read, or wasn't written itself. */
const FEW_LOOKS_MS = [250, CARRIED_OUT_MS];
const CHANGES = /:Send(WriteProperty|AddListElement|RemoveListElement|AcknowledgeAlarm|LifeSafetyOperation|ReinitializeDevice)/;

interface RereadOptions {
    selectedKey(): string;
    /** While another page, such as the commands, covers the pane, its object is read only for what the user has written there. */
    isCovered(): boolean;
}

/** The properties of which the object has shown a value. */
function shownOf(objectKey: string): PropertyElement[] {
    const { objectType, objectInstance } = NetworkKeyDecoder.GetNetworkObject(objectKey);
    if (objectType === false || objectInstance === false) return [];
    return Object.entries(propertyMap.Peek(objectKey) ?? {})
        .filter(([name, node]) => /^\d+$/.test(name) && node?.PropertyValue)
        .map(([name]) => ({ objectType, objectInstance, propertyIdentifier: Number(name) }));
}

/** It alone tells whether a written Present_Value has taken effect. Of an object that nobody has looked at it isn't known yet. */
function unreadPriorityArray(
    deviceKey: string,
    { objectType, objectInstance, propertyIdentifier }: PropertyElement,
): PropertyElement[] {
    const isWanted =
        Number(propertyIdentifier) === PROPERTY.PRESENT_VALUE && ObjectTypeDefinesProperty(objectType, PROPERTY.PRIORITY_ARRAY);
    const isRead = propertyMap.Peek(`${deviceKey}/${objectType}/${objectInstance}`)?.[PROPERTY.PRIORITY_ARRAY];
    return isWanted && !isRead ? [{ objectType, objectInstance, propertyIdentifier: PROPERTY.PRIORITY_ARRAY }] : [];
}

/** What a change may have moved of an object besides what it has written: none of the lists. */
function mayHaveMoved(element: PropertyElement): boolean {
    const { IsArray, IsList } = propertyRecord(Number(element.objectType), Number(element.propertyIdentifier)) ?? {};
    return IsOfState(element) || (!IsArray && !IsList);
}

/** A write of an array's size, at index 0, changes the array. */
const isSize = ({ usePropertyArrayIndex, propertyArrayIndex }: PropertyElement) =>
    IsFlagSet(usePropertyArrayIndex) && Number(propertyArrayIndex) === 0;

const readOf = ({ objectType, objectInstance, propertyIdentifier, ...element }: PropertyElement): PropertyElement => ({
    ...{ objectType, objectInstance, propertyIdentifier },
    ...{ usePropertyArrayIndex: element.usePropertyArrayIndex ?? false, propertyArrayIndex: element.propertyArrayIndex ?? 0 },
});

const isRefusal = ({ BACnetPacket: packet }: BACnetJSONPacket) => Boolean(packet.ErrorPDU ?? packet.AbortPDU ?? packet.RejectPDU);

/** The values of a refused list that are written all the same, or may be. */
function writtenOf({ properties = [] }: TaskParameters, refusal: BACnetJSONPacket): PropertyElement[] {
    const states = RefusedValues(properties, refusal);
    return properties.filter((_, at) => states[at] !== 'refused' && states[at] !== 'untouched');
}

/**
 * Reads again what was written, whoever has written it, and the shown object of that device: a write moves more than the property
 * written, and an editor that started from the old value would undo it. A change that timed out counts too: its acknowledgement alone
 * can be lost.
 */
export function useRereadAfterChange({ selectedKey, isCovered }: RereadOptions): void {
    const reads = new ReadsInTurn();
    /** Of each value the looks that are still to come. A newer write of it begins them anew. */
    const looks = new Map<string, ReturnType<typeof setTimeout>[]>();
    const outdatedKey = ref('');

    function leave(): void {
        looks.forEach(timers => timers.forEach(clearTimeout));
        looks.clear();
        reads.Clear();
    }

    function plan(networkKey: string, elements: readonly PropertyElement[], after: readonly number[]): void {
        const wanted = elements.map(element => ({ networkKey, element: readOf(element) }));
        const identity = wanted.map(IdentityOf).join();
        looks.get(identity)?.forEach(clearTimeout);
        const wasKnown = deviceTree.GetDevice(networkKey);
        const look = (isLast: boolean) => {
            if (isLast) looks.delete(identity);
            // The reply would bring back a device that has left the tree.
            if (!wasKnown || deviceTree.GetDevice(networkKey)) wanted.forEach(each => reads.Ask(each));
        };
        looks.set(
            identity,
            after.map((ms, at) => setTimeout(() => look(at === after.length - 1), ms)),
        );
    }

    function noteChange(parameters: TaskParameters, refusal?: BACnetJSONPacket): void {
        const written = refusal ? writtenOf(parameters, refusal) : (parameters.properties ?? []);
        if (refusal && written.length === 0) return;
        const networkKey = KeyOfAsked(DestinationKeyOf({ networkKey: parameters.networkKey }) ?? parameters.networkKey);
        // A week, a list or another long value, of which the page shows the whole.
        const isLong = parameters.propertyIdentifier !== undefined;
        const long = isLong ? [parameters as unknown as PropertyElement] : written.filter(isSize);
        for (const { objectType, objectInstance, propertyIdentifier } of long)
            plan(networkKey, [{ objectType, objectInstance, propertyIdentifier }], FEW_LOOKS_MS);
        for (const element of written) if (!isSize(element)) plan(networkKey, [element], LOOKS_MS);
        plan(
            networkKey,
            written.flatMap(element => unreadPriorityArray(networkKey, element)),
            FEW_LOOKS_MS,
        );
        const objects = [...written, ...long].map(({ objectType, objectInstance }) => `${objectType}/${objectInstance}`);
        for (const object of new Set(objects)) plan(networkKey, shownOf(`${networkKey}/${object}`).filter(IsOfState), LOOKS_MS);
        const station = StationOf(networkKey);
        if (station && station === StationOf(selectedKey())) outdatedKey.value = selectedKey();
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, reply => {
        const { action = 'unknown', parameters } = reply.requestData;
        const isChange = CHANGES.test(action);
        if (!parameters || !(isChange || IsReadInTurn(parameters))) return;
        const key = Object.keys(reply).find((each): each is `/${string}` => each.startsWith('/'));
        const refusal = key && isRefusal(reply[key]!) ? reply[key] : undefined;
        if (isChange) noteChange(parameters, refusal);
        else reads.TakeReply(parameters, refusal !== undefined);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error !== 'object' || error._synthetic !== 'timeout' || error.outcome !== 'unanswered') return;
        const { action = 'unknown', parameters } = error.requestData;
        if (parameters && CHANGES.test(action)) noteChange(parameters);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, result => reads.TakeResult(result));

    watch([outdatedKey, isCovered], ([key, covered]) => {
        if (!key || covered) return;
        outdatedKey.value = '';
        if (key === selectedKey()) plan(DeviceNetworkKey(key), shownOf(key).filter(mayHaveMoved), FEW_LOOKS_MS);
    });
    // On the next network another device may have the address.
    useNetworkChange(leave);
    onScopeDispose(leave);
}
