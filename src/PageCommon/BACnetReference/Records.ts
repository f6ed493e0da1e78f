/** The data files of the BACnet reference, which the build writes, and the lookups in them that several windows need. */

export interface ReferencePage {
    id: string;
    /** The page's address: "objects/analog-input.md". */
    path: string;
    title: string;
    kind: string;
    /** One paragraph of plain text. */
    description: string;
    aliases?: readonly string[];
    objectType?: number;
    propertyIdentifier?: number;
    datatype?: string;
    /** On an object type's page: what a property means there, by its identifier. */
    propertyDescriptions?: Readonly<Record<string, string>>;
    /** The ids of the page's headings. */
    anchors?: readonly string[];
}

export interface PropertyFacts {
    name: string;
    datatype: string;
    conformance: string;
}

export interface ReferenceManifest {
    schemaVersion?: number;
    /** The edition of ASHRAE 135 that the content follows. */
    standard?: string;
    stackRevision?: string | null;
    pages: readonly ReferencePage[];
    /** "objectType:0", "propertyIdentifier:85" or "objectType:0/propertyIdentifier:85" to a page and its heading. */
    context: Readonly<Record<string, string>>;
    /** By object type and property identifier. */
    objectProperties?: Readonly<Record<string, Readonly<Record<string, PropertyFacts>>>>;
    /** Datatype to its page. */
    types?: Readonly<Record<string, string>>;
}

export interface ReferenceSearchIndex {
    schemaVersion?: number;
    /** By path; without Markdown. */
    pages: Readonly<Record<string, { headings: readonly string[]; text: string }>>;
}

/** The system's own help pages, which are not in the manifest. */
export interface HelpSearchIndex {
    pages: readonly ReferencePage[];
    index: ReferenceSearchIndex;
}

export interface ReferenceTarget {
    path: string;
    /** The id of a heading; empty for the top of the page. */
    anchor: string;
}

export const REFERENCE_HOME = 'index.md';

export const KIND_LABELS: Readonly<Record<string, string>> = {
    bibb: 'BIBB',
    concept: 'Concept',
    datatype: 'Datatype',
    'brindor-help': 'Brindor help',
    enumeration: 'Enumeration',
    index: 'Section',
    object: 'Object type',
    profile: 'Device profile',
    property: 'Property',
    service: 'Service',
};

export const ReferenceKindLabel = (kind: string): string => (Object.hasOwn(KIND_LABELS, kind) ? KIND_LABELS[kind]! : kind);

/** A heading's id. Equal headings get equal ids. */
export const SlugifyHeading = (text: string): string =>
    text
        .toLowerCase()
        .trim()
        .replace(/[^\p{L}\p{N}\s_-]/gu, '')
        .replace(/\s/g, '-');

export const PageByPath = (manifest: ReferenceManifest, path: string): ReferencePage | undefined =>
    manifest.pages.find(page => page.path === path);

export function ToTarget(value: string): ReferenceTarget {
    const [path = '', anchor = ''] = value.split('#');
    return { path, anchor };
}
