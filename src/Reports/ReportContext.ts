import { MONTH_ABBREVIATIONS } from '../Common/BACnetDateFormat';
import { APP_VERSION } from '../Common/BuildSettings';
import type { Logger } from '../Common/Logger';
import { GetHumanReadableTimeFromIso } from '../Common/time';
import type { ReportData } from './ReportData';

export const PRODUCT_NAME = 'Quorvane BACnet Brindor';
export const DEVICE_FOLDER_DEFAULTS = { vendorName: 'UnknownVendor', deviceName: 'UnknownDeviceName' };

/** All reports of a run carry one time, so a file has the same name in every folder. */
export interface ReportContext {
    /** Local time with milliseconds and the offset. */
    generatedAtIso: string;
    humanTime: string;
    version: string;
    logger: Logger;
    /** Only in a device's folder. Names that weren't read are those of `DEVICE_FOLDER_DEFAULTS`. */
    deviceInfo?: { deviceInstance: number; vendorName: string; deviceName: string };
}

export interface ReportGenerator {
    type: string;
    getFileName(context: ReportContext): string;
    /** The file's text in small pieces, made as they are asked for: a site's can be too long for one. False: nothing to write. */
    generate(data: ReportData, context: ReportContext): Iterable<string> | false;
}

export function buildReportContext(logger: Logger, now: Date): ReportContext {
    const iso = now.toISOString();
    const humanTime = GetHumanReadableTimeFromIso(iso, logger);
    const [day, time, offset] = humanTime.split(' ');
    return { generatedAtIso: `${day}T${time}${iso.slice(19, 23)}${offset}`, humanTime, version: APP_VERSION, logger };
}

/** Such as "2025 Dec 21". */
export function GenerationDate({ generatedAtIso }: ReportContext): string {
    const [year, month, day] = generatedAtIso.slice(0, 10).split('-');
    return `${year} ${MONTH_ABBREVIATIONS[Number(month) - 1]} ${day}`;
}

/** Such as "2025-DEC-21-181205". */
export const FileTimestamp = (context: ReportContext): string =>
    `${GenerationDate(context).replaceAll(' ', '-').toUpperCase()}-${context.generatedAtIso.slice(11, 19).replaceAll(':', '')}`;

/** The lines with a line feed between them, and none after the last. */
export function* JoinLines(lines: Iterable<string>): Generator<string> {
    let separator = '';
    for (const line of lines) {
        yield separator + line;
        separator = '\n';
    }
}
