import names from './VendorNames.json';

/** Organisations by the vendor identifier that ASHRAE gave them. Numbers that aren't listed show as they are. */
const VENDOR_NAMES: Readonly<Partial<Record<number, string>>> = names;

export const defaultBACnetVendorIdentifier = { en: { 'vendor-identifier': VENDOR_NAMES } };
