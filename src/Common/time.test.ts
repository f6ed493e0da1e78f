/*
 * Checks how times are shown in the local zone of the computer. The zone is set through the
 * environment variable TZ, and a logger that writes into `lines` lets the tests see what was
 * reported. Both are shared by the tests, so they are reset after each one.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { Needs } from '../../test/Machine';
import { CreateLogger } from './Logger';
import { GetHumanReadableTimeFromIso, LocalTimeFormat } from './time';

const lines: string[] = [];
const logger = CreateLogger('debug', ({ line }) => void lines.push(line));

afterEach(() => {
    vi.unstubAllEnvs();
    // Emptied in place, because the logger's callback goes on pushing into this same array. A line
    // left over would break the exact comparison of the refusals.
    lines.length = 0;
});

describe('GetHumanReadableTimeFromIso', () => {
    // A time without an offset is local time, and so is a bare date: "2023-01-01" gives midnight
    // in Kolkata, where `new Date` would take it as midnight UTC and show 05:30.
    it.each([
        ['UTC', '2023-01-01T12:00:00.999Z', '2023-01-01 12:00:00 +00:00'],
        ['America/New_York', '2023-01-01T12:00:00Z', '2023-01-01 07:00:00 -05:00'],
        ['America/New_York', '2023-07-01T02:00:00Z', '2023-06-30 22:00:00 -04:00'],
        ['Asia/Kolkata', '2023-01-01T12:00:00+01:00', '2023-01-01 16:30:00 +05:30'],
        ['Asia/Kolkata', '2023-01-01T12:00', '2023-01-01 12:00:00 +05:30'],
        ['Asia/Kolkata', '2023-01-01', '2023-01-01 00:00:00 +05:30'],
    ])('in %s reads %s as %s', (zone, isoTime, text) => {
        Needs('time zone by TZ');
        vi.stubEnv('TZ', zone);
        expect(GetHumanReadableTimeFromIso(isoTime, logger)).toBe(text);
    });

    // 30 February and hour 25 have the right form but don't exist; they must be refused, not
    // rolled over into the next month or day.
    it.each(['', 'yesterday', '1/2/2023', '2023-02-30T12:00:00Z', '2023-01-01T25:00:00Z'])(
        'refuses "%s" and says so',
        isoTime => {
            expect(GetHumanReadableTimeFromIso(isoTime, logger)).toBe('');
            expect(lines).toEqual([expect.stringContaining(`ERROR [Time] Error formatting ISO time "${isoTime}": `)]);
        },
    );
});

it('a time format follows this computer into another time zone', () => {
    Needs('time zone by TZ');
    vi.stubEnv('TZ', 'Asia/Kolkata');
    // Made once, while the zone is Kolkata, and used in both zones. A formatter that kept its
    // first zone would give 17:30 twice; 12:00 UTC is 08:00 in New York in July.
    const format = LocalTimeFormat({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
    const times = ['Asia/Kolkata', 'America/New_York'].map(zone => {
        vi.stubEnv('TZ', zone);
        return format(new Date('2023-07-01T12:00:00Z'));
    });
    expect(times).toEqual(['17:30', '08:00']);
});
