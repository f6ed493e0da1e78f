import { dirname } from 'node:path';
import type { Logger } from '../Common/Logger';
import { MoveAside } from '../Common/Host/MoveAside';
import { CreateFolders } from '../Common/Host/Paths';
import { ReadTextFile } from '../Common/Host/ReadTextFile';
import { WriteFileAtomically } from '../Common/Host/WriteFileAtomically';
import { isRecord, messageOf } from '../Common/Unknown';
import {
    CanEncrypt,
    HasEncryptedTokens,
    HasPlainTokens,
    Seal,
    Unseal,
    type Encryption,
    type PushState,
    type SiteRecord,
} from './tokenStorage';

const OWNER_ONLY = 0o600;
const SAVE_AGAIN_MS = 10_000;

const defaults = (): PushState => ({
    sessionToken: null,
    sessionExpiresAt: null,
    activeSiteId: null,
    savedSites: [],
    lastSiteName: '',
    enabledKeys: [],
    isEnabled: true,
});

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other);

/** A field of no use counts as missing; what a newer version has added is kept. */
function ReadState(file: unknown): PushState {
    if (!isRecord(file)) throw new Error('The file holds no record');
    const { site, ...given } = file; // what an older version kept in place of a list
    const sites: unknown[] = Array.isArray(given.savedSites) ? given.savedSites : [site];
    return {
        ...given,
        sessionExpiresAt: typeof given.sessionExpiresAt === 'number' ? given.sessionExpiresAt : null,
        activeSiteId: textOr(given.activeSiteId, null),
        savedSites: sites.filter(
            (one): one is SiteRecord & Record<string, unknown> => isRecord(one) && typeof one.siteId === 'string',
        ),
        lastSiteName: textOr(given.lastSiteName, ''),
        enabledKeys: Array.isArray(given.enabledKeys) ? given.enabledKeys.filter(key => typeof key === 'string') : [],
        isEnabled: given.isEnabled !== false,
    };
}

/** The cloud push's settings with its tokens, and the file that keeps them. */
export class StateStore {
    state: PushState;
    private encryption?: Encryption;
    private opening?: Promise<void>;
    wasFileUnreadable = false;
    /** The file holds something that was never loaded, so it is not to be written over. */
    private isFileUnseen = false;
    private hasWarnedOfPlainTokens = false;
    private saveAgain?: NodeJS.Timeout;

    constructor(
        private readonly path: string,
        private readonly openEncryption: () => Promise<Encryption>,
        private readonly logger: Logger,
    ) {
        this.state = this.LoadState();
    }

    get holdsTokens(): boolean {
        return HasPlainTokens(this.state) || HasEncryptedTokens(this.state);
    }

    /**
     * To be called when a token is held or about to come, and at no other time: the system may ask the user to unlock its
     * key store. What is changed while he thinks about it stays.
     */
    async OpenKeyStore(): Promise<void> {
        if (!CanEncrypt(this.encryption)) await (this.opening ??= this.open().finally(() => (this.opening = undefined)));
    }

    SaveState(): void {
        clearTimeout(this.saveAgain);
        try {
            const { data, encrypted } = Seal(this.state, this.encryption);
            CreateFolders([dirname(this.path)]);
            const aside = this.isFileUnseen && MoveAside(this.path);
            if (aside) this.logger.warn(`push_to_cloud.json could not be read. Kept it as ${aside}.`);
            this.isFileUnseen = false;
            WriteFileAtomically(this.path, JSON.stringify(data, null, 2), { mode: OWNER_ONLY });
            if (encrypted || !this.encryption || !HasPlainTokens(data) || this.hasWarnedOfPlainTokens) return;
            this.hasWarnedOfPlainTokens = true;
            this.logger.warn(
                'Encryption is not available on this computer: the Push-to-Cloud tokens are saved without it, readable by this user only.',
            );
        } catch (error) {
            this.logger.error(`Failed to save push_to_cloud.json: ${messageOf(error)}`);
            this.saveAgain = setTimeout(() => this.SaveState(), SAVE_AGAIN_MS);
        }
    }

    private LoadState(): PushState {
        try {
            const text = ReadTextFile(this.path);
            return text?.trim() ? ReadState(JSON.parse(text)) : defaults();
        } catch (error) {
            this.logger.error(`Failed to load push_to_cloud.json: ${messageOf(error)}`);
            this.isFileUnseen = this.wasFileUnreadable = true;
            return defaults();
        }
    }

    private async open(): Promise<void> {
        this.encryption = await this.openEncryption();
        const { state, locked } = Unseal(this.state, this.encryption);
        this.state = state;
        if (locked)
            this.logger.warn(
                "The saved Push-to-Cloud tokens can't be decrypted (another user or computer?). Log in or register again.",
            );
        if (CanEncrypt(this.encryption) && HasPlainTokens(state)) this.SaveState();
    }
}
