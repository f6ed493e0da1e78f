/*
 * Turns a BACnet identifier with hyphens or underscores into a title for display, and a missing
 * name into the empty text.
 */
import { SpellAbbreviations } from '../../../Common/TextTransforms';

/** Where plain title case differs from the standard's spelling. */
const BACNET_NAME_FIXES = Object.entries({
    Datetime: 'DateTime',
    Datepattern: 'DatePattern',
    Timepattern: 'TimePattern',
    Characterstring: 'CharacterString',
    Octetstring: 'OctetString',
    Bitstring: 'BitString',
    'Multi State': 'Multi-state',
    Coldstart: 'Cold Start',
    Warmstart: 'Warm Start',
    Offnormal: 'Off-normal',
}).map(([found, spelling]) => [new RegExp(`\\b${found}\\b`, 'g'), spelling] as const);

/** "multi-state-value" reads "Multi-state Value". */
export function FormatBACnetName(name?: string | null): string {
    const titled = (name ?? '').replace(/[-_]/g, ' ').replace(/\b\w/g, first => first.toUpperCase());
    // The fixes run last because they look for capitalized words: "multi state" has to be "Multi
    // State" before it can become "Multi-state".
    return BACNET_NAME_FIXES.reduce((text, [found, spelling]) => text.replace(found, spelling), SpellAbbreviations(titled));
}
