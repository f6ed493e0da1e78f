/*
 * Sends the session report once and lets callers wait for it for a limited time. The first start
 * stores the promise of the outcome, and later starts as well as the last wait share it. Two
 * limits apply: one inside the sending, which decides between "sent" and "timeout", and a shorter
 * default one for the final wait. A report that can't be sent ends in an outcome to be logged, not
 * in an error for the caller.
 */
import { ReadEnvDuration } from '../Common/Host/EnvDuration';
import { loggerObj } from '../Common/Host/Logger';
import type { Stats } from '../Common/Host/Stats';
import type { ProgramServices } from './Services';
import { WaitAtMost } from './WaitAtMost';

const logger = loggerObj.child({ label: 'Main' });

export type TelemetryOutcome = 'sent' | 'timeout' | 'failed' | 'not available';

const isRecord = (value: unknown): value is Record<string, unknown> =>
    typeof value === 'object' && value !== null && !Array.isArray(value);

/** The session report leaves while the windows close; it never holds the close up for long. */
export class EarlyTelemetry {
    private outcome: Promise<TelemetryOutcome> | undefined;

    constructor(
        private readonly services: ProgramServices,
        private readonly stats: Stats,
    ) {}

    /** Sends once, whoever asks first; the limit ends only the waiting. */
    StartEarlySessionTelemetry(reason: string): Promise<TelemetryOutcome> {
        // The promise is stored before anything has been sent, so a second call during the sending
        // joins the first. Its own reason is then dropped.
        return (this.outcome ??= this.send(reason));
    }

    /** The last, short wait; answers how it went. */
    async WaitForOutcome(): Promise<string> {
        // Waiting doesn't start the sending: without an earlier start it answers at once.
        if (!this.outcome) return 'early telemetry not started';
        const limitMs = ReadEnvDuration('MAIN_EARLY_SESSION_TELEMETRY_FLUSH_TIMEOUT_MS', 1200, 200, logger);
        const outcome = await WaitAtMost(this.outcome, limitMs, `wait timeout (${limitMs}ms)`);
        return `early telemetry ${outcome}`;
    }

    private async send(reason: string): Promise<TelemetryOutcome> {
        const { telemetry } = this.services;
        if (!telemetry) return 'not available';
        const limitMs = ReadEnvDuration('MAIN_EARLY_SESSION_TELEMETRY_TIMEOUT_MS', 2000, 500, logger);
        const devices = this.stats.Get(['Telemetry', 'NetworkCatch']);
        try {
            // Statistics that aren't a plain record, such as undefined or an array, become an
            // empty record, so the report still goes out.
            const sent = telemetry.SendSession(isRecord(devices) ? devices : {}).then(() => 'sent' as const);
            const outcome = await WaitAtMost(sent, limitMs, 'timeout' as const);
            if (outcome === 'timeout') logger.warn(`Early session telemetry timed out after ${limitMs}ms. reason=${reason}`);
            return outcome;
        } catch (error) {
            // A rejection turns into an outcome here; otherwise it would be kept in the shared
            // promise and reach everyone who waits for it.
            logger.error(`Early session telemetry failed. reason=${reason} message=${(error as Error).message}`);
            return 'failed';
        }
    }
}
