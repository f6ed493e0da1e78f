import { BACNET_SC_EMPTY_HUB_HINT } from '../../../Common/BacnetScConnectionSteps';
import type { NetworkTypeName } from '../../../Common/NetworkKey';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import { NetworkKeyDecoder } from '../../bridge';
import { GetLocalization } from '../../lang/Localization';
import { TransportLabel } from '../NetworkSelection';
import { LOST_ON_THE_WAY } from './BACnetFailureDetails';
import { FormatNetworkKeyDisplay } from './BACnetFailureHeading';
import { IN_ANOTHER_BUILDING } from './BackgroundTimeouts';
import { MAX_OBJECT_LIST_PLACES } from '../Values/ObjectLists';
import { EscapeHtml } from '../../../Common/EscapeHtml';
import { Plural, Preview } from './Words';

/** A Who-Is that never left. */
export interface SendFailure {
    /** "IP", "MSTP" or "SC". */
    network: string;
    reason: string;
}

export interface ScanOutcome {
    cancelled: boolean;
    /** Why the scan could not go on. */
    error?: string;
    sendFailures: readonly SendFailure[];
    /** Keys of devices, as in the lists below. The silent ones answered none of the scan's reads, the incomplete ones only some. */
    silent: readonly string[];
    /** Those of the silent ones whose I-Ams have arrived. */
    mute?: readonly string[];
    /** Of the silent ones some are from before. */
    mayBeElsewhere?: boolean;
    incomplete: readonly string[];
    /** Devices whose Object_List has fewer entries than they say, or was not read to its end. */
    cutShort: readonly string[];
    /** Devices whose Object_List has more entries than are read. */
    tooLong: readonly string[];
    /** Devices without an object that an earlier scan has found. */
    outdated: readonly string[];
    /** Devices that refused all reads. A refusal here and there is how an old device is found out. */
    refusing: readonly string[];
    /** Where its Who-Is went out. */
    askedOn: readonly NetworkTypeName[];
    /** It asked for the instance of our own device alone. */
    asksForUs: boolean;
    /** It asked one address alone. */
    asksOneAddress?: boolean;
    /** How many devices were heard, and how many of our virtual ones; our own device isn't counted. */
    found: number;
    foundVirtual: number;
    /** How many gave only short answers: the long ones got lost. */
    clipped: number;
    /** How many have said who they are when asked by their address, and sent no I-Am that got here. */
    unheard: number;
}

/** An empty hub has a hint of its own. */
const NOBODY_ADVICE: Partial<Record<NetworkTypeName, string>> = {
    IP: "Check the adapter and the UDP port on the Connect page, the scan's address and instance range, and this computer's firewall. Devices on another subnet are reached through a BBMD.",
    MSTP: "Check the baud rate on the Connect page, the wiring, and the scan's network and instance range. Settings, MS/TP diagnostics shows which MAC addresses are heard.",
};

/** Where one address is asked, the others may well answer. */
const NOBODY_THERE_ADVICE =
    "Check the scan's address, network and instance range first: with a device selected, it asks for that device's number alone. The device may also be switched off, use another UDP port, or be silenced by Device Communication Control. If no other device answers either, check the adapter and the UDP port on the Connect page.";

/** Else such a device would be missing in the next scan, and nobody would know why. */
const UNHEARD_ADVICE =
    "A scan of the whole network misses it if its broadcasts don't get here. First check this computer's firewall, and that both use the same UDP port. Then, if it is in this computer's subnet, compare the subnet masks of the two. In another subnet, register with a BBMD, or check that the BBMDs list each other.";

const CLIPPED_ADVICE =
    'Short answers arrive and long ones get lost. On an IP network look for a VPN, a tunnel or a firewall on the way that drops long packets (MTU) or fragments; on an MS/TP trunk for noise: wiring, termination, bias.';

const TOO_LONG_ADVICE = `Of an Object_List that doesn't come whole, the first ${MAX_OBJECT_LIST_PLACES} entries are read; another scan reads no further.`;

const notification = (type: string, heading: string, message = heading): NotificationRecord => ({
    type,
    heading,
    message,
    fullDescription: message,
    isDismissable: true,
});

const failure = (heading: string, message: string): NotificationRecord => ({
    ...notification('warning', heading, message),
    advice: message,
});

const instanceOf = (deviceKey: string) => Number(NetworkKeyDecoder.GetDeviceInstance(deviceKey));
const inOrder = (keys: readonly string[]) => keys.toSorted((a, b) => instanceOf(a) - instanceOf(b));
const instancesOf = (keys: readonly string[]) => Preview(keys.map(key => String(instanceOf(key))));

function BuildUnansweredNotification(
    {
        silent,
        mute = [],
        mayBeElsewhere,
        incomplete,
        outdated,
        cutShort,
        tooLong,
        refusing,
        clipped,
        found,
        foundVirtual,
    }: ScanOutcome,
    finished: string,
): NotificationRecord {
    const groups = [
        { words: "didn't answer", keys: silent },
        { words: "didn't answer every read", keys: incomplete },
        { words: 'without an object that the tree still shows', keys: outdated },
        { words: 'refused every read', keys: refusing },
        { words: 'with an Object_List that was read in part', keys: cutShort },
        { words: `with more than the ${MAX_OBJECT_LIST_PLACES} objects that are read`, keys: tooLong },
    ]
        .filter(({ keys }) => keys.length > 0)
        .map(({ words, keys }) => ({
            title: `${Plural(keys.length, 'device')} ${words}`,
            keys: inOrder(keys),
        }));
    const patience =
        silent.length + incomplete.length > 0
            ? ' For devices that answer late, set a longer APDU Timeout first (Settings, General).'
            : '';
    const isWorthAnother = [silent, incomplete, outdated, cutShort, refusing].some(({ length }) => length > 0);
    const advice = [
        mayBeElsewhere && IN_ANOTHER_BUILDING,
        mute.length > 0 && `Switched on when an I-Am arrived: ${instancesOf(inOrder(mute))}. ${LOST_ON_THE_WAY}`,
        clipped > 0 && CLIPPED_ADVICE,
        isWorthAnother &&
            `What they hold may be missing or old. Look their requests up in the Activity Log, then ${outdated.length > 0 ? 'choose Clear Network Tree and ' : ''}scan again.${patience}`,
        tooLong.length > 0 && TOO_LONG_ADVICE,
    ];
    const item = (key: string) => `<li>${EscapeHtml(FormatNetworkKeyDisplay(key))}</li>`;
    return {
        ...notification(
            'warning',
            `${finished}: ${groups.map(({ title }) => title).join(', ')}`,
            groups.map(({ title, keys }) => `${title}: ${instancesOf(keys)}.`).join(' '),
        ),
        advice: advice.filter(Boolean).join(' '),
        htmlDescription: true,
        fullDescription: `<p>${Plural(found + foundVirtual, 'device')} found.</p>${groups.map(({ title, keys }) => `<p>${title}:</p><ul>${keys.map(item).join('')}</ul>`).join('')}`,
    };
}

/** A success only when every Who-Is went out, somebody answered and every read was answered. */
export function BuildDiscoveryFinishedNotification(outcome: ScanOutcome): NotificationRecord {
    const { error, sendFailures, silent, incomplete, outdated, cutShort, tooLong, refusing } = outcome;
    if (error) return failure('Scan stopped before its end', `${error} Devices, objects or values may be missing.`);
    if (sendFailures.length > 0) {
        const heading = GetLocalization('discover.Messages.Notifications.SendFailed');
        const parts = sendFailures.map(
            ({ network, reason }) => `${TransportLabel(network)}: ${reason || 'the stack refused the request.'}`,
        );
        const advice = 'Nothing was asked, so devices may be missing. See the Activity Log.';
        return failure(heading, `${heading} on ${parts.join('; ')} ${advice}`);
    }
    const finished = GetLocalization('discover.Messages.Notifications.Completed');
    if ([silent, incomplete, outdated, cutShort, tooLong, refusing].some(({ length }) => length > 0))
        return BuildUnansweredNotification(outcome, finished);
    const { found, foundVirtual, unheard, clipped } = outcome;
    if (clipped > 0) return failure(`${finished}: long answers of ${Plural(clipped, 'device')} get lost`, CLIPPED_ADVICE);
    if (unheard > 0)
        return { ...failure(`${finished}: 1 device answered, but its I-Am didn't arrive`, UNHEARD_ADVICE), type: 'info' };
    if (found > 0) return notification('success', `${finished}: ${Plural(found + foundVirtual, 'device')} answered`);
    if (outcome.asksForUs && foundVirtual === 0)
        return {
            ...notification('info', `${finished}: it asked for this Brindor alone`),
            advice: 'To find other devices, scan with all instances.',
        };
    const advice = outcome.asksOneAddress
        ? NOBODY_THERE_ADVICE
        : outcome.askedOn.map(network => NOBODY_ADVICE[network]).find(Boolean);
    if (!advice) return notification('success', finished);
    return foundVirtual > 0
        ? { ...notification('info', `${finished}: only virtual devices answered`), advice: `Were others to answer? ${advice}` }
        : failure(`${finished}: no device answered`, advice);
}

export const BuildHubConnectedNotification = (): NotificationRecord =>
    notification('info', 'Connected to the BACnet/SC hub', `Connected to the hub. ${BACNET_SC_EMPTY_HUB_HINT}`);

export const BuildEmptyHubNotification = (): NotificationRecord =>
    notification('info', 'No other device on the hub', `Scan found no other device on the hub. ${BACNET_SC_EMPTY_HUB_HINT}`);

export function ShouldShowEmptyHubHint(
    activeTransport: string | null,
    networkKeys: Iterable<string>,
    ownInstances: readonly number[],
): boolean {
    if (activeTransport !== 'BACnetSC') return false;
    return ![...networkKeys].some(key => {
        const instance = key.startsWith('/SC/') && NetworkKeyDecoder.GetDeviceInstance(key);
        return instance !== false && !ownInstances.includes(instance);
    });
}
