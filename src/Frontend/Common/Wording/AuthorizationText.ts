/** A Device's authorization properties as words and rows. Of keys and signatures only the length is told. */
import { BitsOf, BooleanOf, ListOf, Member, NumberOf, type PacketNode } from '../../../Common/Packet';
import { DateTimeLabel, Labelled, Text, type MaybeNode } from './BasicLabels';
import { Join } from './Words';

/**
 * EnumLabel reads this and the other enumeration lists by position, so the order is part of the
 * meaning: a word put in between would rename all that follow.
 */
export const AUTHORIZATION_POSTURE = ['Open', 'Proprietary', 'Configured', 'Misconfigured (partial)', 'Misconfigured (total)'];
export const CONSTRAINT_ORIGIN = ['Direct connect', 'Same network', 'Any network'];
export const CONSTRAINT_AUTHENTICATION = ['Certified', 'Secure path', 'Any method'];
/**
 * The position is the bit's index in the Standard bits of a scope. A set bit past the nine shows
 * by number, the first of them as "bit 9".
 */
export const SCOPE_BITS = ['view', 'adjust', 'control', 'override', 'config', 'bind', 'install', 'auth', 'infrastructure'];
export const AUTHORIZATION_DECISION = [
    'Allowed by token',
    'Allowed by local policy',
    'Denied: no token or policy',
    'Denied: not yet valid',
    'Denied: expired',
    'Denied: target device',
    'Denied: target group',
    'Denied: client device',
    'Denied: client method',
    'Denied: scope',
    'Denied: issuer',
    'Denied: revoked',
    'Denied: signature',
    'Denied: other',
];

/**
 * The position of "Configured" in AUTHORIZATION_POSTURE; the two must stay in step.
 */
const CONFIGURED = 2;
/**
 * The keys are the members that StatusView looks up in the status, and their order is the order of
 * its lists.
 */
const EVENT_LISTS = {
    AuthenticationSuccess: 'Authentication successes',
    AuthenticationFailure: 'Authentication failures',
    AuthorizationSuccess: 'Authorization successes',
    AuthorizationFailure: 'Authorization failures',
};

/**
 * An absent member gives empty text, which callers can tell from a number without a word: decision
 * 13 reads "Denied: other", 14 reads "Unknown (14)".
 */
export function EnumLabel(member: MaybeNode, names: readonly string[]): string {
    const number = NumberOf(member);
    return number === undefined ? '' : (names[number] ?? `Unknown (${number})`);
}

/**
 * Compares the number and not the label, so the words can change without changing the verdict.
 */
export const PostureIsGood = (posture: MaybeNode): boolean => NumberOf(posture) === CONFIGURED;

/**
 * Must never put out the octets themselves, since keys and signatures pass through here. A node
 * that is there always gives some text, so "Not set" in ServerRows stands for an absent key only.
 */
const OctetsLabel = (octets: MaybeNode) => (octets ? `${octets._length} bytes` : '');
const deviceLabel = (node: MaybeNode, name: string) => Labelled('Device', Text(node, name));

/**
 * An absent scope gives empty text, while one that is there but grants nothing reads "None".
 */
export function ScopeLabel(scope: MaybeNode): string {
    if (!scope) return '';
    // Unset bits become empty text instead of being filtered out first, because the index has to
    // remain the bit's number. Bits 1, 0, 1 give "view", an empty text and "control".
    const standard = (BitsOf(scope, 'Standard') ?? []).map((isSet, bit) => (isSet ? (SCOPE_BITS[bit] ?? `bit ${bit}`) : ''));
    return Join([...standard, ...ListOf(scope, 'Extended').map(name => Text(name))]) || 'None';
}

/**
 * Origin 1 with authentication 0 gives "Same network" and "Certified".
 */
export const ConstraintLabel = (constraint: MaybeNode): string =>
    Join([
        EnumLabel(Member(constraint, 'Origin'), CONSTRAINT_ORIGIN),
        EnumLabel(Member(constraint, 'Authentication'), CONSTRAINT_AUTHENTICATION),
    ]);

export const ServerRows = (server: PacketNode) => [
    ['Authorization server', deviceLabel(server, 'AuthServer')],
    ['Signing key 1', OctetsLabel(Member(server, 'SigningKey1')) || 'Not set'],
    ['Signing key 2', OctetsLabel(Member(server, 'SigningKey2')) || 'Not set'],
];

/**
 * The device comes first; network and MAC are told only where its label is empty. Whether the
 * client was authenticated is said only beside a device, so an event that falls back to the
 * address doesn't show it.
 */
function ClientLabel(event: PacketNode): string {
    const device = deviceLabel(Member(event, 'Client'), 'Device');
    if (device) return BooleanOf(event, 'Client', 'Authenticated') ? `${device} (authenticated)` : device;
    return Join([
        Labelled('network', Text(event, 'Address', 'NetworkNumber')),
        Labelled('MAC', Text(event, 'Address', 'MacAddress')),
    ]);
}

/** Time, client, decision, details. */
export const EventRows = (list: MaybeNode) =>
    [...ListOf(list, 'AuthorizationEvent'), ...ListOf(list, 'AuthenticationEvent')].map(event => [
        DateTimeLabel(Member(event, 'Timestamp')),
        ClientLabel(event),
        EnumLabel(Member(event, 'Decision'), AUTHORIZATION_DECISION),
        Text(event, 'DecisionDetails'),
    ]);

/**
 * Takes the words and the verdict from the same Posture member, so they can't disagree. Error rows
 * without text and event lists without rows are dropped, so what is left can be drawn without
 * further checks and may be empty.
 */
export const StatusView = (status: PacketNode) => ({
    posture: EnumLabel(Member(status, 'Posture'), AUTHORIZATION_POSTURE),
    good: PostureIsGood(Member(status, 'Posture')),
    errorRows: [
        ['Error', Join([Text(status, 'Error', 'ErrorClass'), Text(status, 'Error', 'ErrorCode')])],
        [
            'Error source',
            Join([Text(status, 'ErrorSource', 'ObjectIdentifier'), Text(status, 'ErrorSource', 'PropertyIdentifier')]),
        ],
        ['Details', Text(status, 'ErrorDetails')],
    ].filter(([, text]) => text),
    lists: Object.entries(EVENT_LISTS)
        .map(([member, title]) => ({ title, rows: EventRows(Member(status, member)) }))
        .filter(({ rows }) => rows.length > 0),
});

/** Clients, scope, constraint, valid from, valid to. */
export const PolicyRows = (policies: PacketNode[]) =>
    policies.map(policy => [
        Join(ListOf(policy, 'Clients', 'UnsignedInteger').map(client => Text(client))) || 'None',
        ScopeLabel(Member(policy, 'Scope')),
        ConstraintLabel(Member(policy, 'Constraint')),
        DateTimeLabel(Member(policy, 'NotBefore')) || 'Always',
        DateTimeLabel(Member(policy, 'NotAfter')) || 'Never expires',
    ]);

export const ScopeDescriptionRows = (value: MaybeNode) =>
    ListOf(value, 'AuthorizationScopeDescription').map(scope => [Text(scope, 'ScopeName'), Text(scope, 'Description')]);

/** Issuer, issued, client, scope, constraint, key ID, signature. */
export const TokenRows = (tokens: PacketNode[]) =>
    tokens.map(token => [
        deviceLabel(token, 'Issuer'),
        DateTimeLabel(Member(token, 'Issued')),
        deviceLabel(token, 'Client'),
        ScopeLabel(Member(token, 'Scope')),
        ConstraintLabel(Member(token, 'Constraint')),
        Text(token, 'KeyId'),
        OctetsLabel(Member(token, 'Signature')),
    ]);

/**
 * The member's presence decides, not what it holds.
 */
export const IsGenericDecode = (value: MaybeNode): boolean => !!Member(value, 'UnknownAPDU');
