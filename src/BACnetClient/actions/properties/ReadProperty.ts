/*
 * Reads one or more properties of a device, choosing between one ReadPropertyMultiple and separate
 * ReadProperty requests. The given elements are checked and converted first, then the service is
 * chosen from the task's mode, the kind of properties asked for and what the device is known to
 * support. A request that holds everything is measured and sent at once. Otherwise a single
 * request goes out, and the remaining elements are pushed back into the queue as a continuation of
 * the task.
 */
import { TASK_ACTIONS } from '../../../Common/TaskActions';
import type { PropertyElement, SendOutcome } from '../../../Common/Tasks';
import { encodeReadPropertyArrays, rehearse } from '../../../Platform/BACnetStack';
import type { PackedList, ReadPropertyElement, Sends } from '../../../Platform/BACnetStack';
import {
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
    GetReadPropertyMultipleSupport,
} from '../../discovery/DiscoveryCapabilities';
import { ParseReadMode, PROPERTY_GROUP_IDENTIFIERS } from '../../discovery/DiscoveryCapabilities';
import type { ActionRun, StackTarget } from '../frame';
import { Addressed, Counted, DefineAction, KnownDeviceProperty, OversizedRequestReason } from '../frame';
import { Refuse, RefuseIf, RefuseUntaken, SendConfirmed, TargetOf } from '../frame';
import { CountSent, GivenElements, ReadElement, TaskFor } from './elements';
import { SERVICE_TYPE_READ_PROPERTY, SERVICE_TYPE_READ_PROPERTY_MULTIPLE, ServiceModeOf } from './serviceMode';

const GROUPS_NEED_MULTIPLE = 'ALL, REQUIRED and OPTIONAL can only be read with ReadPropertyMultiple (135-2024 15.7)';

/**
 * The actions for packed elements send through here too, so the order of arguments is kept in one
 * place: invoke id, service, address, then the count and the buffer.
 */
export function SendPackedRead(
    stack: Sends,
    invokeId: Uint8Array,
    serviceType: number,
    to: StackTarget,
    list: PackedList,
): boolean {
    return stack.SendReadProperty(invokeId, serviceType, ...Addressed(to), list.count, ...Counted(list.buffer));
}

/**
 * The order of the tests matters. An explicit service mode wins over the device's read mode, and
 * both win over what the device has told of its services. A property group can't be split into
 * single reads, so it forces the Multiple form or a refusal.
 */
function usesMultiple({ task, context, logger }: ActionRun, elements: readonly ReadPropertyElement[]): boolean {
    const { networkKey, serviceMode, readMode } = task.parameters;
    const mode = ServiceModeOf(serviceMode);
    if (mode === 'multiple') return true;
    const asksForGroup = elements.some(({ propertyIdentifier }) => PROPERTY_GROUP_IDENTIFIERS.includes(propertyIdentifier));
    // Without a group this is false, which means single requests; with one, Refuse ends the run.
    if (mode === 'single') return asksForGroup && Refuse(`${GROUPS_NEED_MULTIPLE}; choose another Send as.`);
    const isSetToSingle = ParseReadMode(readMode) === 'readProperty';
    if (isSetToSingle && asksForGroup) Refuse(`This device is set to ReadProperty only, and ${GROUPS_NEED_MULTIPLE}.`, 'warn');
    // By now a group has no setting against it, so it takes the Multiple form even when alone. One
    // ordinary property goes out as ReadProperty without a look at the device's services.
    if (asksForGroup || elements.length === 1) return asksForGroup;
    const services = KnownDeviceProperty(networkKey, BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED, context);
    // Only a known lack of support leads to single requests; a device that hasn't told yet is
    // tried with the Multiple form. Writes take the opposite default.
    if (!isSetToSingle && GetReadPropertyMultipleSupport(services) !== 'unsupported') return true;
    const why = isSetToSingle ? 'is set to ReadProperty only' : "doesn't support ReadPropertyMultiple";
    logger.debug(`ReadProperty: ${networkKey} ${why}; sending ${elements.length} ReadProperty requests.`);
    return false;
}

function readTogether(run: ActionRun, to: StackTarget, serviceType: number, elements: ReadPropertyElement[]): SendOutcome {
    const { task, context, logger } = run;
    const { networkKey } = task.parameters;
    // One buffer serves both the rehearsal and the real send, so the size that is checked is the
    // size that goes out.
    const list = encodeReadPropertyArrays(elements);
    // One element fits the smallest APDU that a device may declare.
    const apduBytes = list.count > 1 && rehearse(stack => SendPackedRead(stack, new Uint8Array(1), serviceType, to, list));
    if (apduBytes) RefuseIf(OversizedRequestReason(networkKey, apduBytes, 'The ReadPropertyMultiple request', context));
    // No outcome means that the stack didn't take the request, and that becomes a refusal of the
    // task.
    const outcome =
        SendConfirmed(task, context, invokeId => SendPackedRead(context.stack, invokeId, serviceType, to, list)) ??
        RefuseUntaken(`BACnetStack_SendReadProperty failed. serviceType=${serviceType}, count=${list.count}`);
    logger.debug(
        `BACnetStack_SendReadProperty sentInvokeId=${outcome.invokeId}, serviceType=${serviceType}, networkKey=${networkKey}`,
    );
    CountSent(run, 'ReadProperty');
    return outcome;
}

/**
 * The queue has admitted this task for one slot of its station or bus. So one request goes out, and the rest of the task goes
 * back into the queue to wait for the next.
 */
function ReadEachProperty(
    run: ActionRun,
    to: StackTarget,
    given: PropertyElement[],
    elements: ReadPropertyElement[],
): SendOutcome {
    const { task, context, logger } = run;
    // The loop leaves at the first request that goes out, and moves on only past elements that the
    // stack refuses. With five elements, if the first is refused and the second is sent, the last
    // three go back into the queue.
    for (const [offset, element] of elements.entries()) {
        // The task handed over is cut down to the one element that this request carries. The
        // elements were mapped one to one from the given ones, so one offset fits both lists.
        const outcome = SendConfirmed(TaskFor(task, given.slice(offset, offset + 1)), context, invokeId =>
            SendPackedRead(context.stack, invokeId, SERVICE_TYPE_READ_PROPERTY, to, encodeReadPropertyArrays([element])),
        );
        if (!outcome) {
            logger.error(`BACnetStack_SendReadProperty failed for property ${offset}: ${JSON.stringify(element)}`);
            // A refused element is logged and dropped; it isn't part of the continuation either.
            continue;
        }
        CountSent(run, 'ReadProperty');
        if (offset + 1 < given.length) {
            const { parameters } = TaskFor(task, given.slice(offset + 1), { isContinuation: true });
            const action = TASK_ACTIONS.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
            // The mode is pinned to single, so the continuation comes back here or ends with one
            // plain read, and the service isn't chosen anew.
            context.messenger.BACnetQueuePush({ action, parameters: { ...parameters, serviceMode: 'single' } });
        }
        return outcome;
    }
    return RefuseUntaken('No ReadProperty went out: the stack refused every one.');
}

export const ReadProperty = DefineAction('ReadProperty', run => {
    const given = GivenElements(run);
    // The target is worked out before the elements are checked, so a fault in the network key
    // shows first.
    const to = TargetOf(run.task.parameters.networkKey, run.context);
    const elements = given.map((element, offset) =>
        ReadElement(element, (reason, isAboutIndex) => {
            const what = isAboutIndex ? 'propertyArrayIndex' : 'property element';
            return `Invalid ${what}: ${reason}. offset=${offset}, property=${JSON.stringify(element)}`;
        }),
    );
    if (usesMultiple(run, elements)) return readTogether(run, to, SERVICE_TYPE_READ_PROPERTY_MULTIPLE, elements);
    if (elements.length === 1) return readTogether(run, to, SERVICE_TYPE_READ_PROPERTY, elements);
    return ReadEachProperty(run, to, given, elements);
});
