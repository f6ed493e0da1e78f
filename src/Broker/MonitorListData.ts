import { isRecord } from '../Common/Unknown';

/** What the log may show of a monitor list snapshot: its size, never its values. */
export function summarizeMonitorDataForLog(data: unknown): string {
    if (!isRecord(data)) return String(data);
    const networkKeys = Object.keys(data);
    const headings = Object.values(data)
        .filter(isRecord)
        .map(values => Object.keys(values).length);
    return JSON.stringify({
        networkKeyCount: networkKeys.length,
        headingCount: headings.reduce((sum, count) => sum + count, 0),
        sampleNetworkKeys: networkKeys.slice(0, 3),
    });
}
