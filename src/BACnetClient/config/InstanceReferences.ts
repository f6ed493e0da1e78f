/** Who names a device by its instance has to follow when it is renumbered. */
import type { NotificationClassStructure, Recipient } from '../../Common/Records/ObjectStructures';
import { isRecord } from '../../Common/Unknown';
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';
import { FindDeviceTemplate } from '../hosted/objects/DeviceTemplates';
import type { ObjectDatabase, ObjectEntry } from '../hosted/objects/ObjectDatabase';
import type { VirtualDeviceConfiguration } from './ConfigurationFile';

/** The references of a device's objects to itself. Answers how to take it back: some may have named the new instance before. */
export function RenumberReferences(objects: ObjectDatabase, from: number, to: number): () => void {
    const changed: [record: Record<string, unknown>, field: string][] = [];
    const redirect = (record: Record<string, unknown>, field: string) => {
        record[field] = to;
        changed.push([record, field]);
    };
    const follow = (value: unknown): void => {
        if (Array.isArray(value)) return value.forEach(follow);
        if (!isRecord(value)) return;
        const isOwn = value.deviceInstance === undefined || value.deviceInstance === from;
        if (value.deviceInstance === from) redirect(value, 'deviceInstance');
        if (isOwn && value.objectType === OBJECT_TYPE.DEVICE && value.objectInstance === from) redirect(value, 'objectInstance');
        Object.values(value).forEach(follow);
    };
    follow(objects);
    return () => {
        for (const [record, field] of changed) record[field] = from;
    };
}

function recipientsOf(entry: ObjectEntry | undefined): Recipient[] {
    const { recipients } = (entry?.BrindorOptions?.Structure ?? {}) as Partial<NotificationClassStructure>;
    return Array.isArray(recipients) ? recipients : [];
}

const notificationClasses = (objects: ObjectDatabase) => Object.entries(objects['notification-class'] ?? {});

/** Whether any recipient was the renumbered device. */
export function RedirectAlarms(objects: ObjectDatabase, from: number, to: number): boolean {
    const recipients = notificationClasses(objects)
        .flatMap(([, entry]) => recipientsOf(entry))
        .filter(recipient => recipient?.deviceInstance === from);
    for (const recipient of recipients) recipient.deviceInstance = to;
    return recipients.length > 0;
}

/** A device that was made before there was anybody to notify gets the recipients that its template would have given it. */
export function AddressTemplateAlarms({ objects, template }: VirtualDeviceConfiguration, brindorInstance: number): boolean {
    const fresh = FindDeviceTemplate(template)?.objects({ brindorInstance })['notification-class'] ?? {};
    let isChanged = false;
    for (const [instance, entry] of notificationClasses(objects)) {
        const missing = recipientsOf(fresh[instance]);
        const structure = entry.BrindorOptions?.Structure as NotificationClassStructure | undefined;
        if (missing.length === 0 || structure?.recipients?.length !== 0) continue;
        structure.recipients = missing;
        isChanged = true;
    }
    return isChanged;
}
