import { GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { IsPresent } from '../../../../Common/taskParameters';
import { GetCommandClause } from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { FormatDestination, WithoutEmptyChips, type Chip } from './Context';
import { EffectiveDestination, HasDestination, IsBroadcastConnection, SendsToOneDevice } from './Destination';
import type { PageState } from './FieldRules';

/** What the page says about its request. Where it goes is read as the payload reads it, never from the switches alone. */

function modeOf({ page, form }: PageState): string {
    if (page.isConfirmedRequest) return '';
    if (form.destinationDevice) return 'Device';
    return form.broadcast || IsBroadcastConnection(form) ? 'Broadcast' : 'Direct';
}

function routingOf({ page, form }: PageState): Record<string, string> {
    const { dnet, dadr } = EffectiveDestination(page, form);
    // An empty network means all of them, but not where the request goes nowhere yet.
    if (dnet === GLOBAL_BROADCAST_NETWORK) return HasDestination(form) ? { Destination: 'All networks (65535)' } : {};
    const routed = FormatDestination(dnet, dadr);
    return routed ? { 'Routed to': routed } : { Destination: 'Local network' };
}

/** The sections that fold, each with what its heading says meanwhile. */
const SECTION_SUMMARIES: Partial<Record<string, (state: PageState) => Record<string, unknown>>> = {
    networkTarget: ({ page, form }) => ({
        Network: form.networkType,
        Connection: form.networkType === 'SC' ? '(existing connection)' : textOf(form.connectionString) || 'not set',
        Mode: modeOf({ page, form }),
    }),
    npduRouting: routingOf,
    confirmedApdu: ({ form }) => ({
        Timeout: IsPresent(form.timeoutMs) ? `${textOf(form.timeoutMs)} ms` : '',
        Retries: form.retryCount,
    }),
    arrayIndex: ({ form }) => ({ 'Use Array Index': form.usePropertyArrayIndex ? 'Yes' : 'No' }),
};

export const IsCollapsibleSection = (sectionKey: string): boolean => sectionKey in SECTION_SUMMARIES;

export const GetSectionSummaryChips = (sectionKey: string, state: PageState): Chip[] =>
    WithoutEmptyChips(SECTION_SUMMARIES[sectionKey]?.(state) ?? {});

function reachOf({ page, form }: PageState): string {
    if (!page.sections.includes('networkTarget')) return '';
    if (SendsToOneDevice(page)) return 'One device';
    if (!HasDestination(form)) return '';
    const destination = EffectiveDestination(page, form);
    if (destination.dnet === GLOBAL_BROADCAST_NETWORK) return form.destinationNetworkBroadcast ? 'Broadcast' : 'Every network';
    const isRemoteBroadcast = !!destination.dnet && /^(0x)?ff$/i.test(destination.dadr ?? '');
    return form.broadcast || IsBroadcastConnection(destination) || isRemoteBroadcast ? 'Broadcast' : 'One device';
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
