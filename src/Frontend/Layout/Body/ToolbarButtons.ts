/*
 * Builds the toolbar as plain data: groups of buttons, each with a label, an icon and what a press
 * opens. Most presses go to the pages controller that the caller passes in, the others to the
 * report callback or the monitor list store. The alarm count is read during the call, so a new
 * count shows only once the caller builds the buttons again.
 */
import { Activity, BellRing, Cable, FileText, ListChecks, Network, Settings, SquareTerminal, ZoomIn } from '@lucide/vue';
import type { Component } from 'vue';
import { GetLocalization } from '../../lang/Localization';
import { CountAwaitingAcknowledgement } from '../../stores/EventNotificationLog';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import type { Pages, ToolbarPage } from '../Controller/usePages';

export interface ToolbarButton {
    label: string;
    icon: Component;
    /** Makes it a toggle: lit while that page is open, and a press then closes it. */
    page?: ToolbarPage;
    /**
     * Only opens. Closing a lit toggle is left to whoever shows the button, as nothing here looks
     * at which page is open.
     */
    open: () => void;
    tip?: string;
    /** Shown in red while above 0. */
    count?: number;
}

/** The toolbar's buttons in their groups. */
export function ToolbarButtons(pages: Pages, GenerateReport: () => void): ToolbarButton[][] {
    // The dialog's name and the page that lights the button are separate: BACnetCommandCatalog
    // opens what is known as commands.
    const dialog = (name: string, button: Omit<ToolbarButton, 'open'>) => ({
        ...button,
        open: () => pages.HandleDialogEvent(name),
    });
    // Badge and tip come from this one number, so they can't disagree: at 3 the tip says that 3
    // await acknowledgement, at 0 it describes the page.
    const count = CountAwaitingAcknowledgement();
    const alarms =
        count > 0 ? `${count} alarm or event transition(s) awaiting acknowledgement` : 'Event and alarm notifications received';

    return [
        [
            {
                label: GetLocalization('Frontend.Components.ActionBanner.Discover'),
                icon: ZoomIn,
                page: 'scan',
                open: pages.OpenDiscover,
            },
            { label: 'Connect', icon: Cable, page: 'connect', open: pages.OpenConnect },
            dialog('BACnetCommandCatalog', { label: 'Commands', icon: SquareTerminal, page: 'commands' }),
            {
                label: 'Settings',
                icon: Settings,
                page: 'settings',
                open: () => pages.HandleDialogEvent('#settings'),
            },
        ],
        [
            { label: 'Report', icon: FileText, open: GenerateReport },
            { label: 'Monitor List', icon: ListChecks, open: () => useMonitorListWatchersStore().OpenMonitorList() },
        ],
        [
            dialog('ActivityLog', { label: 'Activity Log', icon: Activity, page: 'activityLog' }),
            dialog('EventNotifications', { label: 'Alarms', icon: BellRing, page: 'alarms', count, tip: alarms }),
            dialog('NetworkMap', {
                label: 'Networks',
                icon: Network,
                page: 'networks',
                tip: 'Networks: the routers on this network and the BACnet networks they reach',
            }),
        ],
    ];
}
