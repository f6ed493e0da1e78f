/*
 * Keeps the form of a device backup or restore, works out what is missing or out of range, and
 * sends the start request once nothing is. Destination and device instance together make the
 * target; when it changes, consent and password are withdrawn and a finished run may be put away.
 * The run itself is followed by useProcedureRun, which also hands over one that was already under
 * way so that the form can show it. While a run is busy, the form's mode, file and prefilled
 * instance stay as they are.
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue';
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { MAX_DEVICE_INSTANCE } from '../../../../Common/Records/BrindorState';
import {
    MAX_PASSWORD_CHARACTERS,
    TRANSFER_SETTINGS,
    type BackupRestoreMode,
    type BackupRestoreParameters,
} from '../../../../Common/Records/Procedures';
import { DescribeBroadcastDestination, OverlayObjectIdentityOnNetworkKey } from '../../../../Common/RequestEnvelope';
import { IsIntegerInRange, IsPresent, type Bounds } from '../../../../Common/taskParameters';
import { NOT_TAKEN, SendBACnetAction } from '../../../BACnetActions/Senders';
import { EventNames, FileDialogs } from '../../../bridge';
import { ByAnyHub } from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { NetworkSession } from '../../../stores/Brindor';
import { TellWhileInUse, type CommandPageProps } from '../PageContract';
import { DestinationKeyOf } from '../Pages/PageDestination';
import { useProcedureRun } from './useProcedureRun';

const START = EventNames.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE;
/** What the user agrees to holds for one device and one backup. */
const NO_CONSENT = { allowIdentityMismatch: false, confirmRestore: false };
const filters = [{ name: 'BACnet Brindor backup', extensions: ['json'] }];

/** A device by all that tells it from others. What isn't known yet is empty, and fits any. */
type Target = readonly [session: string, address: string, instance: string];

const targetOf = (key: string | undefined, instance: string): Target => [
    textOf(NetworkSession.value),
    networkKeyDecoder.GetNodeKey(textOf(ByAnyHub(key))),
    instance,
];

/**
 * An empty value passes, because `missing` asks for the required ones and the rest may be left
 * out.
 */
const outside = (value: unknown, { min, max }: Bounds, problem: string) =>
    IsPresent(value) && !IsIntegerInRange(value, min, max) ? problem : '';

/** The settings of a backup or restore, and its start. */
export function useBackupRestore(props: CommandPageProps) {
    const form = reactive({
        mode: 'backup' as BackupRestoreMode,
        deviceInstance: '',
        password: '',
        chunkBytes: '',
        ...NO_CONSENT,
    });
    const startError = ref('');
    // The instance that was last filled in by code. While the form still equals it, the user has
    // typed none of their own and Prefill may replace it.
    let prefilled = '';
    const run = useProcedureRun({
        // `file` is declared further down. That works because a run is adopted only after the kept
        // messages have been awaited, when setup has long passed that declaration.
        onAdopt: ({ mode, deviceInstance, filePath, networkKey }) => {
            prefilled = String(deviceInstance);
            Object.assign(form, { mode, deviceInstance: prefilled, ...NO_CONSENT });
            file.value = { path: filePath, target: targetOf(networkKey, prefilled) };
        },
    });
    const restoring = computed(() => form.mode === 'restore');

    const destination = computed(() => DestinationKeyOf(props.parameterState));
    const target = computed(() => targetOf(destination.value, form.deviceInstance));
    /** One to save to is for one device and one successful run: whatever came next would take the place of that backup. */
    const file = shallowRef<{ path: string; target: Target }>();
    // A path to save to counts only for the target it was chosen for: chosen for instance 7, it
    // reads as empty once the form says 8. Chosen while the instance was still empty, it fits
    // whichever is entered. A restore, or a busy run, shows its path regardless.
    const filePath = computed(() => {
        if (!file.value) return '';
        const { path, target: chosenFor } = file.value;
        const isForThis = chosenFor.every((part, at) => part === '' || part === target.value[at]);
        return restoring.value || run.isBusy.value || isForThis ? path : '';
    });

    // The password is spread so that its length counts code points rather than UTF-16 units. The
    // two APDU settings share one entry, the timeout's problem first.
    const errors = computed(() => ({
        deviceInstance: outside(
            form.deviceInstance,
            { min: 0, max: MAX_DEVICE_INSTANCE },
            'Enter a device instance from 0 to 4194302.',
        ),
        password: [...form.password].length > MAX_PASSWORD_CHARACTERS ? 'At most 20 characters.' : '',
        chunkBytes: outside(form.chunkBytes, TRANSFER_SETTINGS.chunkBytes, 'Enter 64 to 1400, or leave it empty.'),
        apdu:
            outside(
                props.parameterState.timeoutMs,
                TRANSFER_SETTINGS.apduTimeoutMs,
                'Set Timeout in the Confirmed APDU section to 1000 to 60000 ms.',
            ) ||
            outside(
                props.parameterState.retryCount,
                TRANSFER_SETTINGS.requestRetries,
                'Set Retries in the Confirmed APDU section to 0 to 10.',
            ),
    }));
    // The instance is text, so '0' counts as given and only an empty field as missing.
    const missing = computed(() =>
        [
            !form.deviceInstance && 'the device instance',
            !filePath.value && (restoring.value ? 'the backup file' : 'where to save the backup'),
            restoring.value && !form.confirmRestore && 'confirmation that the configuration will be replaced',
        ].filter(Boolean),
    );
    // One reason at a time: the envelope's problem, then what is missing, then the APDU settings,
    // whose fields aren't part of this form.
    const hint = computed(
        () =>
            props.envelopeProblem ||
            (missing.value.length > 0 ? `Still needed: ${missing.value.join(', ')}.` : errors.value.apdu),
    );
    const canStart = computed(() => !run.isBusy.value && !hint.value && !Object.values(errors.value).some(Boolean));

    /** What the user typed is never overwritten. */
    function Prefill(instance: number | false): void {
        if (run.isBusy.value || (form.deviceInstance !== '' && form.deviceInstance !== prefilled)) return;
        // Both are set together, or the next chosen device would find a value that looks typed.
        // With '1200' prefilled, choosing 1201 replaces it; a typed '5' stays.
        form.deviceInstance = prefilled = instance === false ? '' : String(instance);
    }
    const chosenInstance = computed(() => networkKeyDecoder.GetDeviceInstance(destination.value));
    watch(chosenInstance, Prefill, { immediate: true });

    // The instance is blanked and replaced by whether it differs from the prefilled one, so
    // following the chosen device doesn't count as input.
    TellWhileInUse(props, () => [{ ...form, deviceInstance: '' }, file.value?.path, form.deviceInstance !== prefilled]);

    watch(target, ([, address, instance], [, addressBefore, instanceBefore]) => {
        Object.assign(form, { ...NO_CONSENT, password: '' });
        // The page itself goes on to the device that was chosen during a run, and names none once the network has been left.
        const isElsewhere = address !== '' && address !== addressBefore;
        // An instance that Prefill wrote isn't a reason to put the run away; otherwise the refill
        // after a run would remove its result at once.
        if (isElsewhere || (instance !== instanceBefore && instance !== prefilled)) run.PutAway();
    });

    watch(run.isBusy, isBusy => {
        if (isBusy) return;
        form.confirmRestore = false;
        // A failed or cancelled backup keeps its path, so it can be started again without choosing
        // anew.
        if (!restoring.value && run.status.value === 'succeeded') file.value = undefined;
        // Another device may have been chosen during the run.
        Prefill(chosenInstance.value);
    });

    function SetMode(mode: BackupRestoreMode): void {
        if (run.isBusy.value || mode === form.mode) return;
        Object.assign(form, { mode, ...NO_CONSENT });
        file.value = undefined;
    }

    async function ChooseFile(): Promise<void> {
        const { mode, deviceInstance } = form;
        // Taken before the dialog opens: the file belongs to the device that was shown then, even
        // if another is chosen before the dialog closes.
        const chosenFor = target.value;
        const defaultPath = `device-${deviceInstance || 'backup'}-backup.json`;
        const path = await (restoring.value
            ? FileDialogs.selectFile({ title: 'Choose backup to restore', buttonLabel: 'Choose', filters })
            : FileDialogs.saveFile({ title: 'Save backup', buttonLabel: 'Save', defaultPath, filters }));
        // The page could be used while the dialog was open.
        if (!path || run.isBusy.value || mode !== form.mode) return;
        Object.assign(form, NO_CONSENT);
        file.value = { path, target: chosenFor };
    }

    function Start(): void {
        if (!canStart.value) return;
        const deviceInstance = Number(form.deviceInstance);
        const route = destination.value;
        const networkKey = route && OverlayObjectIdentityOnNetworkKey(route, BACNET_OBJECT_TYPE_DEVICE, deviceInstance);
        // Any text from DescribeBroadcastDestination stops the start, since a backup or restore is
        // for a single device.
        startError.value = networkKey
            ? DescribeBroadcastDestination(networkKey)
            : "Couldn't build the device's address. Check the network target settings above.";
        if (!networkKey || startError.value) return;

        const { mode, password, chunkBytes } = form;
        const { timeoutMs, retryCount } = props.parameterState;
        const requestId = props.generateRequestId();
        // Empty optional settings are left out altogether, because Number('') would send them as
        // 0.
        const parameters: BackupRestoreParameters = {
            ...{ networkKey, mode, deviceInstance, password, filePath: filePath.value },
            ...(IsPresent(chunkBytes) && { chunkBytes: Number(chunkBytes) }),
            ...(IsPresent(timeoutMs) && { apduTimeoutMs: Number(timeoutMs) }),
            ...(IsPresent(retryCount) && { requestRetries: Number(retryCount) }),
            allowIdentityMismatch: restoring.value && form.allowIdentityMismatch,
            _meta: { reference: 'BackupRestore', requestId },
        };
        if (!SendBACnetAction(START, parameters, 'BackupRestore')) return void (startError.value = NOT_TAKEN);
        // Ties the path to the full target. If it was chosen before an instance was entered, its
        // empty part would go on fitting every device.
        file.value = { path: filePath.value, target: target.value };
        run.Started({ requestId, networkKey }, mode, deviceInstance);
        // The request is registered with its password masked; an empty one stays empty.
        props.registerSentRequest(props.commandName, requestId, START, { ...parameters, password: password && '••••' });
    }

    return { form, filePath, run, restoring, errors, hint, canStart, startError, SetMode, ChooseFile, Start };
}
