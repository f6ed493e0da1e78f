/*
 * Keeps the state of an editor for BACnet/SC configuration files and packages. open() and
 * startTemplate() copy values into a local set of fields through fill(); browsing, validation and
 * the raw text work on that copy. save() writes back to the source or goes over to saveAs(), which
 * asks for a name; both end in write(), which stores the file and then awaits onSaved. fill() sets
 * three values together: the source path, the path that file references are relative to, and the
 * mark for foreign entries.
 */
import { computed, reactive, ref } from 'vue';
import {
    BACNET_SC_CONFIGURATION_EXTENSION,
    BACNET_SC_FILE_MEMBERS,
    BACNET_SC_PACKAGE_EXTENSION,
    buildBacnetScConfigurationText,
    createBacnetScConfigurationFields,
    formatBacnetScConfigurationReference,
    HasForeignElements,
    isBacnetScPackagePath,
    isPkcs12FilePath,
    sanitizeBacnetScConfigurationReference,
    type BacnetScConfigurationFields,
} from '../../../../Common/BacnetScConfiguration';
import type { BACnetSCSettings } from '../../../../Common/Settings';
import { messageOf } from '../../../../Common/Unknown';
import { FileDialogs } from '../../../bridge';
import { GetFileBrowseOptions, HubAddressError, type BacnetScField } from './FieldTexts';

const KINDS = {
    configuration: {
        title: 'Save BACnet/SC Configuration',
        extension: BACNET_SC_CONFIGURATION_EXTENSION,
        filters: [{ name: 'BACnet/SC configuration', extensions: ['config'] }],
    },
    package: {
        title: 'Save BACnet/SC Package',
        extension: BACNET_SC_PACKAGE_EXTENSION,
        filters: [{ name: 'BACnet/SC package', extensions: ['bacnetsc'] }],
    },
};
export type SavedKind = keyof typeof KINDS;

/** '' or the first thing that is missing. */
export function ValidateConfigEditorFields(fields: BacnetScConfigurationFields): string {
    const hub = HubAddressError(fields.primaryHub, { required: true });
    if (hub) return hub;
    const failover = HubAddressError(fields.secondaryHub);
    if (failover) return `Failover hub address: ${failover}`;
    // A PKCS#12 file stands for certificate, key and issuer together: 'site.p12' with the two
    // other files empty passes, while 'site.pem' needs both.
    const bringsAll = isPkcs12FilePath(fields.clientCertificateFile);
    if (!bringsAll && !fields.caCertificateFile.trim()) return 'Choose the issuer (CA) certificate.';
    if (!fields.clientCertificateFile.trim()) return "Choose this Brindor's certificate (or a .p12 file).";
    if (!bringsAll && !fields.clientPrivateKeyFile.trim())
        return "Choose the private key that goes with this Brindor's certificate.";
    return '';
}

/**
 * settings() is a function because open() reads the values anew each time. When onSaved rejects,
 * the editor stays open and shows the reason, although the file has been written by then.
 */
export interface EditorOptions {
    settings(): Readonly<BACnetSCSettings>;
    note(message: string, status?: 'info' | 'success' | 'error'): void;
    /** Takes the saved file as the configuration that is used. `copied` are the files that went with it. */
    onSaved(path: string, copied: readonly string[]): Promise<void>;
}

/** Edits a copy: nothing changes for the connection until it has been saved. */
export function useConfigurationEditor({ settings, note, onSaved }: EditorOptions) {
    const isOpen = ref(false);
    const isSaving = ref(false);
    const showRaw = ref(false);
    const error = ref('');
    const fields = reactive(createBacnetScConfigurationFields());
    /** What the editor was opened from; empty for a template. */
    const sourcePath = ref('');
    /** The configuration that the references are relative to: for a package, the unpacked one. */
    let referencePath = '';
    /** Another tool's file is never written over. */
    let isForeign = false;

    function fill(source: string, reference: string, next: BacnetScConfigurationFields): void {
        sourcePath.value = source;
        referencePath = reference;
        isForeign = false;
        // Copied into the same reactive object, since the returned editor and rawText hold on to
        // it.
        Object.assign(fields, next);
        // A package names its files by their names alone.
        if (isBacnetScPackagePath(source))
            for (const member of BACNET_SC_FILE_MEMBERS) fields[member] = sanitizeBacnetScConfigurationReference(fields[member]);
    }

    // Picks these six values by name, so the private key's password in the settings stays out of
    // the fields.
    const fromSettings = () => {
        const {
            primaryHub,
            secondaryHub,
            caCertificateFile,
            clientCertificateFile,
            clientPrivateKeyFile,
            validateHubCertificate,
        } = settings();
        return createBacnetScConfigurationFields({
            ...{ primaryHub, secondaryHub, caCertificateFile, clientCertificateFile, clientPrivateKeyFile },
            validateHubCertificate,
        });
    };

    async function open(): Promise<void> {
        const { configFilePath } = settings();
        error.value = '';
        showRaw.value = false;
        // Filled before the file is read, so a failed read leaves the settings' values with an
        // empty source path, and save() then asks for a name.
        fill('', '', fromSettings());
        if (configFilePath) {
            try {
                const loaded = await FileDialogs.loadBacnetScConfiguration(configFilePath);
                fill(configFilePath, loaded.configFilePath, loaded.parsedConfiguration);
                // Has to come after fill(), which resets the mark.
                isForeign = HasForeignElements(loaded.configText);
                note(`Opened editor for ${configFilePath}`, 'success');
            } catch (reason) {
                error.value = messageOf(reason);
                note(`Configuration could not be read. Opening a generated template instead: ${error.value}`, 'error');
            }
        } else note('Opened a new BACnet/SC configuration template.');
        // Reached after a failed read too: the editor then opens with the template and the error.
        isOpen.value = true;
    }

    function startTemplate(): void {
        error.value = '';
        showRaw.value = false;
        fill('', '', createBacnetScConfigurationFields());
        note('Started a new BACnet/SC configuration template.');
    }

    async function browse({ key }: BacnetScField): Promise<void> {
        const path = await FileDialogs.selectFile(GetFileBrowseOptions(key));
        if (path) fields[key] = path;
    }

    function writableFields(): BacnetScConfigurationFields {
        // Works on a copy, so the references on screen keep their form. They are resolved against
        // where they came from, because the target may lie in another folder, where a relative
        // name would mean a different file.
        const writable = { ...fields };
        for (const member of BACNET_SC_FILE_MEMBERS)
            writable[member] = FileDialogs.resolveRelativePath(referencePath, fields[member]);
        return writable;
    }

    async function write(path: string): Promise<void> {
        const isPackage = isBacnetScPackagePath(path);
        const what = isPackage ? 'BACnet/SC package' : 'BACnet/SC configuration';
        isSaving.value = true;
        try {
            const { copied } = isPackage
                ? { ...(await FileDialogs.writeBacnetScPackage(path, writableFields())), copied: [] }
                : await FileDialogs.writeBacnetScConfiguration(path, writableFields());
            // Awaited inside the try: a file that was written but can't be taken into use counts
            // as a failed save, and the closing below is skipped.
            await onSaved(path, copied);
            note(`${what} saved successfully.`, 'success');
            isOpen.value = false;
        } catch (reason) {
            error.value = messageOf(reason);
            note(`Failed to save ${what}: ${error.value}`, 'error');
        } finally {
            isSaving.value = false;
        }
    }

    function isValid(): boolean {
        error.value = ValidateConfigEditorFields(fields);
        if (error.value) note(`Configuration validation failed: ${error.value}`, 'error');
        return !error.value;
    }

    async function saveAs(kind: SavedKind): Promise<void> {
        if (!isValid()) return;
        const { title, extension, filters } = KINDS[kind];
        // May be asked twice: 'hall' typed without an extension comes back as the suggestion
        // 'hall.config'.
        const ask = (defaultPath: string) => FileDialogs.saveFile({ title, filters, defaultPath });
        // A source 'C:\sites\hall.config' gives 'hall', and a template, which has no source, gives
        // 'site'. A foreign file is then offered as 'hall-copy.config'.
        const name = sanitizeBacnetScConfigurationReference(sourcePath.value).replace(/\.[^.]*$/, '') || 'site';
        let path = await ask(`${name}${isForeign ? '-copy' : ''}${extension}`);
        // The dialog has asked about the name as typed; a file of the longer name may exist.
        if (path && !/\.[^./\\]+$/.test(path)) path = await ask(path + extension);
        // The user can still pick the foreign source itself in the dialog, which the '-copy'
        // suggestion doesn't prevent; then nothing is written.
        if (path && isForeign && path === sourcePath.value)
            error.value = 'This file also holds entries of another program, which would be lost. Choose another name.';
        else if (path) await write(path);
    }

    /** A template never takes the place of the file that is in use: it gets one of its own. */
    async function save(): Promise<void> {
        if (!sourcePath.value || isForeign) return saveAs('configuration');
        // Keeps the kind of the source, as write() goes by its path: an opened package is saved as
        // a package.
        if (isValid()) await write(sourcePath.value);
    }

    // Shows the fields as edited, not the resolved paths of writableFields(). For a plain
    // configuration file the references are formatted in relation to that file; for a template or
    // a package they stand as they are.
    const rawText = computed(() => {
        const target = sourcePath.value;
        if (!target || isBacnetScPackagePath(target)) return buildBacnetScConfigurationText(fields);
        return buildBacnetScConfigurationText(fields, file => formatBacnetScConfigurationReference(target, file));
    });

    return reactive({
        isOpen,
        isSaving,
        showRaw,
        error,
        fields,
        sourcePath,
        rawText,
        open,
        close: () => void (isOpen.value = false),
        change: (member: keyof BacnetScConfigurationFields, value: string) => void (fields[member] = value),
        toggleRaw: () => void (showRaw.value = !showRaw.value),
        startTemplate,
        browse,
        save,
        saveAs,
    });
}

export type ConfigurationEditor = ReturnType<typeof useConfigurationEditor>;
