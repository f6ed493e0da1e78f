/** The five authorization properties of a Device object. */
import { ListOf, Member, type PacketNode } from '../../../Common/Packet';
import {
    IsGenericDecode,
    PolicyRows,
    ScopeDescriptionRows,
    ServerRows,
    StatusView,
    TokenRows,
} from '../../Common/Wording/AuthorizationText';
import type { Renderer } from './Contract';
import { Judged } from './LineRenderer';
import { Muted, SheetRenderer, type Block } from './Sheet';

/**
 * These names serve both as the members that the renderer accepts and as the keys it is registered
 * under.
 */
const DATATYPES = [
    'AuthorizationServer',
    'AuthorizationStatus',
    'AuthorizationPolicy',
    'AuthorizationScopeDescription',
    'AccessToken',
];

const EMPTY_TEXT: Partial<Record<number, string>> = {
    4194343: 'No access tokens cached.',
    4194345: 'No authorization policies.',
    4194346: 'No authorization scopes described.',
};
const GENERIC_DECODE =
    'The QRV BACnet Stack decoded this value without its datatype, so some fields were lost. Use Show Raw for what arrived.';

/**
 * The posture line comes first and carries a good or bad mark when there is a judgement. The table
 * of errors is left out when it has no rows.
 */
function statusBlocks(status: PacketNode): Block[] {
    const { posture, good, errorRows, lists } = StatusView(status);
    return [
        Judged(`Posture: ${posture}`, good),
        ...(errorRows.length > 0 ? [{ rows: errorRows }] : []),
        ...lists.map(list => ({ ...list, columns: ['Time', 'Client', 'Decision', 'Details'] })),
    ];
}

/**
 * UnknownAPDU is among the members read so that GetRenderer doesn't send such a value to the
 * outline, and the note on lost fields can be shown.
 */
const Authorization = SheetRenderer({ layout: 'wide', reads: [...DATATYPES, 'UnknownAPDU'] }, ({ value, propertyNumber }) => {
    if (IsGenericDecode(value)) return [Muted(GENERIC_DECODE)];
    const status = Member(value, 'AuthorizationStatus');
    if (status) return statusBlocks(status);
    // The first table with rows is the one drawn. Nothing is hidden by that, as GetRenderer gives
    // a value with several members to the outline.
    const table = [
        { rows: ListOf(value, 'AuthorizationServer').flatMap(ServerRows) },
        {
            columns: ['Clients', 'Scope', 'Constraint', 'Valid from', 'Valid to'],
            rows: PolicyRows(ListOf(value, 'AuthorizationPolicy')),
        },
        { columns: ['Scope', 'Description'], mono: [0], rows: ScopeDescriptionRows(value) },
        {
            columns: ['Issuer', 'Issued', 'Client', 'Scope', 'Constraint', 'Key ID', 'Signature'],
            rows: TokenRows(ListOf(value, 'AccessToken')),
        },
    ].find(({ rows }) => rows.length > 0);
    // An empty value gets the note of its property: 4194343 reads "No access tokens cached." A
    // missing number becomes NaN, which matches no entry and ends in the general text.
    return [table ?? Muted(EMPTY_TEXT[propertyNumber ?? NaN] ?? 'No value decoded.')];
});

/**
 * One renderer under six keys, so it is found by a render type or by the name of the value's
 * member.
 */
export const authorizationRenderers: Record<string, Renderer> = Object.fromEntries(
    ['Authorization', ...DATATYPES].map(key => [key, Authorization]),
);
