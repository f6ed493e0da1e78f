/** The shorthand in which the catalogue writes its pages: one function for each kind of message. */
import { TASK_ACTIONS } from '../../../../Common/TaskActions';
import { createCommandDefinition, type ActionConstant, type CommandDefinition, type ParameterSection } from '../Definitions';
import { BBMD_ADDRESS_OVERRIDES } from './Blocks';
import { SHARED } from './Shared';
import { TEST_TOOL_PAGES } from './TestToolPages';

/**
 * The sections are left out because the page functions take them as an argument of their own and
 * put the envelope's sections in front.
 */
export type More = Partial<Omit<CommandDefinition, 'sections'>>;
type Heading = [name: string, title: string, serviceName: string];
/**
 * A page before it has its category, which Category adds.
 */
type Draft = More & Pick<CommandDefinition, 'name' | 'title' | 'sections'>;

/** Most pages are named after their action. */
const actionNamed = (name: string) =>
    (Object.keys(TASK_ACTIONS) as ActionConstant[]).find(constant => TASK_ACTIONS[constant] === `bacnetClient:${name}`) ?? null;

/**
 * Fixes what a kind of message has in common, then makes a draft for each page. Later spreads win:
 * derived values, then the kind's base, then the page's own settings. Nested objects aren't
 * merged, so a page's fieldOverrides replace those of its kind entirely. Only the keys of the
 * sections are kept. A page with a custom component gets no derived event or adapter; for others
 * the event is null if no action bears the page's name.
 */
const kind =
    (first: readonly ParameterSection[], base: More) =>
    (
        [name, title, serviceName]: Heading,
        description: string,
        sections: readonly ParameterSection[] = [],
        more: More = {},
    ): Draft => ({
        name,
        title,
        serviceName,
        description,
        sections: [...first, ...sections].map(({ key }) => key),
        requiresTestTool: TEST_TOOL_PAGES.includes(name),
        ...(!more.customPageComponent && { backendEvent: actionNamed(name), payloadAdapter: 'directParameters' }),
        ...base,
        ...more,
    });

const envelope = [SHARED.NETWORK_TARGET, SHARED.NPDU_ROUTING];
const confirmedEnvelope = [...envelope, SHARED.CONFIRMED_APDU];
/**
 * The reply is a default for services that only acknowledge. Pages that return data, such as Read
 * Range, override it.
 */
const acknowledged: More = { isConfirmedRequest: true, reply: 'Simple-ACK' };

export const confirmed = kind(confirmedEnvelope, acknowledged);
export const unconfirmed = kind(envelope, { reply: 'None' });
export const networkLayer = kind(envelope, { reply: 'None', messageType: 'Network layer' });
export const withoutEnvelope = kind([], {});
export const bvll = kind(envelope, {
    reply: 'BVLC-Result',
    messageType: 'BVLL',
    unicastOnly: true,
    lockedNetworkType: 'IP',
    fieldOverrides: BBMD_ADDRESS_OVERRIDES,
});

/**
 * These pages share one event, so their names needn't match an action. Being part of the base,
 * requiresTestTool: true also overrides the lookup in TEST_TOOL_PAGES.
 */
const write = kind([...confirmedEnvelope, SHARED.CONSTRUCTED_WRITE_TARGET], {
    ...acknowledged,
    backendEvent: 'EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_CONSTRUCTED',
    payloadAdapter: 'constructedWrite',
    requiresTestTool: true,
});

/**
 * The third text of the heading is the value type here and not the service name as in the other
 * functions.
 */
export const constructedWrite = (
    [name, title, constructedValueType]: [string, string, string],
    description: string,
    section: ParameterSection,
    more: More,
) => write([name, title, 'WriteProperty'], description, [section], { constructedValueType, ...more });

/**
 * Only fills in starting values and locks nothing. A page that must keep its target also needs
 * overrides for those fields.
 */
export const target = (objectType: number, propertyIdentifier: number): More => ({
    defaultParameters: { objectType, propertyIdentifier },
});

/** The two pages of a service that has a confirmed and an unconfirmed form. */
export const bothForms = (
    [name, title]: [string, string],
    description: string,
    sections: readonly ParameterSection[],
    more: More = {},
) => [
    confirmed(
        [`SendConfirmed${name}`, `Confirmed ${title}`, `Confirmed${name}`],
        `${description} The receiver must answer.`,
        sections,
        more,
    ),
    unconfirmed(
        [`SendUnconfirmed${name}`, `Unconfirmed ${title}`, `Unconfirmed${name}`],
        `${description} Nothing answers, and it may be broadcast.`,
        sections,
        more,
    ),
];

/**
 * The category is laid over the draft last, so it wins over one that a draft may carry.
 */
export const Category = (category: string, drafts: Draft[]): CommandDefinition[] =>
    drafts.map(draft => createCommandDefinition({ ...draft, category }));
