/*
 * Turns certificate material picked by the user, a file, a folder or single files, into a stored
 * Brindor configuration. A source from chooseSource() or readScratch() goes through read() to
 * show(), which fills the review form from the findings; save() sends that form with the id of the
 * findings and hands the new path to onImported. Reading and saving both run in work(), which
 * admits one action at a time and turns a failure into the error text. All state belongs to one
 * call of useScImport().
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue';
import { sanitizeBacnetScConfigurationReference } from '../../../../Common/BacnetScConfiguration';
import type {
    BacnetScImportDevice,
    BacnetScImportFindings,
    BacnetScImportFormat,
} from '../../../../Common/Records/BacnetScImport';
import { messageOf } from '../../../../Common/Unknown';
import { FileDialogs, logger } from '../../../bridge';
import { useBrindorStore } from '../../../stores/Brindor';
import { HubAddressError, type BacnetScField } from './FieldTexts';

export const FORMAT_LABELS: Record<BacnetScImportFormat, string> = {
    cari: 'CARI certificate package',
    yabe: 'YABE configuration',
    'brindor-config': 'Brindor configuration (.config)',
    'brindor-package': 'Brindor package (.bacnetsc)',
    p12: 'PKCS#12 identity (.p12 / .pfx)',
    folder: 'Folder of certificate files',
    archive: 'Zip of certificate files',
    files: 'Certificate files',
};

const IMPORT_FILTERS = [
    {
        name: 'BACnet/SC certificates',
        extensions: ['zip', 'bacnetsc', 'config', 'xml', 'p12', 'pfx', 'pem', 'crt', 'cer', 'der', 'key'],
    },
    { name: 'All Files', extensions: ['*'] },
];

/**
 * readScratch() passes the paths as a list in this order, with '' for a file that wasn't chosen.
 */
const FILE_FIELDS = ['caCertificateFile', 'clientCertificateFile', 'clientPrivateKeyFile'] as const;
type FileField = (typeof FILE_FIELDS)[number];

/** From whatever the user was handed to a configuration of the Brindor, for one showing of the dialog. */
export function useScImport(onImported: (configFilePath: string) => void) {
    const brindor = useBrindorStore();
    const step = ref<'choose' | 'scratch' | 'review'>('choose');
    const busy = ref(false);
    const error = ref('');
    const found = shallowRef<BacnetScImportFindings>();
    const deviceId = ref('');
    const form = reactive({ primaryHub: '', secondaryHub: '', validateHubCertificate: true, name: '' });
    const scratch = reactive<Record<FileField, string>>({
        caCertificateFile: '',
        clientCertificateFile: '',
        clientPrivateKeyFile: '',
    });
    let nameBase = '';

    const deviceOf = (id: string) => found.value?.devices.find(device => device.id === id);
    const device = computed(() => deviceOf(deviceId.value));
    // With the base 'plant', instance 1200 gives 'plant 1200'; instance 0 counts as a number too,
    // and null or no device leaves 'plant'.
    const suggestedName = (of?: BacnetScImportDevice) =>
        typeof of?.instance === 'number' ? `${nameBase} ${of.instance}` : nameBase;
    const problems = computed(() => ({
        primaryHub: HubAddressError(form.primaryHub, { required: true }),
        secondaryHub: HubAddressError(form.secondaryHub),
    }));
    // save() doesn't look at this itself, so its caller has to hold it back while this is false.
    const canSave = computed(
        () => !problems.value.primaryHub && !problems.value.secondaryHub && !!device.value && form.name.trim() !== '',
    );
    /** The instances of certificate and Brindor, when they differ. */
    const mismatch = computed(() => {
        // With a null on either side there is nothing to compare; 1200 against 1300 gives both
        // numbers.
        const [certificate, own] = [device.value?.instance ?? null, brindor.brindorInstance];
        return certificate === null || own === null || certificate === own ? undefined : { certificate, own };
    });

    /** A name that the user typed is kept. */
    watch(deviceId, (id, before) => {
        // 'plant 1200' still equals the earlier device's suggestion and turns into 'plant 1300',
        // while 'Boiler room' doesn't and stays.
        if (form.name === suggestedName(deviceOf(before))) form.name = suggestedName(deviceOf(id));
    });

    async function work(action: () => Promise<void>, explain: (message: string) => string): Promise<void> {
        // A second call during a running action is dropped, not queued.
        if (busy.value) return;
        busy.value = true;
        error.value = '';
        try {
            await action();
        } catch (reason) {
            error.value = explain(messageOf(reason));
        } finally {
            busy.value = false;
        }
    }

    function show(next: BacnetScImportFindings, source: string): void {
        const { devices, issuers, defaultDeviceId, format } = next;
        found.value = next;
        // Findings win over what was typed; an address typed for the scratch files is kept when
        // they name no hub.
        form.primaryHub = next.primaryHub || form.primaryHub.trim();
        form.secondaryHub = next.secondaryHub || form.secondaryHub.trim();
        form.validateHubCertificate = next.validateHubCertificate;
        // The null test matters, because brindorInstance can be null as well and would match a
        // device without a number.
        const own = devices.find(({ instance }) => instance !== null && instance === brindor.brindorInstance);
        // The findings' own default comes first, then the device with this Brindor's instance,
        // then a sole device. Otherwise it stays empty, and canSave stays false until the user
        // picks one.
        const chosen = defaultDeviceId || own?.id || (devices.length === 1 ? devices[0]!.id : '');
        // Set before suggestedName() is called below, which builds on it. 'C:\in\plant.zip' gives
        // 'plant'.
        nameBase = sanitizeBacnetScConfigurationReference(source).replace(/\.[^.]*$/, '') || 'BACnet-SC';
        deviceId.value = chosen;
        form.name = suggestedName(deviceOf(chosen));
        step.value = 'review';
        logger.info(
            `BACnet/SC import: read ${FORMAT_LABELS[format]} from ${source}: ${devices.length} device(s), ${issuers.length} CA(s), ${next.problems.length} problem(s).`,
        );
    }

    const read = (source: string, reading: () => Promise<BacnetScImportFindings>) =>
        work(
            async () => show(await reading(), source),
            message => {
                logger.warn(`BACnet/SC import: could not read ${source}: ${message}`);
                return `That couldn't be read: ${message}`;
            },
        );

    async function chooseSource(folder: boolean): Promise<void> {
        const path = await FileDialogs.selectFile({
            title: folder ? 'Import a folder of BACnet/SC certificates' : 'Import BACnet/SC certificates',
            buttonLabel: 'Import',
            ...(folder ? { folder } : { filters: IMPORT_FILTERS }),
        });
        if (!path) return;
        // Emptied once a path is there, so that hubs of an earlier source don't pass into show()
        // as typed ones, and a cancelled dialog changes nothing.
        Object.assign(form, { primaryHub: '', secondaryHub: '' });
        await read(path, () => FileDialogs.readBacnetScImportSource(path));
    }

    async function chooseScratchFile({ key, label }: BacnetScField): Promise<void> {
        const path = await FileDialogs.selectFile({
            title: `Choose the ${label.toLowerCase()}`,
            buttonLabel: 'Select',
            filters: IMPORT_FILTERS,
        });
        // The key has to be one of FILE_FIELDS; the cast doesn't check it.
        if (path) scratch[key as FileField] = path;
    }

    function startFromScratch(): void {
        error.value = '';
        for (const field of FILE_FIELDS) scratch[field] = '';
        Object.assign(form, { primaryHub: '', secondaryHub: '' });
        step.value = 'scratch';
    }

    function goBack(): void {
        error.value = '';
        step.value = 'choose';
    }

    // The certificate's path stands as the source, so the suggested name comes from its file name.
    const readScratch = () =>
        read(scratch.clientCertificateFile, () => FileDialogs.readBacnetScImportFiles(FILE_FIELDS.map(field => scratch[field])));

    const save = () =>
        work(
            async () => {
                // The id ties the request to the findings read last; the paths of the certificate
                // files aren't sent again.
                const { configFilePath } = await FileDialogs.saveBacnetScImport({
                    candidateId: found.value?.id ?? '',
                    deviceId: deviceId.value,
                    ...form,
                });
                logger.info(`BACnet/SC import: saved ${device.value?.label} to ${configFilePath}.`);
                onImported(configFilePath);
            },
            message => message,
        );

    return reactive({
        step,
        busy,
        error,
        found,
        deviceId,
        form,
        scratch,
        problems,
        canSave,
        mismatch,
        chooseSource,
        chooseScratchFile,
        startFromScratch,
        goBack,
        readScratch,
        save,
    });
}
