import { Activity, BellRing, Cable, FileText, ListChecks, Network, Settings, SquareTerminal, ZoomIn } from '@lucide/vue';
import type { Component } from 'vue';
import { GetLocalization } from '../../lang/Localization';
import { DIALOG_REGISTRY } from '../../stores/DialogRegistry';
import type { Pages, ToolbarPage } from '../Controller/usePages';
import type { Services } from '../Services';

export interface ToolbarButton {
    label: string;
    icon: Component;
    /** Makes it a toggle: lit while that page is open, and a press then closes it. */
    page?: ToolbarPage;
    open: () => void;
    tip?: string;
    /** Shown in red while above 0. */
    count?: number;
}

/** The toolbar's buttons in their groups, without those whose page or service the program lacks. */
export function ToolbarButtons(pages: Pages, services: Services, GenerateReport: () => void): ToolbarButton[][] {
    const { generalDialog, reports, monitorList, eventNotifications } = services;
    const dialog = (name: string, button: Omit<ToolbarButton, 'open'>) =>
        DIALOG_REGISTRY.has(name) && { ...button, open: () => pages.HandleDialogEvent(name) };
    const count = eventNotifications?.CountAwaitingAcknowledgement() ?? 0;
    const alarms =
        count > 0 ? `${count} alarm or event transition(s) awaiting acknowledgement` : 'Event and alarm notifications received';

    const groups: (ToolbarButton | false | undefined)[][] = [
        [
            {
                label: GetLocalization('Frontend.Components.ActionBanner.Discover'),
                icon: ZoomIn,
                page: 'scan',
                open: pages.OpenDiscover,
            },
            { label: 'Connect', icon: Cable, page: 'connect', open: pages.OpenConnect },
            dialog('BACnetCommandCatalog', { label: 'Commands', icon: SquareTerminal, page: 'commands' }),
            generalDialog && {
                label: 'Settings',
                icon: Settings,
                page: 'settings',
                open: () => pages.HandleDialogEvent('#settings'),
            },
        ],
        [
            reports && { label: 'Report', icon: FileText, open: GenerateReport },
            monitorList && { label: 'Monitor List', icon: ListChecks, open: () => monitorList.OpenMonitorList() },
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
    return groups.map(group => group.filter(button => !!button)).filter(group => group.length > 0);
}
