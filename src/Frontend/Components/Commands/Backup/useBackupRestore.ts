import { computed, reactive, ref, watch } from 'vue';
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
import { TellWhileInUse, type CommandPageProps } from '../PageContract';
import { DestinationKeyOf } from '../Pages/PageDestination';
import { useProcedureRun } from './useProcedureRun';

const START = EventNames.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE;
/** What the user agrees to holds for one device and one backup. */
const NO_CONSENT = { allowIdentityMismatch: false, confirmRestore: false };
const filters = [{ name: 'BACnet Brindor backup', extensions: ['json'] }];

const outside = (value: unknown, { min, max }: Bounds, problem: string) =>
    IsPresent(value) && !IsIntegerInRange(value, min, max) ? problem : '';

/** The settings of a backup or restore, and its start. */
export function useBackupRestore(props: CommandPageProps) {
    const form = reactive({
        mode: 'backup' as BackupRestoreMode,
        deviceInstance: '',
        password: '',
        filePath: '',
        chunkBytes: '',
        ...NO_CONSENT,
    });
    const startError = ref('');
    let prefilled = '';
    const run = useProcedureRun({
        onAdopt: ({ mode, deviceInstance, filePath }) => {
            prefilled = String(deviceInstance);
            Object.assign(form, { mode, deviceInstance: prefilled, filePath, ...NO_CONSENT });
        },
    });
    const restoring = computed(() => form.mode === 'restore');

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
    const missing = computed(() =>
        [
            !form.deviceInstance && 'the device instance',
            !form.filePath && (restoring.value ? 'the backup file' : 'where to save the backup'),
            restoring.value && !form.confirmRestore && 'confirmation that the configuration will be replaced',
        ].filter(Boolean),
    );
    const hint = computed(
        () =>
            props.envelopeProblem ||
            (missing.value.length > 0 ? `Still needed: ${missing.value.join(', ')}.` : errors.value.apdu),
    );
    const canStart = computed(() => !run.isBusy.value && !hint.value && !Object.values(errors.value).some(Boolean));

    /** What the user typed is never overwritten. */
    function Prefill(instance: number | false): void {
        if (run.isBusy.value || (form.deviceInstance !== '' && form.deviceInstance !== prefilled)) return;
        form.deviceInstance = prefilled = instance === false ? '' : String(instance);
    }
    const destination = computed(() => DestinationKeyOf(props.parameterState));
    const chosenInstance = computed(() => networkKeyDecoder.GetDeviceInstance(destination.value));
    watch(chosenInstance, Prefill, { immediate: true });

    TellWhileInUse(props, () => [{ ...form, deviceInstance: '' }, form.deviceInstance !== prefilled]);

    // A password is for one device too, and another device's backup must not land on the one just saved.
    const addressOf = (key = '') => networkKeyDecoder.GetRouterNetworkKey(key);
    watch([destination, () => form.deviceInstance], ([key, instance], [keyBefore, instanceBefore]) => {
        Object.assign(form, { ...NO_CONSENT, password: '' });
        if (!restoring.value && run.status.value === 'succeeded') form.filePath = '';
        // The page itself goes on to the device that was chosen during a run, and names none once the network has been left.
        const isElsewhere = addressOf(key) && addressOf(key) !== addressOf(keyBefore);
        if (isElsewhere || (instance !== instanceBefore && instance !== prefilled)) run.PutAway();
    });

    watch(run.isBusy, isBusy => {
        if (isBusy) return;
        form.confirmRestore = false;
        // Another device may have been chosen during the run.
        Prefill(chosenInstance.value);
    });

    function SetMode(mode: BackupRestoreMode): void {
        if (!run.isBusy.value && mode !== form.mode) Object.assign(form, { mode, filePath: '', ...NO_CONSENT });
    }

    async function ChooseFile(): Promise<void> {
        const defaultPath = `device-${form.deviceInstance || 'backup'}-backup.json`;
        const filePath = await (restoring.value
            ? FileDialogs.selectFile({ title: 'Choose backup to restore', buttonLabel: 'Choose', filters })
            : FileDialogs.saveFile({ title: 'Save backup', buttonLabel: 'Save', defaultPath, filters }));
        if (filePath) Object.assign(form, { filePath, ...NO_CONSENT });
    }

    function Start(): void {
        if (!canStart.value) return;
        const deviceInstance = Number(form.deviceInstance);
        const route = destination.value;
        const networkKey = route && OverlayObjectIdentityOnNetworkKey(route, BACNET_OBJECT_TYPE_DEVICE, deviceInstance);
        startError.value = networkKey
            ? DescribeBroadcastDestination(networkKey)
            : "Couldn't build the device's address. Check the network target settings above.";
        if (!networkKey || startError.value) return;

        const { mode, password, filePath, chunkBytes } = form;
        const { timeoutMs, retryCount } = props.parameterState;
        const requestId = props.generateRequestId();
        const parameters: BackupRestoreParameters = {
            ...{ networkKey, mode, deviceInstance, password, filePath },
            ...(IsPresent(chunkBytes) && { chunkBytes: Number(chunkBytes) }),
            ...(IsPresent(timeoutMs) && { apduTimeoutMs: Number(timeoutMs) }),
            ...(IsPresent(retryCount) && { requestRetries: Number(retryCount) }),
            allowIdentityMismatch: restoring.value && form.allowIdentityMismatch,
            _meta: { reference: 'BackupRestore', requestId },
        };
        if (!SendBACnetAction(START, parameters, 'BackupRestore')) return void (startError.value = NOT_TAKEN);
        run.Started({ requestId, networkKey }, mode, deviceInstance);
        props.registerSentRequest(props.commandName, requestId, START, { ...parameters, password: password && '••••' });
    }

    return { form, run, restoring, errors, hint, canStart, startError, SetMode, ChooseFile, Start };
}
