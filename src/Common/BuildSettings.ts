/**
 * What whoever ships the program decides when it is built, by environment variables or a ".env.production.local" file.
 * The defaults are for trials: they name no real service. Secrets stand apart, in Host/BuildSecrets, out of reach of the pages.
 * Each variable is named in full here: reading `import.meta.env` as a whole would copy all of them into every page.
 */
import { version } from '../../package.json';

/**
 * The range that keeps the suggested device instances, the identifier times 10000 and up, within BACnet's 22 bits
 * and apart from the program's own device.
 */
export function ReadVendorIdentifier(text: string | undefined): number {
    const identifier = Number(text || 343);
    if (Number.isInteger(identifier) && identifier >= 100 && identifier <= 418) return identifier;
    throw new Error(`VITE_VENDOR_IDENTIFIER must be a whole number from 100 to 418, not "${text}".`);
}

/** For trials only: ship the program with an identifier that ASHRAE assigned to you. */
export const VENDOR_IDENTIFIER = ReadVendorIdentifier(import.meta.env.VITE_VENDOR_IDENTIFIER as string | undefined);

/** What users take by convention. It is only ever suggested, so that two installations never come up as the same device. */
export const DEFAULT_BRINDOR_DEVICE_INSTANCE = VENDOR_IDENTIFIER * 1000 + 99;
export const VENDOR_NAME: string = import.meta.env.VITE_VENDOR_NAME || 'Quorvane';

export const APP_VERSION = version;
export const BUILD_NUMBER: string = import.meta.env.VITE_BUILD_NUMBER || '0';
/** As shown to the user and by the hosted devices. */
export const FULL_VERSION = `${APP_VERSION}.${BUILD_NUMBER}`;
/** Year-month-day; empty when none was recorded. */
export const BUILD_DATE: string = import.meta.env.VITE_BUILD_DATE || '';
export const IS_PRERELEASE = import.meta.env.VITE_IS_PRERELEASE === 'true';
/** One debug line for every property that the stack reads from or writes to a hosted device. */
export const SETTING_SERVER_DEBUG_MESSAGES_ENABLED = import.meta.env.VITE_SERVER_DEBUG_MESSAGES === 'true';

export const DEFAULT_UPDATE_BASE_URL: string = import.meta.env.VITE_UPDATE_BASE_URL || 'https://updates.quorvane.invalid';
/** Download links on it and on its subdomains are accepted. */
export const TRUSTED_DOWNLOAD_DOMAIN: string = import.meta.env.VITE_TRUSTED_DOWNLOAD_DOMAIN || 'quorvane.invalid';
/** The publisher that signs the Windows installers. */
export const WINDOWS_SIGNER_SUBJECT: string = import.meta.env.VITE_WINDOWS_SIGNER_SUBJECT || 'Quorvane';
/** The name by which the maker's services know the program. */
export const DEFAULT_CLOUDFLARE_APP_NAME: string = import.meta.env.VITE_SERVICE_APP_NAME || 'quorvane-bacnet-brindor';
export const DEFAULT_FEEDBACK_URL: string = import.meta.env.VITE_FEEDBACK_URL || `${DEFAULT_UPDATE_BASE_URL}/feedback`;
export const DEFAULT_TELEMETRY_URL: string = import.meta.env.VITE_TELEMETRY_URL || `${DEFAULT_UPDATE_BASE_URL}/telemetry`;

/** The cloud service: the API that takes the pushes, and the web site that shows them. */
export const CLOUD_API_BASE_URL: string = import.meta.env.VITE_CLOUD_API_BASE_URL || 'https://cloud-api.quorvane.invalid';
export const CLOUD_SITE_BASE_URL: string = import.meta.env.VITE_CLOUD_SITE_BASE_URL || 'https://cloud.quorvane.invalid';

export const DEFAULT_FEEDBACK_EMAIL: string = import.meta.env.VITE_FEEDBACK_EMAIL || 'support@quorvane.invalid';
export const CONTACT_US_URL: string = import.meta.env.VITE_CONTACT_US_URL || 'https://www.quorvane.invalid/contact';
/** In international form, for its "tel:" link. */
export const SUPPORT_PHONE: string = import.meta.env.VITE_SUPPORT_PHONE || '+1 202 555 0100';
/** The maker's online store, named where an update has no download link. */
export const STORE_HOST: string = import.meta.env.VITE_STORE_HOST || 'store.quorvane.invalid';
export const PRODUCT_PAGE_URL: string = import.meta.env.VITE_PRODUCT_PAGE_URL || `https://${STORE_HOST}/bacnet-brindor`;
