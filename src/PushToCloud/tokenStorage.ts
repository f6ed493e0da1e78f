import type { CloudSite } from '../Common/Records/MainProcess';
import type { Secrets } from '../Platform/Shell';

/** Encryption for this user of this computer. */
export type Encryption = Pick<Secrets, 'available' | 'encrypt' | 'decrypt'>;

export interface SiteRecord extends CloudSite {
    /** Issued once: without it the site can't be pushed to from this computer again. */
    token?: string | null;
    /** As the file has it. In memory only while it can't be decrypted: it is written back for a time when it can. */
    tokenEncrypted?: string;
}

/** What "push_to_cloud.json" holds. */
export interface PushState {
    sessionToken?: string | null;
    sessionTokenEncrypted?: string;
    /** In milliseconds since 1970; null: no known end. */
    sessionExpiresAt: number | null;
    activeSiteId: string | null;
    savedSites: SiteRecord[];
    lastSiteName: string;
    enabledKeys: string[];
    isEnabled: boolean;
}

/** A record, and the field that holds its token; the encrypted one has the same name with "Encrypted" after it. */
type TokenOf<Holder> = Holder extends PushState ? 'sessionToken' : 'token';
type Fields = Record<string, string | null | undefined>;

export const CanEncrypt = (encryption: Encryption | undefined): encryption is Encryption => encryption?.available === true;

export const HasPlainTokens = ({ sessionToken, savedSites }: PushState): boolean =>
    Boolean(sessionToken) || savedSites.some(({ token }) => token);

export const HasEncryptedTokens = ({ sessionTokenEncrypted, savedSites }: PushState): boolean =>
    Boolean(sessionTokenEncrypted) || savedSites.some(({ tokenEncrypted }) => tokenEncrypted);

function sealToken<Holder extends object>(holder: Holder, name: TokenOf<Holder>, encryption: Encryption): Holder {
    const { [name]: token, ...rest } = holder as Fields;
    return { ...rest, ...(token && { [`${name}Encrypted`]: encryption.encrypt(token).toString('base64') }) } as Holder;
}

function unsealToken<Holder extends object>(holder: Holder, name: TokenOf<Holder>, encryption: Encryption | undefined): Holder {
    const { [`${name}Encrypted`]: sealed, ...rest } = holder as Fields;
    if (!sealed) return rest as Holder;
    try {
        if (CanEncrypt(encryption)) return { ...rest, [name]: encryption.decrypt(Buffer.from(sealed, 'base64')) } as Holder;
    } catch {
        // sealed for another user or computer
    }
    return { ...holder, [name]: null };
}

/** The record as the file is to have it: without a plain token wherever the system can encrypt. */
export function Seal(state: PushState, encryption: Encryption | undefined): { data: PushState; encrypted: boolean } {
    if (!CanEncrypt(encryption)) return { data: state, encrypted: false };
    const savedSites = state.savedSites.map(site => sealToken(site, 'token', encryption));
    return { data: { ...sealToken(state, 'sessionToken', encryption), savedSites }, encrypted: true };
}

/** `locked`: some tokens couldn't be decrypted. */
export function Unseal(state: PushState, encryption: Encryption | undefined): { state: PushState; locked: boolean } {
    const savedSites = state.savedSites.map(site => unsealToken(site, 'token', encryption));
    const unsealed = { ...unsealToken(state, 'sessionToken', encryption), savedSites };
    return { state: unsealed, locked: HasEncryptedTokens(unsealed) };
}
