/*
 * Makes the pages on topics, services and commands, and an index of the commands. Topics come from
 * written files that are checked against a fixed list, services from the values of an enumeration,
 * and commands from the definitions the program itself uses. Services and commands find each other
 * by comparing names passed through letters, so that their pages link both ways. While the command
 * pages are made, labels without an explanation gather in one set, which becomes holes only after
 * the last page.
 */
import { BRINDOR_HELP_PREFIX } from '../../src/PageCommon/HelpContent';
import {
    BACNET_COMMAND_DEFINITIONS,
    COMMAND_CATEGORY_ORDER,
    GetCommandClause,
    GetFieldHelpText,
    GetParameterSectionsForCommand,
    type CommandDefinition,
    type FieldDefinition,
} from '../../src/Frontend/Common/Commands';
import { summaryOf, type Draft, type Entries, type Findings } from './Draft';
import { ENUMERATIONS } from './Facts';
import { letters, ServiceTitle } from './Names';
import { JoinText, SectionText, TakeList, type Entry } from './Prose';

/** The pages that are written whole, and those on services and commands. */

/** The pages that there must be, by folder. */
export const TOPICS = {
    concepts: `priority-array-and-commands change-of-value intrinsic-reporting algorithmic-reporting event-notification trending
        scheduling device-restart clocks backup-and-restore routing bacnet-ip ms-tp bacnet-sc
        special-property-identifiers removed-properties network-security`,
    bibbs: 'how-to-read-a-pics data-sharing alarm-and-event scheduling trending device-management network-management',
    profiles: 'b-aws b-ows b-od b-bc b-aac b-asc b-sa b-ss b-rtr b-gw b-bbmd b-schub',
    'help/concepts': `AddressingADevice BbmdsAndForeignDevices BroadcastVsUnicast ConfirmedVsUnconfirmed ConnectingToANetwork Glossary
        InvokeIdsTimeoutsRetries NetworksRoutersDnetDadr ObjectAndPropertyIdentifiers PasswordsInBacnet
        PriorityArrayAndRelinquish Reports SegmentationAndMaxApdu SilentDevices TestToolBuild VirtualDevices
        WhoWritesAValue`,
} as const;
type TopicFolder = keyof typeof TOPICS;

/**
 * Keyed by TopicFolder, so that a folder added to TOPICS doesn't compile until it has a kind here.
 */
const KINDS: Readonly<Record<TopicFolder, string>> = {
    concepts: 'concept',
    bibbs: 'bibb',
    profiles: 'profile',
    'help/concepts': 'brindor-help',
};

/**
 * For help/commands the leading help/ gives way to the prefix, which leaves the prefix, commands/
 * and the name; bibbs with trending simply becomes bibbs/trending.md.
 */
export const addressOf = (folder: string, name: string): string =>
    `${folder.startsWith('help') ? BRINDOR_HELP_PREFIX + folder.slice('help/'.length) : folder}/${name}.md`;

export function TopicPages(folder: TopicFolder, files: ReadonlyMap<string, Entry[]>, findings: Findings): Draft[] {
    // The lists run over several indented lines, so they are split at any run of white space and
    // not at single spaces.
    const expected = TOPICS[folder].split(/\s+/);
    // A missing file, one without an entry and one whose entry has no text are all holes. Files
    // that nobody expects aren't reported and still get a page below.
    findings.holes.push(...expected.filter(name => !files.get(name)?.[0]?.text).map(name => `${folder}/${name}`));
    return [...files].flatMap(([name, [entry, ...more]]) => {
        // A file must hold exactly one entry; with none or several it is reported and gives no
        // page. An expected file without an entry therefore appears among both the holes and the
        // faults.
        if (!entry || more.length > 0) {
            findings.faults.push(`${folder}/${name}.md: a page has one heading of level one`);
            return [];
        }
        return {
            path: addressOf(folder, name),
            title: entry.key,
            kind: KINDS[folder],
            aliases: entry.aliases,
            summary: summaryOf(entry),
            text: JoinText(`# ${entry.key}`, entry.text, ...entry.sections.map(SectionText)),
        };
    });
}

const commandLink = ({ name }: CommandDefinition) => `[[help/commands/${name}]]`;
const servicesOf = ({ serviceName }: CommandDefinition) => serviceName.split(', ').map(letters);
/**
 * Read as the module loads, so ENUMERATIONS must hold this enumeration by then.
 */
const SERVICES = Object.values(ENUMERATIONS.get('BACnetServicesSupported')!.names);

/**
 * These pages share the folder concepts with those of TopicPages, so a topic there must not bear
 * the name of a service.
 */
export function ServicePages(entries: Entries): Draft[] {
    return SERVICES.map(name => {
        const entry = entries.take(name);
        const title = ServiceTitle(name);
        // A command may send several services, named in one string with a comma and a space
        // between them; it is listed on the page of each.
        const commands = BACNET_COMMAND_DEFINITIONS.filter(command => servicesOf(command).includes(letters(name)));
        return {
            path: `concepts/${name}.md`,
            title,
            kind: 'service',
            aliases: [name.replaceAll('-', ' '), ...entry.aliases],
            summary: summaryOf(entry),
            text: JoinText(
                `# ${title}`,
                entry.text,
                ...entry.sections.map(SectionText),
                commands.length > 0 && JoinText('## In the Brindor', `Sent by ${commands.map(commandLink).join(', ')}.`),
            ),
        };
    });
}

/**
 * Goes down into the items of a field at any depth. An empty label is dropped, but the labels of
 * its items are kept.
 */
const labelsOf = (fields: readonly FieldDefinition[]): string[] =>
    fields.flatMap(({ label, itemFields }) => [label, ...labelsOf(itemFields ?? [])]).filter(Boolean);
const labelsOfCommand = ({ name }: CommandDefinition) =>
    new Set(GetParameterSectionsForCommand(name).flatMap(({ fields }) => labelsOf(fields)));

/** `shared` has sentences for fields that stand on many pages. */
function parameters(command: CommandDefinition, entry: Entry, shared: ReadonlyMap<string, string>, unsaid: Set<string>): string {
    const sections = GetParameterSectionsForCommand(command.name);
    const labels = labelsOfCommand(command);
    const written = entry.sections.find(({ heading }) => heading === 'Parameters')?.text ?? '';
    // Only this command's labels are taken out of the section; whatever else it says stays in rest
    // and stands before the lists.
    const { named, rest } = TakeList(written, name => labels.has(name));

    const line = (field: FieldDefinition, depth: number): string[] => {
        const { label, itemFields } = field;
        // A field without a label gets no line of its own, and its items move up to its depth.
        if (!label) return (itemFields ?? []).flatMap(item => line(item, depth));
        // The entry's own words come first. The shared sentence is asked for only where the field
        // has no help text, so it never adds to one.
        const more = named.get(label) ?? (field.helpText ? undefined : shared.get(label));
        if (!field.helpText && !more) unsaid.add(label);
        // With help text, the entry's words follow it as a further sentence. Without it, they go
        // in as the help text, and the last part is then empty, so that they aren't said twice.
        const text = [GetFieldHelpText({ ...field, helpText: field.helpText || (more ?? '') }), field.helpText && more]
            .filter(Boolean)
            .join(' ');
        const own = `${'    '.repeat(depth)}- **${label}**${text && `: ${text}`}`;
        return [own, ...(itemFields ?? []).flatMap(item => line(item, depth + 1))];
    };
    const lists = sections.map(({ label, description, fields }) =>
        JoinText(sections.length > 1 && label && `### ${label}`, description, fields.flatMap(field => line(field, 0)).join('\n')),
    );
    const text = JoinText(rest, ...lists);
    return text && JoinText('## Parameters', text);
}

export function CommandPages(entries: Entries, fields: Entry | undefined, findings: Findings): Draft[] {
    // Labels of all commands count, since the shared sentences serve every page.
    const allLabels = new Set(BACNET_COMMAND_DEFINITIONS.flatMap(command => [...labelsOfCommand(command)]));
    const { named: shared } = TakeList(fields?.text ?? '', name => allLabels.has(name));
    const unsaid = new Set<string>();
    const pages = BACNET_COMMAND_DEFINITIONS.map(command => {
        const entry = entries.take(command.name);
        const services = SERVICES.filter(name => servicesOf(command).includes(letters(name)));
        const clause = GetCommandClause(command.name);
        // Summary and text fall back on the program's own descriptions, also where the entry's are
        // empty, so a command without written text causes no hole here.
        return {
            path: addressOf('help/commands', command.name),
            title: command.title,
            kind: 'brindor-help',
            aliases: entry.aliases,
            summary: summaryOf(entry) || command.description,
            text: JoinText(
                `# ${command.title}`,
                entry.text || command.longDescription || command.description,
                parameters(command, entry, shared, unsaid),
                ...entry.sections.filter(({ heading }) => heading !== 'Parameters').map(SectionText),
                command.requiresTestTool && 'Only in the edition for tests: see [[help/concepts/TestToolBuild]].',
                services.length > 0 && `Service: ${services.map(name => `[[concepts/${name}]]`).join(', ')}.`,
                clause && `Defined in ASHRAE ${clause}.`,
            ),
        };
    });
    // Has to come after the pages, which fill the set. A label that lacks words on five pages is
    // still one hole.
    findings.holes.push(...[...unsaid].sort().map(label => `help/fields: ${label}`));
    return pages;
}

/** The help's commands under the headings of the commands window. */
export const CommandIndex = (): string =>
    JoinText(
        ...COMMAND_CATEGORY_ORDER.map(category => {
            // Within a category the order is that of the definitions. A command shows up only if
            // its category is in COMMAND_CATEGORY_ORDER, and a category without commands gets no
            // heading.
            const commands = BACNET_COMMAND_DEFINITIONS.filter(command => command.category === category);
            return commands.length > 0 && JoinText(`### ${category}`, commands.map(one => `- ${commandLink(one)}`).join('\n'));
        }),
    );
