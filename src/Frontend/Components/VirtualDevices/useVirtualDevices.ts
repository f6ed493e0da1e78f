import { computed, reactive, ref, shallowReactive, shallowRef } from 'vue';
import type {
    BrindorRequestResult,
    ObjectTypeDescriptions,
    VirtualDeviceRequest,
    VirtualDeviceSummary,
    VirtualObjectSummary,
} from '../../../Common/Records/BrindorState';
import { StartCase } from '../../../Common/TextTransforms';
import { EventNames, logger } from '../../bridge';
import { SuggestDeviceInstance } from '../../Common/NetworkSelection';
import { Plural, Preview } from '../../Common/Wording/Words';
import { LocalDeviceInstances, useBrindorStore } from '../../stores/Brindor';
import { GetDiscoveredDevices } from '../../stores/Discovered';
import { DescribeAnswer, TypeLabel } from './DeviceTexts';
import { FollowersOf } from './SimulationSources';

export type HostedObject = VirtualObjectSummary;
export type HostedDevice = VirtualDeviceSummary & Required<Pick<VirtualDeviceSummary, 'objects' | 'serviceEvents'>>;

export interface DeviceForm {
    template: string;
    instance: string;
    name: string;
    password: string;
    removePassword: boolean;
}

interface DeviceForms {
    form: DeviceForm;
    /** As it was opened. */
    before: DeviceForm;
}

const Unchanged = (before: DeviceForm): DeviceForms => ({ before, form: reactive({ ...before }) });

export interface Confirmation {
    name: 'confirm';
    title: string;
    body: string;
    button: string;
    destructive?: boolean;
    request: VirtualDeviceRequest;
    /** Where Cancel leads. */
    returnTo?: Modal;
}

/** What is open above the list. Each opening is a record of its own, by which a late answer knows whether it still counts. */
export type Modal =
    | ({ name: 'addDevice' } & DeviceForms)
    | ({ name: 'editDevice'; device: HostedDevice } & DeviceForms)
    | { name: 'object'; device: HostedDevice; object?: HostedObject }
    | Confirmation;

interface Asked {
    /** The form that it was asked from; none for the page itself. Once that is closed, the page tells what became of it. */
    from?: Modal;
}

interface Message extends Asked {
    ok: boolean;
    text: string;
}

const MAX_PASSWORD = 20;
const FOLLOWERS_NAMED = 3;

/** The state of the page and every change that it asks of the client. */
export function useVirtualDevices() {
    const brindor = useBrindorStore();
    /** What waits for its answer, with the form that it was asked from. */
    const waiting = shallowReactive(new Set<Asked>());
    const checkingInstance = ref<string | null>(null);
    const message = shallowRef<Message>({ ok: true, text: '' });
    const modal = shallowRef<Modal>();
    const expanded = reactive(new Set<string>());
    const objectTypes = shallowRef<ObjectTypeDescriptions>();
    const objectTypesError = ref('');

    const Ask = (request: VirtualDeviceRequest) =>
        brindor.request(EventNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, request, 'virtual-device');

    async function askAndWait(request: VirtualDeviceRequest, asked: Asked): Promise<BrindorRequestResult> {
        waiting.add(asked);
        message.value = { ok: true, text: '' };
        return Ask(request).finally(() => waiting.delete(asked));
    }

    async function Send(request: VirtualDeviceRequest, asked: Asked = { from: modal.value }): Promise<BrindorRequestResult> {
        const answer = await askAndWait(request, asked);
        if (!answer.ok) message.value = { ok: false, text: answer.error || 'The request failed.', ...asked };
        else if (answer.warning) message.value = { ok: true, text: answer.warning, ...asked };
        if (answer.deviceId) expanded.add(answer.deviceId);
        return answer;
    }

    /** Once is enough; after a failure the next opening of an editor asks again. */
    async function LoadObjectTypes(): Promise<void> {
        if (objectTypes.value) return;
        objectTypesError.value = '';
        const answer = await Ask({ action: 'describeObjectTypes' });
        if (answer.ok && answer.objectTypes) objectTypes.value = answer.objectTypes;
        else objectTypesError.value = answer.error || "The object's properties couldn't be loaded.";
    }

    function Open(next: Modal | undefined): void {
        modal.value = next;
        message.value = { ok: true, text: '' };
    }

    function CloseModal(): void {
        Open(modal.value?.name === 'confirm' ? modal.value.returnTo : undefined);
    }

    /** Sends what an open form asks for, and closes that form alone. */
    async function SendAndClose(request: VirtualDeviceRequest): Promise<void> {
        const opened = modal.value;
        const { ok } = await Send(request);
        if (ok && modal.value === opened) modal.value = undefined;
    }

    /** The network keys of the other devices that answer to an instance. A check that can't run finds none: it only warns. */
    async function InstanceAnsweredBy(instance: string): Promise<string[]> {
        checkingInstance.value = instance;
        try {
            const { instanceCheck, error } = await askAndWait({ action: 'checkInstance', instance }, { from: modal.value });
            if (!instanceCheck)
                logger.warn(`Virtual devices: the instance check for ${instance} didn't run: ${error || 'no answer'}`);
            else if (!instanceCheck.sent)
                logger.info(`Virtual devices: instance ${instance} not checked: ${instanceCheck.problem}`);
            return instanceCheck?.answeredBy ?? [];
        } finally {
            checkingInstance.value = null;
        }
    }

    /** Whether the request must not go out now: the user is asked first, or has closed the form meanwhile. */
    async function AskIfInstanceInUse(typed: string | number, request: VirtualDeviceRequest, button: string): Promise<boolean> {
        const instance = String(typed).trim();
        // One that a device of our own has is refused in any case.
        if (LocalDeviceInstances.value.includes(Number(instance))) return false;
        const returnTo = modal.value;
        const answeredBy = await InstanceAnsweredBy(instance);
        const isElsewhere = modal.value !== returnTo;
        if (answeredBy.length === 0) return isElsewhere && returnTo !== undefined;
        const problem = `A device at ${answeredBy.map(DescribeAnswer).join('; ')} answered a Who-Is for instance ${instance}.`;
        // A form that was opened meanwhile keeps its place. A start is only put off, and says so.
        if (isElsewhere && !returnTo) message.value = { ok: false, text: `Device ${instance} was not started. ${problem}` };
        if (isElsewhere) return true;
        Open({
            name: 'confirm',
            title: `Device ${instance} is already on the network`,
            body: `${problem} Two devices with the same instance confuse every BACnet client on the site. Choose another instance, or go on anyway: the virtual device then stays silent here.`,
            button,
            request,
            returnTo,
        });
        return true;
    }

    function OpenAddDevice(): void {
        const taken = [...GetDiscoveredDevices(), ...brindor.hostedDevices, ...brindor.virtualDevices];
        const instance = String(SuggestDeviceInstance(taken.map(device => device.instance)));
        Open({
            name: 'addDevice',
            ...Unchanged({ template: 'empty', instance, name: '', password: '', removePassword: false }),
        });
    }

    function OpenEditDevice(device: HostedDevice): void {
        const form = { template: device.template, instance: String(device.instance), name: device.name };
        Open({ name: 'editDevice', device, ...Unchanged({ ...form, password: '', removePassword: false }) });
    }

    async function AddDevice({ instance, name, template }: DeviceForm): Promise<void> {
        const request = { action: 'add', instance, name, template } as const;
        if (!(await AskIfInstanceInUse(instance, request, 'Add anyway'))) await SendAndClose(request);
    }

    const PasswordError = ({ password, removePassword }: DeviceForm) =>
        password.length > MAX_PASSWORD && !removePassword ? `The password can be at most ${MAX_PASSWORD} characters.` : '';

    async function SaveDevice(device: HostedDevice, form: DeviceForm): Promise<void> {
        if (PasswordError(form)) return;
        const { instance, name, password, removePassword } = form;
        const request: VirtualDeviceRequest = { action: 'update', id: device.id, name, instance };
        if (removePassword || password) request.password = removePassword ? '' : password;
        const willRun = brindor.virtualDevices.find(({ id }) => id === device.id)?.enabled;
        const isRenumbered = instance.trim() !== String(device.instance);
        if (willRun && isRenumbered && (await AskIfInstanceInUse(instance, request, 'Save anyway'))) return;
        await SendAndClose(request);
    }

    async function StartDevice({ id, instance }: HostedDevice): Promise<void> {
        const request = { action: 'start', id } as const;
        // Asked from the page: a form that was opened during the check is none of its business.
        if (!(await AskIfInstanceInUse(instance, request, 'Start anyway'))) await Send(request, {});
    }

    /** A sentence on those that a deletion brings to a standstill, or nothing. */
    function DescribeFollowers(id: string, deleted?: HostedObject): string {
        const names = FollowersOf(brindor.virtualDevices, id, deleted).map(
            ({ device, object: { objectType, objectInstance, name } }) =>
                `${ObjectTypeLabel(objectType)} ${objectInstance} (${name})${device.id === id ? '' : ` of ${device.name}`}`,
        );
        const verbs = names.length === 1 ? 'follows it and stands' : 'follow it and stand';
        return names.length > 0 ? ` ${Preview(names, FOLLOWERS_NAMED)} ${verbs} still from then on.` : '';
    }

    function ConfirmDeleteDevice({ id, name, instance, objects }: HostedDevice): void {
        Open({
            name: 'confirm',
            title: 'Delete virtual device?',
            body: `${name} (${instance}) and its ${Plural(objects.length, 'object')} will be removed from network ${brindor.virtualNetworkNumber}.${DescribeFollowers(id)} This can't be undone.`,
            button: 'Delete device',
            destructive: true,
            request: { action: 'remove', id },
        });
    }

    function ConfirmRemoveObject(device: HostedDevice, object: HostedObject): void {
        const { objectType, objectInstance, name } = object;
        const followers = DescribeFollowers(device.id, object);
        Open({
            name: 'confirm',
            title: 'Remove object?',
            body: `Remove ${ObjectTypeLabel(objectType)} ${objectInstance} (${name}) from ${device.name}?${followers} This can't be undone.`,
            button: 'Remove object',
            destructive: true,
            request: { action: 'removeObject', id: device.id, objectType, objectInstance },
        });
    }

    /** The table comes again with each state. As long as it is the same, an open editor isn't drawn anew. */
    const typeLabels = computed<ReadonlyMap<string, string>>(before => {
        const types = brindor.creatableObjectTypes;
        const isKnown = before?.size === types.length && types.every(({ objectType, label }) => before.get(objectType) === label);
        return isKnown ? before : new Map(types.map(({ objectType, label }) => [objectType, label]));
    });
    const ObjectTypeLabel = (objectType: string) => typeLabels.value.get(objectType) ?? TypeLabel(objectType);

    const SimulationLabel = (algorithm: string) =>
        objectTypes.value?.algorithms.find(({ key }) => key === algorithm)?.label ?? StartCase(algorithm);

    return reactive({
        /** A change or an instance check waits for its answer. */
        busy: computed(() => waiting.size > 0),
        /** The open form itself waits. */
        isFormSent: computed(() => [...waiting].some(({ from }) => from && from === modal.value)),
        checkingInstance,
        modal,
        /** Of the open form, and of the page. */
        formMessage: computed(() => (modal.value && message.value.from === modal.value ? message.value : undefined)),
        pageMessage: computed(() => (modal.value && message.value.from === modal.value ? undefined : message.value)),
        expanded,
        objectTypes,
        objectTypesError,
        LoadObjectTypes,
        Ask,
        Send,
        SendAndClose,
        Open,
        CloseModal,
        OpenAddDevice,
        OpenEditDevice,
        AddDevice,
        PasswordError,
        SaveDevice,
        StartDevice,
        ConfirmDeleteDevice,
        ConfirmRemoveObject,
        ObjectTypeLabel,
        SimulationLabel,
    });
}

export type VirtualDevicesPage = ReturnType<typeof useVirtualDevices>;
