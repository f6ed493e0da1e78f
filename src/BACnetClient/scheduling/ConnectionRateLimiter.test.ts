/*
 * Checks how limits are read from environment variables and how the limiter turns counts of
 * outstanding requests into decisions. The counts, clock and random source are passed in as plain
 * functions, so each delay is exact and no test waits.
 */
import { describe, expect, it, vi } from 'vitest';
import { ConnectionRateLimiter, CreateDefaultConnectionRateLimiterConfig } from './ConnectionRateLimiter';

const nothingOut = { count: () => 0, countToStation: () => 0, isSilent: () => false, countSilent: () => 0, countPolls: () => 0 };
const read = (networkKey: string) => ({ action: 'bacnetClient:SendReadProperty' as const, parameters: { networkKey } });

describe('the limits from the environment', () => {
    it('take whole numbers above their minimum, and say when they ignore one', () => {
        const warn = vi.fn<(message: unknown) => void>();
        const config = CreateDefaultConnectionRateLimiterConfig(
            {
                BACNET_REQUEST_LIMIT_DEFAULT: '20.9',
                BACNET_REQUEST_LIMIT_SC: '0',
                BACNET_REQUEST_LIMIT_MSTP: 'many',
                BACNET_OVERLOAD_REQUEUE_BASE_DELAY_MS: '3000',
                BACNET_OVERLOAD_REQUEUE_JITTER_MS: '0',
                BACNET_OVERLOAD_REQUEUE_RESET_WINDOW_MS: ' ',
            },
            { warn },
        );
        // 20.9 is rounded down to 20, which then serves as the fallback for SC. The longest delay
        // may not be below the base delay, so its default of 1000 rises to 3000. A blank value
        // counts as unset and gives no warning.
        expect(config).toEqual({
            limits: { IP: 20, SC: 20, MSTP: 5 },
            baseDelayMs: 3000,
            maxDelayMs: 3000,
            resetWindowMs: 2000,
            jitterMs: 0,
            logSummaryIntervalMs: 1000,
        });
        expect(warn.mock.calls.flat()).toEqual([
            'BACNET_REQUEST_LIMIT_SC must be a number of at least 1, not "0". Using 20.',
            'BACNET_REQUEST_LIMIT_MSTP must be a number of at least 1, not "many". Using 5.',
        ]);
    });
});

describe('ConnectionRateLimiter', () => {
    it('defers at the limit, each time in a row for longer, and logs one line at a time', () => {
        let [now, outstanding] = [10_000, 10];
        const logger = { debug: vi.fn<(message: unknown) => void>(), error: vi.fn() };
        const config = CreateDefaultConnectionRateLimiterConfig({});
        const limiter = new ConnectionRateLimiter(
            config,
            { ...nothingOut, count: () => outstanding },
            logger,
            () => now,
            () => 0.999,
        );
        const delayAfter = (ms: number) => {
            now += ms;
            return limiter.evaluate(read('/IP/10.0.0.1:47808/0//1/2/3')).retryAfterMs;
        };

        // The jitter adds floor(0.999 * 21) = 20 to 50, 100 and 200. A gap of exactly 2000 ms
        // still continues the row; 2001 starts a new one.
        expect([0, 100, 2000, 2001].map(delayAfter)).toEqual([70, 120, 220, 70]);
        // The fifth would be 1600, but the cap of 1000 applies before the jitter is added.
        expect([1, 1, 1, 1, 1].map(delayAfter)).toEqual([120, 220, 420, 820, 1020]);
        // Lines come at 10000, 12100 and 14101; the other deferrals fall within 1000 ms of a line
        // and are only counted.
        expect(logger.debug).toHaveBeenCalledTimes(3);
        outstanding = 9;
        expect(limiter.evaluate(read('/IP/10.0.0.1:47808/0//1/2/3'))).toEqual({
            allowed: true,
            retryAfterMs: 0,
            isKeptForOthers: false,
            connectionKey: 'IP:10.0.0.1:47808',
            routerNetworkKey: '/IP/10.0.0.1:47808/0/',
            currentOutstanding: 9,
            limit: 10,
        });
        // The admitted request ended the row, so the next deferral starts again at 70, though only
        // 1 ms has passed.
        outstanding = 10;
        expect(delayAfter(1)).toBe(70);
    });

    // The 20 is a constant of the limiter, not part of the config. An address of one octet gets
    // the MSTP limit, whatever link leads to its router.
    it.each([
        ['a station of BACnet/IP', '/IP/10.0.0.1:47808/0//1', 7],
        ['one behind a router', '/IP/10.0.0.1:47808/5/0A000007BAC1/1', 7],
        ['one at a hub', '/SC/wss%3A%2F%2Fhub%3A4443/0/AABBCCDDEEFF/1', 8],
        ['a whole bus', '/MSTP/9/0//1', 3],
        ['a bus behind a router', '/IP/10.0.0.1:47808/5/07/1', 3],
        ['a bus behind a router of a hub', '/SC/wss%3A%2F%2Fhub%3A4443/5/07/1', 3],
        ['a network of Ethernet, or of a gateway', '/IP/10.0.0.1:47808/5/AABBCCDDEEFF/1', 20],
        ['one of BACnet/IPv6, or of a gateway', '/SC/wss%3A%2F%2Fhub%3A4443/5/01E240/1', 20],
    ])('gives %s its own limit', (_, networkKey, limit) => {
        const config = { ...CreateDefaultConnectionRateLimiterConfig({}), limits: { IP: 7, SC: 8, MSTP: 3 } };
        expect(new ConnectionRateLimiter(config, nothingOut).evaluate(read(networkKey)).limit).toBe(limit);
    });
});
