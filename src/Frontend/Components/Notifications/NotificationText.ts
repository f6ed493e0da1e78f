/** How notifications are counted, ordered, named and copied. */
import { FULL_VERSION } from '../../../Common/BuildSettings';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { Tone } from '../../../PageCommon/Kit';
import { FormatJsTimestamp } from '../../../Common/BACnetDateFormat';
import { FAILURE_KINDS, IsFailureKind } from '../../stores/FailureKinds';
import { NormalizeType, StripHtml } from '../../stores/Notifications';

export type NotificationList = ReadonlyMap<string, NotificationRecord>;
export type Severity = 'error' | 'warning' | 'info';

/**
 * Keyed by what NormalizeType returns. A type not listed here, such as `primary`, has no severity.
 */
const SEVERITIES = new Map<string, Severity>([
    ['error', 'error'],
    ['danger', 'error'],
    ['warning', 'warning'],
    ['success', 'info'],
    ['info', 'info'],
]);

/** None for a type that no filter counts. */
export const SeverityOf = (record: NotificationRecord): Severity | undefined => SEVERITIES.get(NormalizeType(record.type));

export const SEVERITY_LOOKS: Record<Severity, { badge: string; badgeTone: Tone; rowTone: Tone }> = {
    error: { badge: 'Error', badgeTone: 'danger', rowTone: 'danger' },
    warning: { badge: 'Warning', badgeTone: 'warning', rowTone: 'warning' },
    info: { badge: 'Info', badgeTone: 'info', rowTone: 'success' },
};

/** The badge of a row: a kind of BACnet failure goes before the severity. */
export function FormatType(record: NotificationRecord): { text: string; tone?: Tone; variant?: 'solid' } {
    // A type without a severity looks like info, though BuildSummary doesn't count it there.
    const { badge, badgeTone } = SEVERITY_LOOKS[SeverityOf(record) ?? 'info'];
    // The spread comes last so that the badge of a failure kind overrides the fields it sets. For
    // other records it spreads false, which adds nothing.
    const looks = { text: badge, tone: badgeTone, ...(IsFailureKind(record.subType) && FAILURE_KINDS[record.subType].badge) };
    // The record's own badge replaces the text alone, and the colours stay.
    return { ...looks, text: record.badge ?? looks.text };
}

/**
 * `total` also holds records without a severity, so it can exceed the sum: one `danger`, one
 * `success` and one `primary` give total 3, error 1, info 1.
 */
export function BuildSummary(list: NotificationList): Record<Severity | 'total', number> {
    const counts = { total: list.size, error: 0, warning: 0, info: 0 };
    for (const record of list.values()) {
        const severity = SeverityOf(record);
        if (severity) counts[severity]++;
    }
    return counts;
}

/**
 * A missing or unreadable time becomes 0, since NaN would make the sort's comparisons meaningless.
 * Such records go after those dated later than 1970.
 */
const GetNotificationTimestampSortValue = ({ timestamp, timeStamp }: NotificationRecord): number =>
    Date.parse(timestamp || timeStamp || '') || 0;

/** Newest first; records of one time keep the order of the list. */
export const FilterNotifications = (list: NotificationList, filter: string) =>
    [...list]
        .filter(([, record]) => filter === 'all' || filter === SeverityOf(record) || filter === NormalizeType(record.type))
        .map(([name, record]) => ({ name, record, time: GetNotificationTimestampSortValue(record) }))
        .sort((a, b) => b.time - a.time);

/**
 * `||` and not `??`, so an empty heading, or a message that is nothing without its tags, falls
 * through to the next.
 */
export const GetHeading = (record: NotificationRecord, name = ''): string =>
    record.heading || StripHtml(record.message ?? '') || name;

export const FormatTimestamp = ({ timestamp }: NotificationRecord): string => (timestamp ? FormatJsTimestamp(timestamp) : '');

const GetApplicationLabel = (): string => `Quorvane BACnet Brindor v${FULL_VERSION}`;

/**
 * Builds `label: value` lines, a blank line, the description and, if there is raw JSON, a fenced
 * block. Empty header values are dropped, so a record without a time has no Timestamp line.
 */
export function BuildCopyText(record: NotificationRecord, name: string): string {
    const header = Object.entries({
        App: GetApplicationLabel(),
        Timestamp: FormatTimestamp(record),
        Title: GetHeading(record, name),
    })
        .filter(([, value]) => value)
        .map(([label, value]) => `${label}: ${value}`);
    // Markdown is copied as it stands; the other texts lose their tags.
    const body = record.fullDescriptionMarkdown || StripHtml(record.fullDescription || record.message || '');
    const json = record.rawJson ? ['', '***JSON***:', '```json', record.rawJson, '```'] : [];
    // Trimming removes the blank line left at the end when there is no body.
    return [...header, '', body, ...json].join('\n').trim();
}
