export type NotificationType = 'success' | 'info' | 'warning' | 'danger' | 'error';

/** What a notification's button does or, without a label, its whole row. */
export type NotificationAction = { label?: string; dismissOnAction?: boolean } & (
    | { type: 'event'; event: string; data?: unknown }
    | { type: 'url'; href: string }
    | { type: 'dialog'; href: string }
    | { type: 'window'; window: string }
    | { type: 'shell'; window: string; folder?: string }
    | { type: 'activityLog'; filter: string }
);

/** A message that stays until the user or the program removes it, as it is pushed. */
export interface NotificationRecord {
    heading?: string;
    /** May hold HTML tags, which are stripped wherever a plain title is needed. */
    message?: string;
    /** Plain words beneath the heading, for one that doesn't say what it means or what to do. */
    advice?: string;
    /** Markdown, or HTML of our own making with `htmlDescription`. */
    fullDescription?: string;
    htmlDescription?: boolean;
    /** The details as the user copies them. */
    fullDescriptionMarkdown?: string;
    /** "error" and "danger" both count as errors. */
    type?: NotificationType | (string & {});
    /** A kind of BACnet failure, "networkError" or "pinned". */
    subType?: string;
    /** Stands in the badge in place of that kind. */
    badge?: string;
    timestamp?: string;
    timeStamp?: string;
    isDismissable?: boolean;
    /** Indented JSON of the failure, added to the copied details. */
    rawJson?: string;
    /** These two ask for the `subType` of their name. */
    bacnetError?: boolean;
    pinned?: boolean;
    action?: NotificationAction;
    /** How many failures it stands for. */
    count?: number;
    /** It tells of what the network tree holds, and goes when that is cleared. */
    isOfTree?: boolean;
}

/** As the list holds it. */
export interface StoredNotification extends NotificationRecord {
    heading: string;
    type: string;
    timestamp: string;
}

/** The name of the entry for connection failures. */
export const NETWORK_CONNECTION_NOTIFICATION = 'network';
/** The name of the entry that says that the packet capture has ended by itself. */
export const CAPTURE_STOPPED_NOTIFICATION = 'packet-capture';
