import { ReadEnvDuration } from '../../Common/Host/EnvDuration';
import { loggerObj } from '../../Common/Host/Logger';
import type { Stats } from '../../Common/Host/Stats';
import { isRecord } from '../../Common/Unknown';
import type { SessionTelemetry } from '../Services';
import { WaitAtMost } from '../../Common/WaitAtMost';

const logger = loggerObj.child({ label: 'Main' });

export type TelemetryOutcome = 'sent' | 'not sent' | 'timeout' | 'failed';

/** Sends the session report while the windows close. The limit ends only the waiting. Never fails. */
export async function StartEarlySessionTelemetry(
    telemetry: SessionTelemetry,
    stats: Stats,
    reason: string,
): Promise<TelemetryOutcome> {
    const limitMs = ReadEnvDuration('MAIN_EARLY_SESSION_TELEMETRY_TIMEOUT_MS', 2000, 500, logger);
    const devices = stats.Get(['Telemetry', 'NetworkCatch']);
    try {
        const isTaken = telemetry.SendSession(isRecord(devices) ? devices : {});
        const sent = isTaken.then((taken): TelemetryOutcome => (taken ? 'sent' : 'not sent'));
        const outcome = await WaitAtMost(sent, limitMs, 'timeout' as const);
        if (outcome === 'timeout') logger.warn(`Early session telemetry timed out after ${limitMs}ms. reason=${reason}`);
        return outcome;
    } catch (error) {
        logger.error(`Early session telemetry failed. reason=${reason} message=${(error as Error).message}`);
        return 'failed';
    }
}

/** The last, short wait for the report; answers how it went. */
export async function WaitForTelemetry(sending: Promise<TelemetryOutcome>): Promise<string> {
    const limitMs = ReadEnvDuration('MAIN_EARLY_SESSION_TELEMETRY_FLUSH_TIMEOUT_MS', 1200, 200, logger);
    return `early telemetry ${await WaitAtMost(sending, limitMs, `wait timeout (${limitMs}ms)`)}`;
}
