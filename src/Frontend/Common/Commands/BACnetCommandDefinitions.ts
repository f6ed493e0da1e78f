/** The catalogue, joined from its families, and the ways to look into it. */
import * as Advanced from './Catalogue/Advanced';
import * as Alarms from './Catalogue/Alarms';
import * as ChangeOfValue from './Catalogue/ChangeOfValue';
import CommandClauses from './Catalogue/CommandClauses.json';
import * as DeviceControl from './Catalogue/DeviceControl';
import * as Discovery from './Catalogue/Discovery';
import * as EventEnrollment from './Catalogue/EventEnrollment';
import * as Lighting from './Catalogue/Lighting';
import * as Objects from './Catalogue/Objects';
import * as PropertyAccess from './Catalogue/PropertyAccess';
import * as Routing from './Catalogue/Routing';
import * as Scheduling from './Catalogue/Scheduling';
import { SHARED } from './Catalogue/Shared';
import type { CommandForm } from './Conditions';
import { COMMAND_CATEGORY_ORDER, Frozen, PlainCopy } from './Definitions';
import type { CommandDefinition, FieldOverrides, PageField, ParameterSection } from './Definitions';

const families = [
    Discovery,
    PropertyAccess,
    ChangeOfValue,
    Routing,
    Objects,
    Alarms,
    EventEnrollment,
    Lighting,
    Scheduling,
    DeviceControl,
    Advanced,
];

export const PARAMETER_SECTIONS: typeof SHARED & Readonly<Record<string, ParameterSection>> = Frozen({
    ...SHARED,
    ...Object.fromEntries(families.flatMap(({ sections }) => Object.entries<ParameterSection>(sections))),
});

/** Without a prototype, so that no name from a file finds anything but its record. */
const indexBy = <Item>(items: readonly Item[], keyOf: (item: Item) => string): Readonly<Record<string, Item>> =>
    Object.freeze(Object.assign(Object.create(null) as object, Object.fromEntries(items.map(item => [keyOf(item), item]))));

export const SECTION_KEYS = indexBy(Object.values(PARAMETER_SECTIONS), ({ key }) => key);

const pages = families.flatMap(family => family.pages);
export const BACNET_COMMAND_DEFINITIONS: readonly CommandDefinition[] = Frozen(
    COMMAND_CATEGORY_ORDER.flatMap(category => pages.filter(page => page.category === category)),
);
export const BACNET_COMMAND_DEFINITIONS_BY_NAME = indexBy(BACNET_COMMAND_DEFINITIONS, ({ name }) => name);

export const GetBACnetCommandDefinitions = (): CommandDefinition[] => [...BACNET_COMMAND_DEFINITIONS];
export const GetBACnetCommandDefinition = (name: string): CommandDefinition | null =>
    BACNET_COMMAND_DEFINITIONS_BY_NAME[name] ?? null;
export const GetParameterSection = (key: string): ParameterSection | null => SECTION_KEYS[key] ?? null;

const clauses = new Map(Object.entries(CommandClauses));
/** Where the standard defines the page's message, as "135-2024 15.5.1". */
export const GetCommandClause = (name: string): string | undefined => clauses.get(name);

/** A section that nothing overrides stays the same record, so that a view keyed by it is kept from page to page. */
export function ApplyFieldOverrides(sections: readonly ParameterSection[], overrides: FieldOverrides): ParameterSection[] {
    return sections.flatMap(section => {
        if (!section.fields.some(({ key }) => overrides[key])) return section;
        const fields = section.fields
            .filter(({ key }) => !overrides[key]?.hidden)
            .map(field => ({ ...field, ...overrides[field.key] }));
        return fields.length > 0 ? { ...section, fields } : [];
    });
}

const sectionsOfPage = new Map<CommandDefinition, readonly ParameterSection[]>();

export function GetParameterSectionsForCommand(name: string): readonly ParameterSection[] {
    const page = GetBACnetCommandDefinition(name);
    if (!page) return [];
    const sections =
        sectionsOfPage.get(page) ??
        Frozen(
            ApplyFieldOverrides(
                page.sections.flatMap(key => GetParameterSection(key) ?? []),
                page.fieldOverrides,
            ),
        );
    sectionsOfPage.set(page, sections);
    return sections;
}

export const GetFieldDefinitionsForCommand = (name: string): PageField[] =>
    GetParameterSectionsForCommand(name).flatMap(({ key, label, fields }) =>
        fields.map(field => ({ ...field, sectionKey: key, sectionLabel: label })),
    );

/** Our own device is still its placeholder here. */
export function BuildDefaultParametersForCommand(name: string, overrides: Readonly<CommandForm> = {}): CommandForm {
    const defaults = Object.fromEntries(GetFieldDefinitionsForCommand(name).map(({ key, defaultValue }) => [key, defaultValue]));
    return { ...PlainCopy({ ...defaults, ...GetBACnetCommandDefinition(name)?.defaultParameters }), ...overrides };
}

/** A stack that hasn't said counts as able: locking a page on a guess is the worse failure. */
export const IsCommandAvailableInBuild = (
    page: CommandDefinition | null | undefined,
    isTestToolBuild?: boolean | null,
): boolean => !page?.requiresTestTool || isTestToolBuild !== false;
