/** Where plain title case differs from the standard's spelling. In this order: "Fd Bbmd" before "Bbmd". */
const BACNET_NAME_FIXES = Object.entries({
    Datetime: 'DateTime',
    Datepattern: 'DatePattern',
    Timepattern: 'TimePattern',
    Characterstring: 'CharacterString',
    Octetstring: 'OctetString',
    Bitstring: 'BitString',
    'Multi State': 'Multi-state',
    'Fd Bbmd': 'FD BBMD',
    Bbmd: 'BBMD',
    Cov: 'COV',
    Apdu: 'APDU',
    Npdu: 'NPDU',
    Ip: 'IP',
    Mstp: 'MS/TP',
    Utc: 'UTC',
    Id: 'ID',
    Coldstart: 'Cold Start',
    Warmstart: 'Warm Start',
    Offnormal: 'Off-normal',
}).map(([found, spelling]) => [new RegExp(`\\b${found}\\b`, 'g'), spelling] as const);

/** "multi-state-value" reads "Multi-state Value". */
export function FormatBACnetName(name?: string | null): string {
    const titled = (name ?? '').replace(/[-_]/g, ' ').replace(/\b\w/g, first => first.toUpperCase());
    return BACNET_NAME_FIXES.reduce((text, [found, spelling]) => text.replace(found, spelling), titled);
}
