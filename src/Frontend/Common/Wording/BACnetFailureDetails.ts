/*
 * Turns a failure notice into labelled items and a table of the requested properties, then writes
 * these in two markups. A notice marked as a timeout takes its items from timeoutItems, a reply
 * from replySection, which also holds the sentence that ExplainFailure picks out. Values stay raw
 * until the writers escape them, each for its own markup. ReplaceAdvice and AdviseOnSilence work
 * later, on a finished record: they find the advice by the exact texts written here, so those
 * constants are markers as well as wording.
 */
import { Member, type PacketNode, type Pdu } from '../../../Common/Packet';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { NumberOrText, PropertyElement } from '../../../Common/Tasks';
import { BACnetEnumerations, NetworkKeyDecoder } from '../../bridge';
import { ComplexErrorFields, FindBACnetError } from './BACnetErrorParts';
import { RequestNetworkKey } from './BackgroundTimeouts';
import { FormatNetworkKeyDisplay, ToTitleCase, type FailureNotice } from './BACnetFailureHeading';
import { EscapeHtml } from '../../../Common/EscapeHtml';
import { TranslateAbortReason, TranslateError, TranslateRejectReason } from './GetErrorTranslation';
import { FormatRequestPriority } from './RequestPriority';

/** The details of a failed request: put together once, and written as HTML for the drawer and as Markdown for its copy button. */

type Item = [label: string, value: unknown];
/**
 * The heading goes into the HTML unescaped, so it must be a fixed text and not come from a packet.
 */
type Section = [heading: string, items: Item[]];

/**
 * Also the anchor of ADVICE_IN_DETAILS: details written with another wording would no longer be
 * found. It becomes part of a pattern, so parentheses or other special characters would need
 * escaping there.
 */
const TIMED_OUT = 'Confirmed request timed out — no response received from the device.';
/**
 * Matches the paragraph after the timeout sentence, up to the next tag. It also matches an empty
 * paragraph, so advice that was taken out can be put back later.
 */
const ADVICE_IN_DETAILS = new RegExp(`(?<=${TIMED_OUT}</strong></p><p>)[^<]*`);
/**
 * FormatBACnetErrorDescription puts this and AT_OTHER_HUB into the HTML as they stand, so neither
 * may contain `<` or `&`.
 */
const TIMEOUT_ADVICE =
    'Check that the device is switched on and can be reached, and before you repeat a write or a command, whether it took effect.';
/** Each hub passes messages only between those that are at it. A device behind a router has no hub address. */
const AT_OTHER_HUB =
    ' If the site has a second hub, the device may be at that one, as with a wrong hub address: connect there, and put the address right.';
/**
 * Marks advice that AdviseOnSilence may replace. ReplaceAdvice strips it for the details, where
 * the timeout sentence already says as much.
 */
const NO_ANSWER = 'No answer came. ';
/** What ails a device that was heard, and answers nothing. That it was heard says nothing of its power since. */
export const LOST_ON_THE_WAY =
    'Unless the power has failed since, check the IP address, subnet mask and gateway, there and on this computer, and any firewall or address translation (NAT) on the way.';
export const MUTE_ADVICE = `The device was switched on when its I-Am arrived. ${LOST_ON_THE_WAY} One that has just started may need a minute. Before you repeat a write or a command, check whether it took effect.`;
/**
 * This label and the next are also the keys by which ExplainFailure finds its sentence among the
 * items.
 */
const MEANING = 'What this means';
const WHY = 'Why';
const AGE = 'Age at expiry';

/**
 * Objects become JSON, null and undefined the empty text; 0 and false are kept as text.
 */
const FormatRequestPropertyField = (value: unknown): string =>
    typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');

const GetEnumName = (value: NumberOrText | undefined, table: string) => BACnetEnumerations.GetNameByValue(value ?? '', table);
/**
 * 85 as a property reads "Present Value (85)"; a number that the table doesn't know reads
 * "Unknown" with the number.
 */
const named = (value: NumberOrText | undefined, table: string) =>
    `${ToTitleCase(GetEnumName(value, table) || 'Unknown')} (${value ?? ''})`;

/**
 * The element may spell the field either way. A type that isn't in the table is shown as it was
 * given, without the "Unknown" of the other columns.
 */
function GetRequestPropertyDataTypeLabel(element: PropertyElement): string {
    const datatype = FormatRequestPropertyField(element.dataType ?? element.datatype);
    return GetEnumName(datatype, 'BACnetDataTypes') ? named(datatype, 'BACnetDataTypes') : datatype;
}

/**
 * The order of the entries is the order of the columns: the titles come from the keys and the
 * cells from the functions, so both stay in step. The index flag is compared as text because it
 * may be a boolean, a number or a string.
 */
const COLUMNS: Record<string, (element: PropertyElement) => unknown> = {
    'Object Type': ({ objectType }) => named(objectType, 'BACnetObjectType'),
    'Object Instance': ({ objectInstance }) => objectInstance,
    'Property Identifier': ({ propertyIdentifier }) => named(propertyIdentifier, 'BACnetPropertyIdentifier'),
    'Property Array Index': ({ usePropertyArrayIndex: used, propertyArrayIndex }) =>
        ['true', '1'].includes(String(used)) ? propertyArrayIndex : 'N/A',
    'Data Type': GetRequestPropertyDataTypeLabel,
    Value: ({ value }) => value,
    Priority: FormatRequestPriority,
};

/**
 * One row for each property, in the order of COLUMNS and not yet escaped. Without properties the
 * list is empty, and both writers then leave the table out.
 */
const rowsOf = ({ requestData }: FailureNotice): string[][] =>
    (requestData?.parameters?.properties ?? []).map(element =>
        Object.values(COLUMNS).map(cell => FormatRequestPropertyField(cell(element))),
    );

/**
 * Key /SC/…/0//12 has no destination network and counts as a node at the hub; /SC/…/20/05/12 lies
 * behind a router and doesn't.
 */
const isNode = (networkKey: string) => networkKey.startsWith('/SC/') && !NetworkKeyDecoder.GetDestinationNetwork(networkKey);
const timeoutAdvice = (networkKey: string) => TIMEOUT_ADVICE + (isNode(networkKey) ? AT_OTHER_HUB : '');

/**
 * Drops 0 along with empty and missing values, so it suits texts but not numbers such as an invoke
 * ID.
 */
const given = (items: Item[]): Item[] => items.filter(([, value]) => value);

/**
 * Invoke ID 0 is a valid number, so `??` replaces just a missing one. An age of 3.21 reads "3.21
 * seconds" here and "3.2s" in the heading.
 */
function timeoutItems(notice: FailureNotice): Item[] {
    const { requestData, _timeoutInvokeId, _timeoutAgeSeconds: age } = notice;
    const meta = requestData?.parameters?._meta;
    return [
        ['Service', requestData?.action || 'Confirmed Request'],
        ['Device network key', RequestNetworkKey(notice) || '(unknown)'],
        ['Invoke ID', _timeoutInvokeId ?? '(unknown)'],
        [AGE, typeof age === 'number' ? `${age.toFixed(2)} seconds` : 'unknown'],
        ...given([
            ['Sent at', notice.outcome !== 'noTurn' && requestData?.timeStamp],
            ['Origin', meta?.origin],
            ['Kind', meta?.kind],
            ['Reference', meta?.reference],
        ]),
    ];
}

const invokeId = (pdu: Pdu): Item => ['Original Invoke ID', pdu._originalInvokeId];
const withNumber = (leaf: PacketNode | undefined) => `${leaf?._text ?? ''} (${leaf?._value ?? ''})`;

/**
 * Undefined when the notice holds none of the three PDUs, which leaves the fallback to the caller.
 * An explanation on the notice takes the place of the translated sentence for an Error or an
 * Abort, while a Reject gets its translation either way.
 */
function replySection({ payload, explanation, requestData }: FailureNotice): Section | undefined {
    const { ErrorPDU, RejectPDU, AbortPDU } = payload?.BACnetPacket ?? {};
    if (ErrorPDU) {
        const { error } = FindBACnetError(ErrorPDU);
        const [errorClass, errorCode] = [Member(error, 'ErrorClass'), Member(error, 'ErrorCode')];
        const items: Item[] = [
            ['Error Choice', ErrorPDU._errorChoice],
            invokeId(ErrorPDU),
            ['Error Class', withNumber(errorClass)],
            ['Error Code', withNumber(errorCode)],
            explanation
                ? [WHY, explanation]
                : [MEANING, TranslateError(errorClass?._text, errorCode?._text, requestData?.parameters)],
        ];
        // The extra fields of a complex error come last, such as the first failed element number
        // of an addListElement error.
        return ['BACnet Error', [...items, ...ComplexErrorFields(ErrorPDU)]];
    }
    if (RejectPDU) {
        const reason = RejectPDU._rejectReason;
        return ['BACnet Reject', [['Reject Reason', reason], invokeId(RejectPDU), [MEANING, TranslateRejectReason(reason)]]];
    }
    if (!AbortPDU) return undefined;
    const why: Item = explanation ? [WHY, explanation] : [MEANING, TranslateAbortReason(AbortPDU._abortReason)];
    return ['BACnet Abort', [['Abort Reason', AbortPDU._abortReason], invokeId(AbortPDU), why]];
}

/** What a failure means, and what to do about it. */
export function ExplainFailure(notice: FailureNotice): string {
    // A timeout has no packet to translate, so it is settled before replySection is asked. A reply
    // without a known PDU ends as the empty text.
    if (notice._synthetic === 'timeout') return notice.explanation ?? NO_ANSWER + timeoutAdvice(RequestNetworkKey(notice));
    const [, items = []] = replySection(notice) ?? [];
    return FormatRequestPropertyField(items.find(([label]) => label === MEANING || label === WHY)?.[1]);
}

/** Gives the notice of a timeout other advice, or none, in its details too. */
export const ReplaceAdvice = (record: NotificationRecord, advice?: string): NotificationRecord => ({
    ...record,
    advice,
    fullDescription: record.fullDescription?.replace(ADVICE_IN_DETAILS, () => EscapeHtml(advice?.replace(NO_ANSWER, '') ?? '')),
});

/** The same while its device is silent. One that has a reason to tell stays as it is. */
export function AdviseOnSilence(
    record: NotificationRecord,
    deviceKey: string,
    advice = timeoutAdvice(deviceKey),
): NotificationRecord {
    const wanted = NO_ANSWER + advice;
    // The same object comes back when nothing changes: for a record without advice, with advice of
    // another kind, or with the wanted advice already in place.
    return !record.advice?.startsWith(NO_ANSWER) || record.advice === wanted ? record : ReplaceAdvice(record, wanted);
}

const requestSection = (notice: FailureNotice): Section => [
    'Request Data',
    [
        ['Action', notice.requestData?.action],
        ['NetworkKey', FormatNetworkKeyDisplay(RequestNetworkKey(notice))],
        ...given([['Note', FormatRequestPropertyField(notice.requestData?.parameters?._meta?.backendNotes)]]),
    ],
];

/**
 * Labels and values are escaped at this point, so the items must arrive raw or they would be
 * escaped twice.
 */
const htmlList = (items: Item[]) =>
    `<ul>${items.map(([label, value]) => `<li><strong>${EscapeHtml(label)}</strong>: ${EscapeHtml(value)}</li>`).join('')}</ul>`;
const htmlRow = (tag: string, cells: string[]) =>
    `<tr>${cells.map(cell => `<${tag}>${EscapeHtml(cell)}</${tag}>`).join('')}</tr>`;

function BuildRequestPropertiesTable(notice: FailureNotice): string {
    const body = rowsOf(notice)
        .map(row => htmlRow('td', row))
        .join('');
    return body && `<table><thead>${htmlRow('th', Object.keys(COLUMNS))}</thead><tbody>${body}</tbody></table>`;
}

/**
 * Three forms: a timeout, a reply with a known PDU, and for anything else the whole notice as
 * JSON, so that nothing is lost.
 */
export function FormatBACnetErrorDescription(notice: FailureNotice): string {
    const table = BuildRequestPropertiesTable(notice);
    if (notice._synthetic === 'timeout') {
        const properties = table && `<h2>Original request properties</h2>${table}`;
        // With an explanation the timeout sentence is absent, so ADVICE_IN_DETAILS finds nothing
        // there and ReplaceAdvice leaves these details as they are.
        const why = notice.explanation
            ? `<h2>Request not delivered</h2><p><strong>${EscapeHtml(notice.explanation)}</strong></p>`
            : `<h2>Request timed out</h2><p><strong>${TIMED_OUT}</strong></p><p>${timeoutAdvice(RequestNetworkKey(notice))}</p>`;
        return `${why}${htmlList(timeoutItems(notice))}${properties}`;
    }
    const reply = replySection(notice);
    if (!reply)
        return `<h2>BACnet Error Details</h2><pre class="notification-json">${EscapeHtml(JSON.stringify(notice, null, 2))}</pre>`;
    return [reply, requestSection(notice)].map(([heading, items]) => `<h2>${heading}</h2>${htmlList(items)}`).join('') + table;
}

/**
 * Backslash and pipe are escaped in one pass, so an added backslash isn't doubled: `a|b` becomes
 * `a\|b`. Line breaks turn into a space because a table row must stay on one line.
 */
const EscapeMarkdownTableCell = (text: string): string => text.replace(/[\\|]/g, '\\$&').replace(/[\r\n]+/g, ' ');

function BuildRequestPropertiesTableMarkdown(notice: FailureNotice): string {
    const rows = rowsOf(notice);
    if (rows.length === 0) return '';
    const titles = Object.keys(COLUMNS);
    // Markdown needs the row of dashes under the titles to take the lines for a table.
    return [titles, titles.map(() => '---'), ...rows]
        .map(cells => `| ${cells.map(EscapeMarkdownTableCell).join(' | ')} |`)
        .join('\n');
}

/**
 * Unlike the HTML, a notice without a known PDU gives the empty text here and no JSON.
 */
export function FormatBACnetErrorMarkdown(notice: FailureNotice): string {
    const table = BuildRequestPropertiesTableMarkdown(notice);
    if (notice._synthetic === 'timeout') {
        const fields = timeoutItems(notice).map(([label, value]) => `- ${label}: ${label === AGE ? value : `\`${value}\``}`);
        // The blank lines set the table apart; without the one before it, Markdown could read the
        // rows as part of the paragraph.
        const properties = table ? ['', '**Original request properties**', '', table, ''] : [];
        return [`**${notice.explanation ?? TIMED_OUT}**`, '', ...fields, ...properties].join('\n');
    }
    const reply = replySection(notice);
    if (!reply) return '';
    const lines = ([heading, items]: Section) => [
        `## ${heading}`,
        '',
        ...items.map(([label, value]) => `- ***${label}***: ${value ?? ''}`),
        '',
    ];
    return [...lines(reply), ...lines(requestSection(notice)), table].join('\n');
}
