import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { enumerationName } from './Lookup';

/** Where tshark says something else, and why it isn't followed. */
const differences: Record<string, Record<string, number[]>> = {
    BACnetObjectType: { 'taken out of the standard': [38] },
    BACnetPropertyIdentifier: {
        'renamed in 2024': [64, 169, 170, 171, 172],
        'never given out, or taken back before it was used': [18, 194, 198, 199, 200, 201, 216, 217, 466],
        'not the identifier of clause 21': [
            0, 5, 23, 24, 122, 130, 149, 150, 400, 401, 402, 403, 404, 405, 406, 411, 489, 4194311, 4194315,
        ],
    },
    BACnetErrorClass: {},
    BACnetErrorCode: { 'taken back': [33] },
    BACnetAbortReason: {},
    BACnetRejectReason: {},
};
const fields: Record<string, string> = {
    'bacapp.objectType': 'BACnetObjectType',
    'bacapp.property_identifier': 'BACnetPropertyIdentifier',
    'bacapp.error_class': 'BACnetErrorClass',
    'bacapp.error_code': 'BACnetErrorCode',
    'bacapp.abort_reason': 'BACnetAbortReason',
    'bacapp.reject_reason': 'BACnetRejectReason',
};

it('tshark gives the same names to the same numbers', () => {
    const lines = execFileSync('tshark', ['-G', 'values'], { encoding: 'latin1', maxBuffer: 2 ** 28, stdio: 'pipe' }).split('\n');
    const compared = new Set<string>();
    const unexpected: string[] = [];
    for (const line of lines) {
        const [, field = '', value, name = ''] = line.split('\t');
        const table = fields[field];
        if (!table) continue;
        compared.add(table);
        const ours = enumerationName(table, Number(value));
        const theirs = name.toLowerCase().replaceAll(' ', '').replaceAll('_', '-');
        const isKnown = Object.values(differences[table] ?? {}).some(numbers => numbers.includes(Number(value)));
        if (ours !== theirs && !isKnown) unexpected.push(`${table} ${value}: ${ours}, tshark: ${theirs}`);
    }
    expect(unexpected).toEqual([]);
    expect([...compared].toSorted()).toEqual(Object.keys(differences).toSorted());
});
