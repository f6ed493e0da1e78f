/*
 * Turns an object type and a property identifier into a short help text and the page to open for
 * more. ResolvePropertyHelp tries its sources from the most specific to the least, and the first
 * that fits wins: the object type's own description, the property's page, the special and removed
 * identifiers, the vendor range, and last a pointer to the home page. The constant tables fill in
 * what the manifest doesn't list, but they count only if the manifest has the page they lead to.
 * Nothing is loaded or stored here; without a manifest the answer is null.
 */
import { PageByPath, REFERENCE_HOME, ToTarget, type ReferenceManifest, type ReferenceTarget } from './Records';

/** The short help of the main window's property list: what the reference says of an object type, and of a property on it. */

export interface DatatypePart {
    text: string;
    /** The datatype's page. */
    path: string | null;
}

export type PropertyHelpKind = 'object-specific' | 'generic' | 'special' | 'removed' | 'not-standard' | 'no-page';

/**
 * Only the kind 'not-standard' comes without a target.
 */
export interface PropertyHelp {
    kind: PropertyHelpKind;
    title: string;
    description: string;
    /** What "More information" opens. */
    target: ReferenceTarget | null;
    /**
     * Joined in order, the texts give the whole datatype again. Empty if no datatype is known.
     */
    datatypeParts: DatatypePart[];
}

export interface ObjectHelp {
    title: string;
    description: string;
    target: ReferenceTarget;
}

/** Standard identifiers lie below and above. */
export const FIRST_VENDOR_PROPERTY = 512;
/**
 * Belongs to the range itself. It is 2^22 − 1, the largest number that fits in 22 bits.
 */
export const LAST_VENDOR_PROPERTY = 4194303;

export const NOT_STANDARD_TEXT = 'This property is not part of standard BACnet, so the reference has no page for it.';
export const NO_PAGE_TEXT = 'The BACnet Reference has no page for this property yet.';

export const SPECIAL_PROPERTIES_PAGE = 'concepts/special-property-identifiers.md';
export const REMOVED_PROPERTIES_PAGE = 'concepts/removed-properties.md';
export const REMOVED_PROPERTIES_ANCHOR = 'the-identifiers';
/** Network Security was removed from the standard. */
export const REMOVED_OBJECT_TYPES_PAGES: Readonly<Record<string, string>> = { 38: 'concepts/network-security.md' };

/** They select properties and name none. */
export const SPECIAL_PROPERTIES: Readonly<Record<string, readonly [name: string, selects: string]>> = {
    8: ['ALL', 'every property the object has, including proprietary ones'],
    105: ['REQUIRED', 'only the standard properties the object type requires'],
    80: ['OPTIONAL', 'only the optional standard properties this object actually has'],
};

/**
 * By identifier. The name serves as the title unless the manifest has one for the object type, and
 * the second text is set as a full sentence into the description, so it needs its own full stop.
 */
export const REMOVED_PROPERTIES: Readonly<Record<string, readonly [name: string, history: string]>> = {
    18: ['Property 18', 'The property identifier list marks it as deleted, with no former name.'],
    55: ['list-of-session-keys', 'It was removed from BACnet in protocol revision 11.'],
    89: ['process-identifier', 'It is still listed, but no object type in 135-2024 has a property of this name.'],
    95: ['protocol-conformance-class', 'It was removed from BACnet in protocol revision 2.'],
    101: ['recipient', 'It was a property of the Event Enrollment object, removed in protocol revision 4.'],
    129: ['current-notify-time', 'It was removed from BACnet in protocol revision 3.'],
    138: ['previous-notify-time', 'It was removed from BACnet in protocol revision 3.'],
    284: ['master-exemption', 'It was a property of the Access Credential object, removed in protocol revision 13.'],
    293: ['occupancy-exemption', 'It was removed from BACnet in protocol revision 13.'],
    299: ['passback-exemption', 'It was removed from BACnet in protocol revision 13.'],
};

export const IsVendorPropertyIdentifier = (identifier: number): boolean =>
    identifier >= FIRST_VENDOR_PROPERTY && identifier <= LAST_VENDOR_PROPERTY;

type Types = Readonly<Record<string, string>>;

function partOf(text: string, types: Types): DatatypePart {
    // Drops a range in parentheses for the lookup only: "REAL (0..1)" finds the page of REAL but
    // is still shown with its range. The full text is tried first, so a type listed with its
    // parentheses wins.
    const unconstrained = text.endsWith(')') ? text.replace(/\s*\(.*$/s, '') : text;
    const known = [text, unconstrained].find(name => Object.hasOwn(types, name));
    return { text, path: known === undefined ? null : types[known]! };
}

export function SplitDatatype(datatype: string, types: Types): DatatypePart[] {
    // "BACnetARRAY[7] of REAL" gives "BACnetARRAY", "[7] of " and "REAL". If the pattern doesn't
    // match, all four names are undefined and the text is treated as a single type. The element is
    // not split further.
    const [, container, joint, element] = /^(BACnetARRAY|BACnetLIST)((?:\[[N\d]+\])? of )(.+)$/s.exec(datatype) ?? [];
    if (!container || !joint || !element) return [partOf(datatype, types)];
    return [partOf(container, types), { text: joint, path: null }, partOf(element, types)];
}

export function ResolvePropertyHelp(
    manifest: ReferenceManifest | null,
    objectType: number | string,
    propertyIdentifier: number | string,
): PropertyHelp | null {
    // Leading zeros vanish here, so '087' finds the keys of 87. Only the property is checked for
    // NaN; an unreadable type just misses the entries by type, and the property's general page can
    // still be found.
    const [type, property] = [Number(objectType), Number(propertyIdentifier)];
    // What an I-Am alone tells stands among the properties, but has no number.
    if (!manifest || Number.isNaN(property)) return null;
    const { context, types = {}, objectProperties = {} } = manifest;
    const facts = objectProperties[type]?.[property];
    const genericPath = context[`propertyIdentifier:${property}`];
    // A context entry whose page isn't in the manifest counts as no page at all.
    const generic = genericPath === undefined ? undefined : PageByPath(manifest, genericPath);
    // An empty datatype falls through to the general page as well, which `??` would not do.
    const datatype = facts?.datatype || generic?.datatype;
    const datatypeParts = datatype ? SplitDatatype(datatype, types) : [];
    const name = facts?.name || generic?.title || `Property ${property}`;
    const help = (kind: PropertyHelpKind, title: string, description: string, target: ReferenceTarget | null): PropertyHelp => ({
        kind,
        title,
        description,
        target,
        datatypeParts,
    });

    // Splits "objects/analog-input.md#present_value" into page and heading. The heading is used
    // only if that page also describes the property.
    const specific = ToTarget(context[`objectType:${type}/propertyIdentifier:${property}`] ?? '');
    const objectPage = PageByPath(manifest, specific.path);
    const own = objectPage?.propertyDescriptions?.[property];
    const article = /^[AEIO]/.test(objectPage?.title ?? '') ? 'an' : 'a';
    // Both are needed: a page that merely has a heading for the property leaves the answer to the
    // general page below.
    if (objectPage && own) return help('object-specific', `${name} on ${article} ${objectPage.title}`, own, specific);
    if (generic) return help('generic', generic.title, generic.description, ToTarget(generic.path));

    const special = SPECIAL_PROPERTIES[property];
    // Without the page to link to, the identifier falls through to the checks below.
    if (special && PageByPath(manifest, SPECIAL_PROPERTIES_PAGE)) {
        const [title, selects] = special;
        const text =
            `${title} is not a property that holds a value. In a ReadPropertyMultiple request it selects ${selects}; ` +
            'ReadProperty and WriteProperty refuse it.';
        return help('special', title, text, { path: SPECIAL_PROPERTIES_PAGE, anchor: '' });
    }
    const removed = REMOVED_PROPERTIES[property];
    const removedPage = removed && PageByPath(manifest, REMOVED_PROPERTIES_PAGE);
    if (removedPage) {
        const [formerName, history] = removed;
        const text =
            `Property identifier ${property} (${formerName}) is not a property of any standard object in 135-2024. ${history} ` +
            'Its number stays reserved, so no other property uses it.';
        // The heading is used only if the page lists it; otherwise the link leads to the top of
        // the page.
        const anchor = removedPage.anchors?.includes(REMOVED_PROPERTIES_ANCHOR) ? REMOVED_PROPERTIES_ANCHOR : '';
        return help('removed', facts?.name || formerName, text, { path: REMOVED_PROPERTIES_PAGE, anchor });
    }
    // Comes after the lookups, so a vendor identifier that the manifest does describe still gets
    // its page.
    if (IsVendorPropertyIdentifier(property)) return help('not-standard', name, NOT_STANDARD_TEXT, null);
    return help('no-page', name, NO_PAGE_TEXT, { path: REFERENCE_HOME, anchor: '' });
}

export function ResolveObjectHelp(manifest: ReferenceManifest | null, objectType: number | string): ObjectHelp | null {
    const type = Number(objectType);
    // The manifest goes first; the built-in table only helps with a type that it has no entry for,
    // such as 38.
    const value = manifest?.context[`objectType:${type}`] ?? REMOVED_OBJECT_TYPES_PAGES[type];
    if (!manifest || value === undefined) return null;
    const target = ToTarget(value);
    const page = PageByPath(manifest, target.path);
    // An entry that leads to no page in the manifest gives null, not help with a dead link.
    return page ? { title: page.title, description: page.description, target } : null;
}
