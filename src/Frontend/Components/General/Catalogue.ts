/*
 * Lists the pages of the General dialog in their groups and decides which one a request to open it
 * leads to. GetInitialPageKey turns the context of the request into a key, and PageOf turns that
 * key into a page. The first may return a key that belongs to no page, so its result should go
 * through PageOf, which always finds one. PageDisabledReason is a separate question, asked with
 * the active transport; neither lookup takes it into account.
 */
import { CLOUD_SITE_BASE_URL } from '../../../Common/BuildSettings';
import type { FrameContent } from '../Dialogs/FrameContent';

export interface GeneralPage {
    /**
     * Must be unique across all groups, since lookups take the first match, and is compared with
     * its case: "Settings" does not find "settings".
     */
    key: string;
    title: string;
    description: string;
    /** The network that must be connected for the page to be available, and what the user reads while it isn't. */
    requiresTransport?: string;
    /**
     * Needed wherever requiresTransport is set: without it the reason is empty, which reads as
     * available.
     */
    disabledReason?: string;
}

/**
 * The order matters: the first page of the first group is what PageOf falls back to. The cloud
 * address is parsed while this module loads, so a value that is not an absolute URL would throw on
 * import.
 */
export const PAGE_GROUPS: readonly { title: string; pages: readonly GeneralPage[] }[] = [
    {
        title: 'General',
        pages: [
            { key: 'about', title: 'About', description: 'Review application version, update status, and runtime details.' },
            { key: 'contact-us', title: 'Contact us', description: 'Contact Quorvane support or send product feedback.' },
            { key: 'changelog', title: 'Changelog', description: 'Review recent changes, fixes, and upcoming updates.' },
            { key: 'eula', title: 'EULA', description: 'Read the end user license agreement included with the application.' },
        ],
    },
    {
        title: 'Settings',
        pages: [
            {
                key: 'settings',
                title: 'General',
                description: 'Configure discovery timing, APDU timeout, polling, and startup discovery behavior.',
            },
            {
                key: 'virtual-devices',
                title: 'Virtual devices',
                description:
                    'Simulated BACnet devices the Brindor runs on its own virtual network. Other devices, and the Brindor itself, find them with a Scan. Changes apply and are saved at once.',
            },
            {
                key: 'push-to-cloud',
                title: 'Push to Cloud',
                description: `Push monitored BACnet values to ${new URL(CLOUD_SITE_BASE_URL).hostname} for remote viewing and history.`,
            },
        ],
    },
    {
        title: 'Network',
        pages: [
            {
                key: 'stats',
                title: 'Stats',
                description:
                    'Inspect current network-layer counters, per-device traffic, and raw statistics. To change the network, use Connect in the toolbar.',
            },
            {
                key: 'mstp-diagnostics',
                title: 'MS/TP diagnostics',
                description:
                    'Live health of the MS/TP connection: advisories, source MAC addresses seen on the bus, and runtime status.',
                requiresTransport: 'BACnetMSTP',
                disabledReason: 'Connect through MS/TP to see its diagnostics',
            },
        ],
    },
];

/**
 * One flat list for the lookups. Each page is copied and gets its group's title as category,
 * because titles alone are ambiguous: "General" is both a group and a page.
 */
const PAGES = PAGE_GROUPS.flatMap(group => group.pages.map(page => ({ ...page, category: group.title })));

/** About, for a key that is none. */
export const PageOf = (key: string) => PAGES.find(page => page.key === key) ?? PAGES[0]!;

/** Empty while the page is available. */
export const PageDisabledReason = ({ requiresTransport, disabledReason = '' }: GeneralPage, activeTransport: unknown): string =>
    requiresTransport && requiresTransport !== activeTransport ? disabledReason : '';

/**
 * Accepts a key with or without a leading "#" and a trailing "-tab": "#about-tab" loses its "#"
 * and equals "about" plus "-tab". A missing or unknown selector gives undefined, not an empty
 * string, so that the ?? chain below moves on.
 */
function GetPageKeyFromSelector(selector = ''): string | undefined {
    const name = selector.replace(/^#/, '');
    return PAGES.find(({ key }) => name === key || name === `${key}-tab`)?.key;
}

/**
 * The most specific wins: subtab "stats" beats tab "#about-tab". "#network-tab" matches no page
 * key and is mapped to "stats" by hand. Otherwise dialogName is returned unchecked, possibly
 * empty.
 */
export const GetInitialPageKey = ({ subtab, tab, dialogName = '' }: FrameContent['context'] = {}): string =>
    GetPageKeyFromSelector(subtab) ??
    GetPageKeyFromSelector(tab) ??
    (tab === '#network-tab' || dialogName === 'network' ? 'stats' : dialogName);
