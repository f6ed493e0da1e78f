/*
 * Holds the rows that a page has gathered and sends its tasks. Append stamps each row with an id
 * and the destination of that moment; `warning` later compares those stamps with the current
 * destination. Send adds the APDU settings of the form to each task and hands them on under the
 * send lock. The flag isUnsent links the two: Append sets it, an accepted send clears it, and the
 * warning of loss reads it.
 */
import { computed, ref, shallowRef, type Ref } from 'vue';
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { DescribeBroadcastDestination, GetConfirmedApduMeta } from '../../../../Common/RequestEnvelope';
import type { Task, ServiceMode } from '../../../../Common/Tasks';
import { IsSameStation } from '../../../Common/Values/Elements';
import { Plural, Preview } from '../../../Common/Wording/Words';
import { useWarningOfLoss } from '../../../stores/DialogState';
import { TellWhileInUse, type CommandPageProps } from '../PageContract';
import { SEND_LOCK_MS, useSendLock } from '../Sending/useSendLock';
import { BuildNetworkKey, DestinationKeyOf } from './PageDestination';
import { DeviceText, type Listed, type PropertyTarget } from './PropertyTarget';

const NO_ADDRESS =
    "Couldn't build the device's address. Enter the Connection string (and the Destination address for a remote network), or pick a device.";

/** An address may be known without its device. */
function isSameDevice(one: string, other: string): boolean {
    // A key without a device instance doesn't contradict one that has it: instance 5 and none
    // leave one entry in the set and count as the same device, 5 and 6 leave two and don't. The
    // comparison with false keeps instance 0.
    const instances = [one, other].map(networkKeyDecoder.GetDeviceInstance).filter(instance => instance !== false);
    return IsSameStation(one, other) && new Set(instances).size < 2;
}

/** The list of a page that reads or writes properties, and the way its tasks go out. `entry`: the fields that the next row is typed into. */
export function usePropertyList<Row extends PropertyTarget>(props: CommandPageProps, entry: Ref<PropertyTarget>) {
    const rows = shallowRef<Listed<Row>[]>([]);
    const serviceMode = ref<ServiceMode>('auto');
    // With rows in the list, the fields for the next row are left out, so typing there doesn't
    // change what the lock is given.
    const { locked, Run, Release } = useSendLock(SEND_LOCK_MS, () => [
        props.parameterState,
        serviceMode.value,
        rows.value.length > 0 ? rows.value : entry.value,
    ]);
    // For 'auto' the object is empty, so spreading it adds no serviceMode at all.
    const chosenMode = computed(() => (serviceMode.value === 'auto' ? {} : { serviceMode: serviceMode.value }));
    // Counts up and is not derived from the length of the list, so an id isn't given twice even if
    // rows are taken out.
    let lastId = 0;
    let isUnsent = false;

    useWarningOfLoss(() => {
        const { length } = rows.value;
        if (!isUnsent || length === 0) return '';
        return `The list to send holds ${Plural(length, 'row')} that ${length === 1 ? 'was' : 'were'} never sent.`;
    });

    TellWhileInUse(props, () => [entry.value, serviceMode.value, rows.value.length]);

    function Append(row: Row): void {
        isUnsent = true;
        // Assigns a new array because the ref is shallow. addedFor stays undefined when the form
        // names no address.
        rows.value = [...rows.value, { ...row, id: ++lastId, addedFor: destination.value }];
    }

    /** Empty when the form names no address. */
    const keyOf = (row: PropertyTarget) => BuildNetworkKey(props.parameterState, row.objectType, row.objectInstance) ?? '';

    // Builds new objects, so the caller's tasks stay unchanged. Other fields of `_meta` are kept,
    // but the form's APDU settings win over fields of the same name.
    const withApduMeta = ({ action, parameters }: Task): Task => ({
        action,
        parameters: { ...parameters, _meta: { ...parameters._meta, ...GetConfirmedApduMeta(props.parameterState) } },
    });

    const destination = computed(() => DestinationKeyOf(props.parameterState));
    /** Why the sections above name no single device. */
    const destinationProblem = computed(
        () => props.envelopeProblem || (destination.value ? DescribeBroadcastDestination(destination.value) : NO_ADDRESS),
    );

    /** One list may be meant for further devices, and is copied to them without a word. Rows that were added for several are not. */
    const warning = computed(() => {
        // Rows without a known device are left out of the comparison. With target B, two rows
        // added for A give no warning, as the whole list was meant for one device; one row for A
        // and one for B do, and the text names A.
        const target = destination.value;
        if (!target || destinationProblem.value) return '';
        const devices = rows.value.flatMap(({ addedFor }) => addedFor ?? []);
        const others = devices.filter(device => !isSameDevice(device, target));
        if (others.length === 0 || devices.every(device => isSameDevice(device, devices[0]!))) return '';
        const names = new Set(others.map(DeviceText));
        return `All rows go to ${DeviceText(target)}, also those that were added for ${Preview([...names])}.`;
    });

    // If the tasks aren't taken, the lock is released at once for another try, and the rows still
    // count as unsent.
    function Send(tasks: readonly Task[]): void {
        Run(() => {
            if (props.sendTasks(tasks.map(withApduMeta))) isUnsent = false;
            else Release();
        });
    }

    return { rows, serviceMode, chosenMode, destinationProblem, warning, locked, Append, keyOf, Send };
}
