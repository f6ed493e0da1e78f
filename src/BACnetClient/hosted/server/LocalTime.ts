import { PROPERTY } from '../../../Enumerations/Identifiers';

export { LocalClock } from '../objects/LocalClock';

export const LOCAL_TIME_PROPERTIES: readonly number[] = [
    PROPERTY.LOCAL_DATE,
    PROPERTY.LOCAL_TIME,
    PROPERTY.UTC_OFFSET,
    PROPERTY.DAYLIGHT_SAVINGS_STATUS,
];

const SUMMER_TIME_MINUTES = 60;

/**
 * UTC_Offset is that of standard time, positive west of Greenwich. Either January or July has it, in both hemispheres. Where the
 * clock is off by something else than an hour's summer time, as in Morocco during Ramadan, UTC_Offset itself says so.
 */
export function LocalTimeZone(moment: Date) {
    const offset = moment.getTimezoneOffset();
    const standard = Math.max(...[0, 6].map(month => new Date(moment.getFullYear(), month, 1).getTimezoneOffset()));
    const daylightSavings = offset === standard - SUMMER_TIME_MINUTES;
    return { utcOffset: daylightSavings ? standard : offset, daylightSavings };
}
