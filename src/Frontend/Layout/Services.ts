import type { Component } from 'vue';
import type { MonitorList } from '../Components/Tree/TreeMenus';

/**
 * What other areas give the main window. A button or menu entry shows only while its service is here or its dialog is in the
 * registry.
 */
export interface Services {
    /** Settings, About and the other general pages. It gets the `content` of its frame and emits `close`. */
    generalDialog?: Component;
    monitorList?: MonitorList & {
        OpenMonitorList(): void;
        /** Answers how many watched objects lay under those devices. */
        removeDevicePaths(deviceKeys: string[]): number;
    };
    eventNotifications?: {
        /** Views follow it. */
        CountAwaitingAcknowledgement(): number;
        /** Answers how many there were. */
        RemoveEventNotificationsForDevice(instance: number): number;
    };
    /** The General dialog has its page of virtual devices. */
    hostsVirtualDevices?: boolean;
    /** The main process writes reports. */
    reports?: boolean;
}
