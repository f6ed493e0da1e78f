import type { ValueOf } from '../../Codec/Type';
import type { dateTime } from '../../Types/Common';
import type { Hosting } from '../Hosting';
import { deviceObject, type HostedDevice } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { properties } from '../Model/PropertyNumbers';
import type { Callbacks } from './Callbacks';

export type DateTime = ValueOf<typeof dateTime>;

/** The moment on the device's own clock, with its time zone (clause 12.11). */
export function localTime(callbacks: Callbacks, device: HostedDevice, secondsUtc: number): DateTime {
    const own = deviceObject(device);
    const minutesWest = callbacks.get('SignedInteger', own, properties.utcOffset) ?? 0;
    const isSummer = callbacks.get('Bool', own, properties.daylightSavingsStatus) ?? false;
    return dateTimeOf(secondsUtc - minutesWest * 60 + (isSummer ? 3600 : 0));
}

/** The inverse of `secondsOf`. */
export function dateTimeOf(localSeconds: number): DateTime {
    // Hundredths have no exact fraction.
    const local = new Date(Math.round(localSeconds * 1000));
    return {
        date: {
            year: local.getUTCFullYear() - 1900,
            month: local.getUTCMonth() + 1,
            day: local.getUTCDate(),
            weekday: local.getUTCDay() || 7,
        },
        time: {
            hour: local.getUTCHours(),
            minute: local.getUTCMinutes(),
            second: local.getUTCSeconds(),
            hundredths: Math.floor(local.getUTCMilliseconds() / 10),
        },
    };
}

/**
 * At the beginning of every minute of the system's clock. What follows the time of day looks at it so often: the clock may be
 * set, and summer time begins and ends.
 */
export function everyMinute({ due, transport }: Pick<Hosting, 'due' | 'transport'>, run: () => void): Cancel {
    let cancel: Cancel;
    const wait = () => {
        cancel = due.in(60 - (transport.now() % 60), () => {
            wait();
            run();
        });
    };
    wait();
    return () => cancel();
}

/** Undefined when a field is unspecified or a pattern: that is no moment. */
export function secondsOf({ date, time }: DateTime): number | undefined {
    const { year, month, day } = date;
    const { hour, minute, second, hundredths } = time;
    if (year === 255 || month < 1 || month > 12 || day < 1 || day > 31) return undefined;
    if (hour > 23 || minute > 59 || second > 59 || hundredths > 99) return undefined;
    return Date.UTC(year + 1900, month - 1, day, hour, minute, second, hundredths * 10) / 1000;
}
