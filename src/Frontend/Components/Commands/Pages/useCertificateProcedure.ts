/*
 * Keeps the form of a certificate procedure and the state of the one run that the page shows.
 * Start sends the request and marks the run as starting; from then on progress messages drive
 * everything, each passing through ShowProgress, which ties the run to a procedure id and turns
 * away other procedures and repeated messages. Signature and cancel go out through followUp, and
 * their refusals come back through HandleCommandResult. At setup the kept messages are fetched and
 * replayed, while live ones queue in pendingLive so that the order holds. Watchers clear what no
 * longer fits when the device or the procedure changes.
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue';
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { MAX_PASSWORD_CHARACTERS, type Done } from '../../../../Common/Records/Procedures';
import {
    AwaitsCertificate,
    MAX_NETWORK_PORT_INSTANCE,
    SIGN_STEP,
    type ScCertificateProcedure,
    type ScCertificateProgressMessage,
    type ScCertificateStatus,
} from '../../../../Common/Records/ScCertificates';
import { DescribeBroadcastDestination } from '../../../../Common/RequestEnvelope';
import { TASK_PRIORITY } from '../../../../Common/TaskPriorities';
import { IsUnsignedIntegerInRange } from '../../../../Common/taskParameters';
import type { CommandResult, TaskParameters } from '../../../../Common/Tasks';
import { useChannel } from '../../../../PageCommon/useChannel';
import { NOT_TAKEN, SendBACnetAction } from '../../../BACnetActions/Senders';
import { EventNames, FileDialogs, MessageChannels } from '../../../bridge';
import { EndText } from '../../../Common/Wording/ProcedureTexts';
import { useDeviceSettingsStore } from '../../../stores/DeviceSettings';
import { useRequestsOnShow } from '../../../stores/RequestsOnShow';
import { TellWhileInUse, type CommandPageProps } from '../PageContract';
import { DestinationKeyOf } from './PageDestination';

const START = EventNames.EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE;
const SIGN = EventNames.EVENT_BACNET_CLIENT_PROVIDE_SC_CERTIFICATE_SIGNATURE;
const CANCEL = EventNames.EVENT_BACNET_CLIENT_CANCEL_SC_CERTIFICATE_PROCEDURE;

const CERTIFICATE_FILTERS = [
    { name: 'Certificates', extensions: ['pem', 'crt', 'cer', 'der'] },
    { name: 'All files', extensions: ['*'] },
];

/** The steps of each, as the protocol layer numbers them; step 3 only for a new key pair. */
const STEPS: Record<ScCertificateProcedure, readonly number[]> = {
    addIssuer: [1, 2, 6, 7, 8],
    replaceOperational: [1, 3, 4, 5, 6, 7, 8],
    removeIssuer: [1, 2, 6, 8],
};
const KEY_PAIR_STEP = 3;

/**
 * A key for which no station is found gives '', so two such keys compare as equal.
 */
const stationOf = (key = '') => networkKeyDecoder.GetRouterNetworkKey(key) || '';

const hasEnded = ({ status }: ScCertificateProgressMessage) => ['succeeded', 'failed', 'cancelled'].includes(status);

/**
 * The blank run, copied over `run` at each reset. Object.assign overwrites just the keys listed
 * here, so a field of the run that is missing from this object would survive from one procedure
 * into the next. The array is shared by all resets: replace it, don't push to it.
 */
const nothing = {
    networkKey: '',
    procedure: undefined as ScCertificateProcedure | undefined,
    procedureId: undefined as number | undefined,
    lastSequence: 0,
    completedSteps: [] as readonly number[],
    failedStep: undefined as number | undefined,
    done: undefined as Done | undefined,
    reason: '',
    /** Why the last signed certificate or cancel was refused. */
    refusal: '',
    csr: '',
    isCsrText: true,
    isIssuerUnknown: false,
    /** Undefined as long as it doesn't tell. */
    awaitsCertificate: undefined as boolean | undefined,
};

/** The form of a certificate procedure, and the run that the page follows: its own, or one that it finds under way. */
export function useCertificateProcedure(props: CommandPageProps) {
    // The port instance stays text until Start converts it, so that '' can mean "not entered" and
    // differ from instance 0.
    const form = reactive({
        procedure: 'addIssuer' as ScCertificateProcedure,
        networkPortInstance: '',
        reinitializedState: 7,
        password: '',
        currentIssuerPath: '',
        newIssuerPath: '',
        generateNewKeyPair: true,
    });
    const status = ref<'idle' | 'starting' | ScCertificateStatus>('idle');
    const run = reactive({ ...nothing });
    // Shallow, so it is replaced by a new array with each message; a push would not update the
    // page.
    const rawMessages = shallowRef<readonly ScCertificateProgressMessage[]>([]);
    const startError = ref('');
    // The request id of the run that is followed: set by Start, or taken from the first message of
    // a run that was found under way.
    let startId = '';
    /** Of the last signature or cancel. */
    let followUpId = '';
    /** Live messages wait here while the kept ones are fetched. */
    let pendingLive: ScCertificateProgressMessage[] | undefined = [];

    const isBusy = computed(() => ['starting', 'running', 'waiting-for-signature'].includes(status.value));
    // An empty port is no error here, because `missing` asks for it. Spreading the password counts
    // code points, not UTF-16 units: an emoji with a length of 2 counts as one character.
    const errors = computed(() => ({
        port:
            form.networkPortInstance === '' || IsUnsignedIntegerInRange(form.networkPortInstance, MAX_NETWORK_PORT_INSTANCE)
                ? ''
                : `Enter an instance from 0 to ${MAX_NETWORK_PORT_INSTANCE}.`,
        password: [...form.password].length > MAX_PASSWORD_CHARACTERS ? `At most ${MAX_PASSWORD_CHARACTERS} characters.` : '',
    }));
    const needsCurrent = computed(() => form.procedure !== 'replaceOperational');
    const needsNew = computed(() => form.procedure === 'addIssuer');
    // A condition that doesn't hold leaves false or '' in the array, and the filter drops it, so
    // what remains can be joined into the hint.
    const missing = computed(() =>
        [
            form.networkPortInstance === '' && "the target's BACnet/SC Network Port instance",
            needsCurrent.value && !form.currentIssuerPath && 'the current issuer certificate',
            needsNew.value && !form.newIssuerPath && 'the new issuer certificate',
        ].filter(Boolean),
    );
    // A problem with the envelope hides the list of missing fields. Any text here also blocks
    // canStart.
    const hint = computed(
        () => props.envelopeProblem || (missing.value.length > 0 ? `Still needed: ${missing.value.join(', ')}.` : ''),
    );
    const canStart = computed(() => !isBusy.value && !hint.value && !errors.value.port && !errors.value.password);

    /** A run that the page has found under way tells by its steps. */
    const makesKeyPair = computed(
        () =>
            run.completedSteps.includes(KEY_PAIR_STEP) ||
            (!run.completedSteps.includes(KEY_PAIR_STEP + 1) && form.generateNewKeyPair),
    );
    // Step 3 is shown or hidden by makesKeyPair. If steps 1 and 4 are reported without 3, the run
    // has skipped it, and it is left out even if the box in the form is ticked. Until 3 or 4 is
    // reported, the box decides.
    const steps = computed(() =>
        STEPS[form.procedure]
            .filter(step => step !== KEY_PAIR_STEP || makesKeyPair.value)
            .map(step => {
                // This has to come first: a step enters completedSteps with its running message,
                // so one that fails afterwards would otherwise show as done.
                if (step === run.failedStep) return { step, state: 'failed' as const };
                if (status.value === 'waiting-for-signature' && step === SIGN_STEP) return { step, state: 'waiting' as const };
                // Success marks the whole list as done, including steps for which no message came.
                const isDone = run.completedSteps.includes(step) || status.value === 'succeeded';
                return { step, state: isDone ? ('done' as const) : ('pending' as const) };
            }),
    );

    const destination = computed(() => DestinationKeyOf(props.parameterState));
    const deviceSettings = useDeviceSettingsStore();
    /** A new key pair would make worthless what is signed for it. */
    const hasRequest = (key = '') => deviceSettings.awaitsCertificate(key);
    const hasOpenRequest = computed(() => !isBusy.value && hasRequest(destination.value));
    // The value that the code itself last gave to the key pair box. Comparing the box with it
    // shows whether the user has changed it.
    const preset = ref(true);
    // Sets the box and its reference value together: both become false when the device still
    // awaits a certificate, else true.
    const presetKeyPair = () => (form.generateNewKeyPair = preset.value = !hasRequest(destination.value));
    presetKeyPair();
    // The box is blanked in the copy of the form and told as a deviation from its preset instead.
    // So when presetKeyPair moves both values at once, nothing that is passed here changes.
    TellWhileInUse(props, () => [{ ...form, generateNewKeyPair: '' }, form.generateNewKeyPair !== preset.value]);
    // Both keys are checked because leaving a device with an open request matters too: its preset
    // of false must not carry over to the next device, which needs true.
    watch(destination, (key, before) => {
        form.password = ''; // it was typed for one device
        // Else the choice is the user's own.
        if (hasRequest(key) || hasRequest(before)) presetKeyPair();
    });
    // The issuer to keep is the old one when another is added, and the new one when that is removed.
    watch(
        () => form.procedure,
        () => (form.currentIssuerPath = form.newIssuerPath = ''),
    );

    // Falsy while the form names no device, so an incomplete address doesn't count as another
    // device and a finished result stays.
    const isOfOtherDevice = (key: string) => destination.value && stationOf(destination.value) !== stationOf(key);
    // A finished result would pass for that of the device or procedure that is chosen next.
    watch([destination, () => form.procedure], () => {
        // ShowProgress sets form.procedure and run.procedure to the same value, so a run that it
        // takes over passes this test and isn't cleared for having changed the form.
        if (isBusy.value || !(isOfOtherDevice(run.networkKey) || form.procedure !== run.procedure)) return;
        // This also clears procedureId and lastSequence, without which ShowProgress would hold on
        // to the old procedure.
        Object.assign(run, nothing);
        rawMessages.value = [];
        status.value = 'idle';
    });

    // Sends the request first and replaces the previous run after it was taken. If the address is
    // unusable or the send isn't taken, startError tells why and the earlier result stays on the
    // page.
    function Start(): void {
        if (!canStart.value) return;
        const key = destination.value;
        startError.value = key
            ? DescribeBroadcastDestination(key)
            : "Couldn't build the device's address. Check the network target settings above.";
        if (!key || startError.value) return;
        const requestId = props.generateRequestId();
        const { procedure, password } = form;
        // Spreading false adds nothing, so each procedure carries just its own fields:
        // removeIssuer sends the current issuer but no new one, and replaceOperational sends
        // neither path but the choice of key pair.
        const parameters: TaskParameters = {
            networkKey: key,
            procedure,
            targetNetworkPortInstance: Number(form.networkPortInstance),
            reinitializedStateOfDevice: form.reinitializedState,
            password,
            ...(needsCurrent.value && { currentIssuerCertificatePath: form.currentIssuerPath }),
            ...(needsNew.value && { newIssuerCertificatePath: form.newIssuerPath }),
            ...(procedure === 'replaceOperational' && { generateNewKeyPair: form.generateNewKeyPair }),
            _meta: { reference: 'SCCertificateProcedure', requestId },
        };
        if (!SendBACnetAction(START, parameters, 'SCCertificateProcedure')) return void (startError.value = NOT_TAKEN);
        // With procedureId undefined again, the next fitting message binds the run. The key and
        // the procedure are set over the blank values, so that the watcher above has something to
        // compare with before any message comes.
        Object.assign(run, nothing, { networkKey: key, procedure });
        rawMessages.value = [];
        // In this state isToFollow accepts no message but those with startId, which keeps another
        // run's progress from taking the page over.
        status.value = 'starting';
        startId = requestId;
        // The registered copy gets a mask in place of the password. An empty password stays empty,
        // so it still shows that none was given.
        props.registerSentRequest(props.commandName, requestId, START, { ...parameters, password: password && '••••' });
    }

    // Does nothing until a message has brought the procedure id, so a cancel while still starting
    // sends nothing. It addresses the device of the run, not the one in the form, which may have
    // changed since. Each call replaces followUpId, so a late refusal of an earlier one is
    // ignored.
    function followUp(action: typeof SIGN | typeof CANCEL, reference: string, fields: object = {}): void {
        if (run.procedureId === undefined) return;
        run.refusal = '';
        followUpId = props.generateRequestId();
        const _meta = { priority: TASK_PRIORITY.CANCEL, reference, requestId: followUpId };
        const parameters = { networkKey: run.networkKey, procedureId: run.procedureId, ...fields, _meta };
        if (!SendBACnetAction(action, parameters, reference)) run.refusal = NOT_TAKEN;
    }
    const Cancel = () => followUp(CANCEL, 'SCCertificateCancel');

    const chooseCertificate = (which: 'current issuer' | 'new issuer' | 'signed') =>
        FileDialogs.selectFile({
            title: `Choose the ${which} certificate`,
            buttonLabel: 'Choose',
            filters: CERTIFICATE_FILTERS,
        });
    // The name of the field is built from the argument: 'new' fills newIssuerPath. Without a path
    // from the dialog the earlier choice stays.
    async function ChooseIssuer(which: 'current' | 'new'): Promise<void> {
        const path = await chooseCertificate(`${which} issuer`);
        if (path) form[`${which}IssuerPath`] = path;
    }
    // followUp reads the run after the dialog has closed, so the certificate goes to the procedure
    // that is followed at that moment.
    async function ChooseSigned(): Promise<void> {
        const signedCertificatePath = await chooseCertificate('signed');
        if (signedCertificatePath) followUp(SIGN, 'SCCertificateSignature', { signedCertificatePath });
    }

    // Passes on to the store whether the device awaits a certificate, unless the messages didn't
    // tell. The box is left alone during a run, because makesKeyPair may still read it, and step 3
    // would appear or vanish midway.
    function noteRequest(): void {
        if (run.awaitsCertificate === undefined) return;
        deviceSettings.setAwaitsCertificate(run.networkKey, run.awaitsCertificate);
        if (!isBusy.value) presetKeyPair();
    }

    /** While the page's own start is on its way, no other run is its own. */
    function isToFollow(message: ScCertificateProgressMessage): boolean {
        if (status.value === 'starting') return message.requestId === startId;
        // A run can't be taken up by its last message. A finished one is shown when an earlier
        // message of it comes first, since that binds the id.
        return !hasEnded(message);
    }

    // Adds one message to the run. The first that isToFollow accepts fixes the procedure id, and
    // later ones must match it.
    function ShowProgress(message: ScCertificateProgressMessage): void {
        if (run.procedureId === undefined) {
            if (!isToFollow(message)) return;
            run.procedureId = message.procedureId;
            // A command result that refuses this request then also reaches a run that the page
            // didn't start.
            startId = message.requestId;
            run.networkKey = message.networkKey || run.networkKey;
            form.procedure = run.procedure = message.procedure;
        }
        // Kept and live messages can overlap: after 1, 2, 3 from the store, a queued 3 is dropped
        // and 4 is taken. Gaps are accepted, but a message that comes after a higher number is
        // lost. Counting must start above 0, the initial lastSequence.
        if (message.procedureId !== run.procedureId || message.sequence <= run.lastSequence) return;
        run.lastSequence = message.sequence;
        rawMessages.value = [...rawMessages.value, message];
        // A certificate that is taken ends what was said of the one before.
        if (status.value === 'waiting-for-signature') run.reason = '';
        status.value = message.status;
        run.done = message.done;
        // A message without an end text keeps the reason that was there.
        run.reason = EndText(message) || run.reason;
        // The Set keeps a step that is reported twice from being listed twice.
        if (message.status === 'running' && message.step !== undefined)
            run.completedSteps = [...new Set([...run.completedSteps, message.step])];
        // A failure that names no step leaves every step unmarked as failed.
        if (message.status === 'failed') run.failedStep = message.step;
        // Undefined means that this message doesn't tell, so the last known answer stays; false
        // does replace it.
        run.awaitsCertificate = AwaitsCertificate(message) ?? run.awaitsCertificate;
        // During the replay pendingLive is still set, so passing states of the past don't reach
        // the store. ReplayLatestProcedure notes the final one.
        if (!pendingLive) noteRequest();
        if (message.status === 'waiting-for-signature')
            Object.assign(run, {
                csr: message.csrText || message.csrBase64 || '',
                isCsrText: Boolean(message.csrText),
                isIssuerUnknown: Boolean(message.isIssuerUnknown),
            });
    }

    // Handles refusals; a success changes nothing, as progress messages report it. A refused
    // signature or cancel leaves the status as it is, so the user can try again, while a refused
    // start ends the run as failed.
    function HandleCommandResult({ requestId, ok, reason }: CommandResult): void {
        if (ok || !requestId) return;
        if (requestId === followUpId) run.refusal = reason ?? 'The procedure refused it.';
        if (requestId !== startId) return;
        status.value = 'failed';
        run.reason = reason ?? "The procedure didn't start.";
    }

    async function ReplayLatestProcedure(): Promise<void> {
        // A failed fetch counts as nothing kept, so the queued live messages are still shown.
        const kept = await MessageChannels.invoke(EventNames.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS).catch(() => []);
        const messages = [...(Array.isArray(kept) ? kept : []), ...(pendingLive ?? [])];
        const last = messages.at(-1);
        // The last message decides for all: a run that has ended on another device is skipped, but
        // one still under way is shown whatever the form names.
        if (last && !(hasEnded(last) && isOfOtherDevice(last.networkKey))) messages.forEach(ShowProgress);
        // Cleared after the replay, with no await between, so no live message can slip in ahead of
        // the kept ones or be left in the queue.
        pendingLive = undefined;
        noteRequest();
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, message => {
        if (pendingLive) pendingLive.push(message);
        else ShowProgress(message);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, HandleCommandResult);
    // Ids are '' until something is sent. The '-' keeps a request without an id from matching
    // them.
    useRequestsOnShow(({ _meta }) => [startId, followUpId].includes(_meta?.requestId ?? '-'));
    // Comes after the subscription, so that messages arriving during the fetch are queued and not
    // missed.
    void ReplayLatestProcedure();

    return reactive({
        form,
        status,
        run,
        rawMessages,
        startError,
        isBusy,
        errors,
        needsCurrent,
        needsNew,
        hint,
        canStart,
        hasOpenRequest,
        steps,
        Start,
        Cancel,
        ChooseIssuer,
        ChooseSigned,
    });
}
