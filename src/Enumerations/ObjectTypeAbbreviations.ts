/** As drawings and point lists write the common object types, by the standard's name. */
export const OBJECT_TYPE_ABBREVIATIONS: ReadonlyMap<string, string> = new Map([
    ['analog-input', 'AI'],
    ['analog-output', 'AO'],
    ['analog-value', 'AV'],
    ['binary-input', 'BI'],
    ['binary-output', 'BO'],
    ['binary-value', 'BV'],
    ['multi-state-input', 'MSI'],
    ['multi-state-output', 'MSO'],
    ['multi-state-value', 'MSV'],
    ['device', 'D'],
    ['network-port', 'NP'],
]);
