import { reactive, watch } from 'vue';
import { isPkcs12FilePath, sanitizeBacnetScConfigurationReference } from '../../../../Common/BacnetScConfiguration';
import type { BACnetSCSettings } from '../../../../Common/Settings';
import { FileDialogs } from '../../../bridge';

/** The client's words for a key that lacks its password, or has got a wrong one. */
const ASKS_FOR_PASSWORD =
    /requires a private-key password|requires? a password|p12 password|bad_decrypt|bad decrypt|incorrect_password/i;
const REJECTS_PASSWORD = /private-key password was rejected/i;

export const ShouldPromptForPassword = (error: unknown): boolean => ASKS_FOR_PASSWORD.test(String(error ?? ''));
export const IsBadPasswordError = (error: unknown): boolean => REJECTS_PASSWORD.test(String(error ?? ''));

export type PasswordPurpose = 'connect' | 'test';

/** The files for which the password that is held was typed. It outlives the page: the user is asked once. */
let heldFor = '';

/** Letter case and blanks make no other identity, nor does another hub. */
const BuildConfigIdentitySignature = (settings: Readonly<BACnetSCSettings>) =>
    JSON.stringify(
        [settings.configFilePath, settings.caCertificateFile, settings.clientCertificateFile, settings.clientPrivateKeyFile].map(
            path =>
                String(path ?? '')
                    .trim()
                    .toLowerCase(),
        ),
    );

/** The private key's password: held in memory only, and for the files that it was typed for. */
export function useKeyPassword(settings: () => BACnetSCSettings) {
    const prompt = reactive({ visible: false, error: '', purpose: 'connect' as PasswordPurpose });
    const rejection = reactive({ visible: false, message: '' });

    function hold(password: string): void {
        settings().clientPrivateKeyPassword = password;
        heldFor = password && BuildConfigIdentitySignature(settings());
    }

    function open(purpose: PasswordPurpose): void {
        rejection.visible = false;
        Object.assign(prompt, { visible: true, error: '', purpose });
    }

    watch(
        () => BuildConfigIdentitySignature(settings()),
        signature => {
            if (signature !== heldFor) hold('');
        },
        { immediate: true, flush: 'sync' },
    );

    return {
        prompt,
        rejection,
        open,
        /** The file that the password opens. */
        fileName(): string {
            const { clientPrivateKeyFile, clientCertificateFile } = settings();
            const file = clientPrivateKeyFile || (isPkcs12FilePath(clientCertificateFile) ? clientCertificateFile : '');
            return sanitizeBacnetScConfigurationReference(file) || 'your private key file';
        },
        async ShouldPromptBeforeConnect(): Promise<boolean> {
            const { clientPrivateKeyPassword, clientCertificateFile, clientPrivateKeyFile } = settings();
            if (clientPrivateKeyPassword) return false;
            return FileDialogs.needsKeyPassword(clientCertificateFile, clientPrivateKeyFile);
        },
        close: () => void (prompt.visible = rejection.visible = false),
        /** Takes what was typed. False: nothing was. */
        submit(typed: string): boolean {
            if (typed === '') {
                prompt.error = 'Enter the password.';
                return false;
            }
            hold(typed);
            prompt.visible = false;
            return true;
        },
        /** A password that was rejected leads to a word about it, never straight back to the prompt. False: it isn't about one. */
        explain(error: string, purpose: PasswordPurpose): boolean {
            if (!ShouldPromptForPassword(error)) return false;
            hold('');
            if (!IsBadPasswordError(error)) open(purpose);
            else {
                Object.assign(prompt, { visible: false, purpose });
                Object.assign(rejection, { visible: true, message: error });
            }
            return true;
        },
    };
}
