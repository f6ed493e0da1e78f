/** The version table as the About page shows it, and as users paste it into support requests. */

const APPLICATION_NAME = 'Quorvane BACnet Brindor';

/**
 * Both forms of the version table read their values here, so they cannot differ in names or
 * fallbacks. The protocol revision is the exception without a fallback: it loses its question
 * mark, and stays undefined when missing or becomes empty when it was only that mark.
 */
function read(table: Record<string, string>) {
    // An empty entry counts as missing too, which is why this is not a check for undefined alone.
    const entry = (name: string) => table[name] || 'unknown';
    return {
        version: entry('QRV BACnet Brindor Version'),
        buildDate: entry('Build Date'),
        environment: entry('Environment'),
        stack: entry('QRV BACnet Stack Version'),
        revision: table['BACnet Protocol Revision']?.replace('?', ''),
        cloudLibrary: entry('Quorvane Cloud Library Version'),
        system: {
            Platform: entry('Platform'),
            Architecture: entry('Architecture'),
            'Node.js': entry('Node.js Version'),
            Browser: entry('Browser Version'),
        },
    };
}

/**
 * Drops pairs without a value. Whatever came through entry() has at least 'unknown' and stays, so
 * this concerns the protocol revision, the capabilities and the macros.
 */
const known = (values: Record<string, string | undefined>) => Object.entries(values).filter(([, value]) => value);

/**
 * Gives pairs of label and value in the order written here, with the system's entries last.
 * Without a revision that pair is absent rather than marked as unknown.
 */
export function VersionChips(table: Record<string, string>) {
    const { version, buildDate, environment, stack, revision, cloudLibrary, system } = read(table);
    return known({
        Name: APPLICATION_NAME,
        Version: version,
        Build: buildDate,
        Environment: environment,
        'BACnet Stack': stack,
        'BACnet Protocol Revision': revision,
        'Quorvane Cloud Library': cloudLibrary,
        ...system,
    });
}

/**
 * Capabilities and macros are read straight from the table and appear in this text only, not among
 * the chips.
 */
export function BuildVersionInformationText(table: Record<string, string>): string {
    const { version, buildDate, environment, stack, revision, cloudLibrary, system } = read(table);
    const blocks = {
        'Version Information': {},
        Application: {
            'Application Name': APPLICATION_NAME,
            Version: version,
            'Build Date': buildDate,
            Environment: environment,
        },
        'BACnet Stack Library': {
            'Library Version': stack,
            'Protocol Revision': revision,
            Capabilities: table['Stack Capabilities'],
            Macros: table['Stack Macros'],
        },
        'Quorvane Cloud Library': { 'Library Version': cloudLibrary },
        'System Information': system,
    };
    // Each block is its title followed by lines such as 'Platform: linux', with an empty line
    // between blocks. The first block has no values and so leaves just its title, as the heading
    // of the whole text.
    return Object.entries(blocks)
        .map(([title, values]) => [title, ...known(values).map(line => line.join(': '))].join('\n'))
        .join('\n\n');
}
