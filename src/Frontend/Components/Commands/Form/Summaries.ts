/*
 * Puts a page and its form into the short texts around the form: the chips of a folded section and
 * the facts about the command. Mode, route and reach each start from one helper that works out the
 * destination key and whether it is a broadcast. Without a key they give empty texts or no
 * entries, which are dropped before chips are made.
 */
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { DescribeBroadcastDestination, GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { IsPresent } from '../../../../Common/taskParameters';
import { DestinationOf, GetCommandClause, KeyOf, SendsToOneDevice } from '../../../Common/Commands';
import { FormatDestination } from '../../../Common/Wording/BasicLabels';
import { textOf } from '../../../Common/Wording/Words';
import { WithoutEmptyChips, type Chip } from './Context';
import type { PageState } from './FieldRules';

/** What the page says about its request. Where it goes is read from the key that it gets, never from the switches. */

function targetOf({ page, form }: PageState) {
    // A typed address can be a broadcast too: address `FF` on network 5 counts as one although the
    // switch is off.
    const destination = DestinationOf(form, SendsToOneDevice(page));
    const key = KeyOf(destination);
    return key ? { to: destination.to, key, isBroadcast: DescribeBroadcastDestination(key) !== '' } : undefined;
}

function modeOf(state: PageState): string {
    const target = targetOf(state);
    // A confirmed request goes to one device, so a mode would say nothing new.
    if (!target || state.page.isConfirmedRequest) return '';
    if (target.to === 'device') return 'Device';
    return target.isBroadcast ? 'Broadcast' : 'Direct';
}

function routingOf(state: PageState): Record<string, string> {
    const target = targetOf(state);
    if (!target) return {};
    const { destinationNetwork, destinationAddress } = networkKeyDecoder.GetNetworkObject(target.key);
    // Comes before the general wording, which would otherwise show the number as an ordinary
    // route.
    if (destinationNetwork === GLOBAL_BROADCAST_NETWORK) return { Destination: 'All networks (65535)' };
    const routed = FormatDestination(destinationNetwork, destinationAddress || '');
    // A local destination has no route text and falls back to its address, or to "Local network"
    // without one: `7/18` reads "7 / 18" and `0/0A2F14010002` just the address.
    return routed ? { 'Routed to': routed } : { Destination: destinationAddress || 'Local network' };
}

/** The sections that fold, each with what its heading says meanwhile. */
const SECTION_SUMMARIES: Partial<Record<string, (state: PageState) => Record<string, unknown>>> = {
    networkTarget: state => ({
        Network: state.form.networkType,
        Connection: state.form.networkType === 'SC' ? '(existing connection)' : textOf(state.form.connectionString) || 'not set',
        Mode: modeOf(state),
    }),
    npduRouting: routingOf,
    // The unit is added to a present timeout only, or an empty one would leave a chip that says
    // "ms".
    confirmedApdu: ({ form }) => ({
        Timeout: IsPresent(form.timeoutMs) ? `${textOf(form.timeoutMs)} ms` : '',
        Retries: form.retryCount,
    }),
    arrayIndex: ({ form }) => ({ 'Use Array Index': form.usePropertyArrayIndex ? 'Yes' : 'No' }),
};

/**
 * Having a summary is what makes a section foldable, so a new entry above is enough for both.
 */
export const IsCollapsibleSection = (sectionKey: string): boolean => sectionKey in SECTION_SUMMARIES;

export const GetSectionSummaryChips = (sectionKey: string, state: PageState): Chip[] =>
    WithoutEmptyChips(SECTION_SUMMARIES[sectionKey]?.(state) ?? {});

/**
 * A page that can send to one device alone says so before it has a target; the others stay silent
 * until there is a key.
 */
function reachOf(state: PageState): string {
    if (!state.page.sections.includes('networkTarget')) return '';
    if (SendsToOneDevice(state.page)) return 'One device';
    const target = targetOf(state);
    if (!target?.isBroadcast) return target ? 'One device' : '';
    // One router gets it, and passes it on.
    const isByRouter =
        target.to === 'address' && networkKeyDecoder.GetDestinationNetwork(target.key) === GLOBAL_BROADCAST_NETWORK;
    // A single router's address with network 65535 reads "Every network"; the broadcast address
    // with that network reads "Broadcast".
    return isByRouter ? 'Every network' : 'Broadcast';
}

export function GetCommandFacts(state: PageState): Chip[] {
    const { name, serviceName, messageType, isConfirmedRequest, reply } = state.page;
    const clause = GetCommandClause(name);
    return WithoutEmptyChips({
        Sends: serviceName,
        Type: messageType || (isConfirmedRequest ? 'Confirmed' : 'Unconfirmed'),
        To: reachOf(state),
        Reply: reply,
        Standard: clause && `ANSI/ASHRAE ${clause}`,
    });
}
