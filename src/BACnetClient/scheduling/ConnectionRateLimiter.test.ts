import { describe, expect, it, vi } from 'vitest';
import { ConnectionRateLimiter, CreateDefaultConnectionRateLimiterConfig } from './ConnectionRateLimiter';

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
            { count: () => outstanding, isSilent: () => false, countSilent: () => 0, countPolls: () => 0 },
            logger,
            () => now,
            () => 0.999,
        );
        const delayAfter = (ms: number) => {
            now += ms;
            return limiter.evaluate(read('/IP/10.0.0.1:47808/0//1/2/3')).retryAfterMs;
        };

        expect([0, 100, 2000, 2001].map(delayAfter)).toEqual([70, 120, 220, 70]);
        expect([1, 1, 1, 1, 1].map(delayAfter)).toEqual([120, 220, 420, 820, 1020]);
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
        outstanding = 10;
        expect(delayAfter(1)).toBe(70);
    });

    it.each([
        ['/IP/10.0.0.1:47808/0//1', 7],
        ['/SC/wss%3A%2F%2Fhub%3A4443/0/AABBCCDDEEFF/1', 8],
        ['/IP/10.0.0.1:47808/5/07/1', 3],
        ['/SC/wss%3A%2F%2Fhub%3A4443/5/07/1', 3],
    ])('gives %s the limit of its network, and one behind a router that of its bus', (networkKey, limit) => {
        const config = { ...CreateDefaultConnectionRateLimiterConfig({}), limits: { IP: 7, SC: 8, MSTP: 3 } };
        const outstanding = { count: () => 0, isSilent: () => false, countSilent: () => 0, countPolls: () => 0 };
        expect(new ConnectionRateLimiter(config, outstanding).evaluate(read(networkKey)).limit).toBe(limit);
    });
});
