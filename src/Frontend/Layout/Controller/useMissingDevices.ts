/*
 * Watches the tree's set of missing devices and keeps a single notification in step with it.
 * Changes are gathered for a second before `tell` compares the set with the devices already named
 * and pushes, renews or removes the notice.
 */
import { onScopeDispose, watch } from 'vue';
import { EscapeHtml } from '../../../Common/EscapeHtml';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import { FormatNetworkKeyDisplay } from '../../Common/Wording/BACnetFailureHeading';
import { IN_ANOTHER_BUILDING, MissingHeading } from '../../Common/Wording/BackgroundTimeouts';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { IsFromBefore } from '../../stores/FromBefore';
import { NotificationsInstance } from '../../stores/Notifications';

const NOTIFICATION = 'missing-devices';
/** A building's devices are missed one by one. */
const GATHER_MS = 1000;

/**
 * The description is shown as HTML, so each device's text is escaped before it goes into the list.
 */
function BuildMissingNotification(keys: readonly string[]): NotificationRecord {
    const heading = MissingHeading(keys.length);
    return {
        type: 'warning',
        heading,
        message: `${heading}. ${IN_ANOTHER_BUILDING}`,
        advice: IN_ANOTHER_BUILDING,
        htmlDescription: true,
        fullDescription: `<ul>${keys.map(key => `<li>${EscapeHtml(FormatNetworkKeyDisplay(key))}</li>`).join('')}</ul>`,
        isDismissable: true,
    };
}

const isFromBefore = (key: string) => IsFromBefore(deviceTree.GetDevice(key));

/** One notice tells of all devices from before that are missing. Dismissed, it returns when there is a further one. */
export function useMissingDevices(): void {
    /** Those that it has named, until they are heard again. */
    let told: ReadonlySet<string> = new Set();
    let timer: ReturnType<typeof setTimeout> | undefined;

    function tell(): void {
        clearTimeout(timer);
        timer = undefined;
        const keys = [...deviceTree.missing];
        const isShown = NotificationsInstance.list.has(NOTIFICATION);
        // With A already told and the notice dismissed, a set of A alone stays quiet, but A and B
        // bring it back, naming both.
        const isWanted = isShown || keys.some(key => !told.has(key));
        // A shown notice is rewritten, so only its present keys count as told. A dismissed one
        // adds to the earlier keys, or those would raise it again.
        told = new Set([...(isShown ? [] : told), ...keys].filter(isFromBefore));
        if (keys.length > 0 && isWanted) NotificationsInstance.push(NOTIFICATION, BuildMissingNotification(keys));
        else if (isShown) NotificationsInstance.remove(NOTIFICATION);
    }

    watch(deviceTree.missing, ({ size }) => {
        // An emptied set is dealt with at once, and `tell` cancels a waiting timer. Otherwise a
        // running timer is kept, so a steady stream of changes can't put the notice off.
        if (size === 0) tell();
        else timer ??= setTimeout(tell, GATHER_MS);
    });
    onScopeDispose(() => clearTimeout(timer));
}
