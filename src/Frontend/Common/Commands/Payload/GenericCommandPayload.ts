import { DescribeBroadcastDestination, GetConfirmedApduMeta } from '../../../../Common/RequestEnvelope';
import { isRecord } from '../../../../Common/Unknown';
import { GetBACnetCommandDefinition, GetFieldDefinitionsForCommand } from '../BACnetCommandDefinitions';
import { MatchesVisibleWhen, type CommandForm } from '../Conditions';
import type { ActionConstant, CommandDefinition, CommandSurroundings } from '../Definitions';
import { AddressOf, DestinationOf, IsRemoteNetwork } from '../Destination';
import { ADAPTERS } from './Adapters';
import { GetNetworkKey } from './Direct';
import { MapValues, NormalizeParameterValue, Only, RemoveEmptyValues, type Form } from './Values';

export interface CommandPayload {
    canSend: boolean;
    /** The one sentence that says why not. */
    reason: string;
    /** The name of the action's constant, not its value. */
    eventNameConstant?: ActionConstant;
    /** Built as far as they can be also for a refusal, for the raw preview. */
    parameters: CommandForm;
}

export const NPDU_FIELDS_A_SEND_CAN_TAKE: readonly string[] = ['hopCount', 'npduPriority'];

export function DescribeMissingNetworkKey(form: Form, toOneDevice: boolean): string {
    const destination = DestinationOf(form, toOneDevice);
    const { destinationNetwork: network, destinationAddress } = AddressOf(destination);
    if (destination.to === 'everyone' && network.trim() === '')
        return 'A broadcast needs a Destination Network: 0 is the local network.';
    if (!IsRemoteNetwork(network) || destinationAddress.trim() !== '')
        return "The Network Type, Connection String and destination fields don't make a destination. Check them, or pick a device.";
    if (destination.to === 'everyone')
        return `No address stands for every device on network ${network}, whose MAC addresses are longer than one octet. Turn Broadcast off to send to one of them.`;
    const needed = `Destination Network ${network} needs a Destination Address: the MAC address of the device on that network.`;
    return toOneDevice ? needed : `${needed} Broadcast reaches every device there.`;
}

function AttachConfirmedApduMeta(parameters: CommandForm, page: CommandDefinition, form: Form): CommandForm {
    // The envelope follows the user, so a page that awaits no answer may still hold these from the page before.
    const meta = page.isConfirmedRequest ? GetConfirmedApduMeta(form) : {};
    if (Object.keys(meta).length === 0) return parameters;
    return { ...parameters, _meta: { ...(isRecord(parameters._meta) && parameters._meta), ...meta } };
}

function AttachNpduFieldsTheStackTakes(parameters: CommandForm, page: CommandDefinition, form: Form): CommandForm {
    const editable = NPDU_FIELDS_A_SEND_CAN_TAKE.filter(key => page.fieldOverrides[key]?.readOnlyReason === null);
    return { ...parameters, ...MapValues(Only(form, ...editable), NormalizeParameterValue) };
}

export const SendsToOneDevice = (page: CommandDefinition): boolean => page.isConfirmedRequest || page.unicastOnly;

/** The tree's object is in every form; only a page that shows it means it. */
export const ShowsObject = (page: CommandDefinition, form: Form, stem: string) =>
    GetFieldDefinitionsForCommand(page.name).some(
        ({ key, visibleWhen }) => key === `${stem}Instance` && MatchesVisibleWhen(visibleWhen, form),
    );

function describeTooWide({ isConfirmedRequest, unicastOnly }: CommandDefinition, form: Form, networkKey?: string): string {
    if (isConfirmedRequest) return DescribeBroadcastDestination(networkKey);
    // On BACnet/SC a stored step may hold the address of a device beside its broadcast.
    const isTooWide = unicastOnly && (form.broadcast === true || DescribeBroadcastDestination(networkKey));
    return isTooWide ? 'This message is for one device. Pick it, or enter its address.' : '';
}

/** Turns a filled-in page into the task that carries it, or into the reason why it can't go yet. Clocks are read now. */
export function BuildGenericCommandPayload(
    commandName: string,
    form: Form,
    surroundings: CommandSurroundings = {},
): CommandPayload {
    const page = GetBACnetCommandDefinition(commandName);
    if (!page?.backendEvent || !page.payloadAdapter) {
        const reason =
            page?.sendDisabledReason || 'This BACnet command page is waiting for a backend wrapper or payload adapter.';
        return { canSend: false, reason, eventNameConstant: page?.backendEvent ?? undefined, parameters: {} };
    }
    const adapter = ADAPTERS[page.payloadAdapter];
    const stem = adapter.objectStem ?? 'object';
    const toOneDevice = SendsToOneDevice(page);
    const networkKey = GetNetworkKey(form, toOneDevice, ShowsObject(page, form, stem) ? stem : null);
    const parameters = RemoveEmptyValues({ ...adapter.parameters(form, page), networkKey });
    const eventNameConstant = adapter.action?.(form) ?? page.backendEvent;
    const reason =
        adapter.refusal?.(form) ||
        page.sendDisabledReason ||
        (networkKey ? '' : DescribeMissingNetworkKey(form, toOneDevice)) ||
        page.crossFieldCheck?.(form, surroundings) ||
        describeTooWide(page, form, networkKey);
    if (reason) return { canSend: false, reason, eventNameConstant, parameters };
    const complete = AttachNpduFieldsTheStackTakes(AttachConfirmedApduMeta(parameters, page, form), page, form);
    return { canSend: true, reason: '', eventNameConstant, parameters: complete };
}
