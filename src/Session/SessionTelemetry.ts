/*
 * Reports a finished run to the telemetry service, with data about the system and the values of
 * the devices. SendSession configures the client first, then builds the record, purges records
 * left from earlier sends, and only then hands over the new one, so that the purge can't take it
 * along. The client is shared by the whole module and is configured again at each send. Trouble
 * with the client or the queue is logged, not thrown.
 */
import { readdir, rm } from 'node:fs/promises';
import os from 'node:os';
import { join } from 'node:path';
import { DEFAULT_CLOUDFLARE_APP_NAME, DEFAULT_TELEMETRY_URL, FULL_VERSION } from '../Common/BuildSettings';
import { DEFAULT_FEEDBACK_HMAC_SECRET } from '../Common/Host/BuildSecrets';
import { loggerObj } from '../Common/Host/Logger';
import { OverrideEnv } from '../Common/Host/OverrideEnv';
import { messageOf } from '../Common/Unknown';
import {
    IsUnnamedService,
    QUEUED_RECORD_ENDING,
    ResolveTelemetrySessionDirectory,
    Telemetry,
    type TelemetrySettings,
} from '../Platform/CloudClient';
import { GetMachineIdentifier } from './MachineIdentifier';

const logger = loggerObj.child({ label: 'Sessions' });

export const DEFAULT_TELEMETRY_HMAC_SECRET = DEFAULT_FEEDBACK_HMAC_SECRET;
export const DEFAULT_TELEMETRY_MAX_QUEUED_FILES = 20;
export const DEFAULT_TELEMETRY_TIMEOUT_MS = 10_000;
const PROPERTY_DIVIDER = '/-propertyIdentifier:';

/**
 * Taken when this module loads; the record gives it as the startup date.
 */
const startedAt = new Date();
const telemetry = new Telemetry();

/**
 * Missing, non-numeric, infinite, zero and negative values all give the fallback: '300' is taken
 * as 300, while '0' for the queue limit gives 20.
 */
function numberFrom(variable: string, fallback: number): number {
    const value = Number(process.env[variable]);
    return Number.isFinite(value) && value > 0 ? value : fallback;
}

export function ResolveTelemetryConfiguration(): TelemetrySettings {
    // The first name that is set wins. It also selects the queue folder, so the purge looks only
    // where records of this name lie.
    const name = OverrideEnv('TELEMETRY_APP_NAME') ?? OverrideEnv('DEFAULT_PRODUCT') ?? DEFAULT_CLOUDFLARE_APP_NAME;
    return {
        name: name.trim(),
        appVersion: FULL_VERSION.trim() || 'unknown',
        url: (OverrideEnv('TELEMETRY_URL') ?? DEFAULT_TELEMETRY_URL).trim(),
        hmacSecret: (OverrideEnv('TELEMETRY_HMAC_SECRET') ?? DEFAULT_TELEMETRY_HMAC_SECRET).trim(),
        maxQueuedFiles: numberFrom('TELEMETRY_MAX_QUEUED_FILES', DEFAULT_TELEMETRY_MAX_QUEUED_FILES),
        autoSendInterval: numberFrom('TELEMETRY_AUTO_SEND_INTERVAL', 0),
        timeout: numberFrom('TELEMETRY_TIMEOUT_MS', DEFAULT_TELEMETRY_TIMEOUT_MS),
    };
}

/** One record for each object, without its key: that holds addresses. */
function devicesOf(database: Record<string, unknown>): Record<string, unknown>[] {
    const devices = new Map<string, Record<string, unknown>>();
    for (const [key, value] of Object.entries(database)) {
        // 'a/-propertyIdentifier:70' gives object 'a' and property '70'. A key without the divider
        // has no property and is skipped.
        const [object, property] = key.split(PROPERTY_DIVIDER);
        if (!object || !property) continue;
        // Later keys of an object find its record again, so its properties needn't stand next to
        // each other in the database.
        const device = devices.get(object) ?? {};
        devices.set(object, device);
        device[property] = value;
    }
    return [...devices.values()];
}

export async function BuildSessionTelemetryData(database: Record<string, unknown>) {
    const devices = devicesOf(database);
    // The fingerprint uses the built-in application name, so an override of the telemetry name
    // doesn't change it. The count is of objects with at least one property, not of database
    // entries.
    return {
        event: 'session_close',
        fingerprint: await GetMachineIdentifier(DEFAULT_CLOUDFLARE_APP_NAME),
        platform: `${process.platform} ${process.arch}`,
        osRelease: os.release(),
        osVersion: os.version(),
        sentDate: new Date().toISOString(),
        startupDate: startedAt.toISOString(),
        deviceCount: devices.length,
        devices,
    };
}

/** Deletes what earlier closes couldn't deliver, and answers how many records that were. */
export async function PurgeQueuedTelemetryFiles({ name }: Pick<TelemetrySettings, 'name'>): Promise<number> {
    // Only the word false, in any mix of capitals, turns the purge off; an unset variable leaves
    // it on.
    if (process.env.TELEMETRY_PURGE_QUEUED_ON_SEND?.toLowerCase() === 'false') return 0;
    const folder = ResolveTelemetrySessionDirectory(name);
    try {
        // The ending picks out the queued records; other files in the folder stay.
        const files = (await readdir(folder)).filter(file => file.endsWith(QUEUED_RECORD_ENDING));
        for (const file of files) await rm(join(folder, file));
        if (files.length > 0) logger.debug(`Purged queued telemetry files before session send. count=${files.length}`);
        return files.length;
    } catch (error) {
        // No folder means that nothing was ever queued, which deserves no warning.
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return 0;
        logger.warn(`Can not purge queued telemetry files before session send. message=${messageOf(error)}`);
        return 0;
    }
}

/** Tells the maker of this run and of the devices that it found. Ends when the send has ended in any way; true when it arrived. */
export async function SendSession(database: Record<string, unknown>): Promise<boolean> {
    const configuration = ResolveTelemetryConfiguration();
    const { url, timeout } = configuration;
    try {
        telemetry.config(configuration);
    } catch (error) {
        // For a build that names no service this failure is expected and only a debug line; with a
        // named one it is a warning.
        const isAsItShouldBe = IsUnnamedService(url);
        logger[isAsItShouldBe ? 'debug' : 'warn'](`Can not initialize session telemetry. message=${messageOf(error)}`);
        return false;
    }
    const record = await BuildSessionTelemetryData(database);
    const purged = await PurgeQueuedTelemetryFiles(configuration);
    logger.debug(
        `Session telemetry send starting. endpoint=${url} deviceCount=${record.deviceCount} timeout=${timeout}ms purgedQueued=${purged}`,
    );
    // Stays false when the send throws, so the caller gets an answer in that case too.
    let isTaken = false;
    try {
        telemetry.setMultiple(record);
        const { ok, uploaded, queued, dropped, errors } = await telemetry.send();
        const counts = `uploaded=${uploaded} queued=${queued} dropped=${dropped}`;
        if (dropped > 0)
            logger.warn(`Session telemetry files rejected by the server and dropped. dropped=${dropped} endpoint=${url}`);
        isTaken = ok;
        if (ok) logger.debug(`Session telemetry sent. ${counts}`);
        else logger.warn(`Can not send session telemetry. endpoint=${url} ${counts} message=${errors.join('; ')}`);
    } catch (error) {
        logger.warn(`Can not send session telemetry. endpoint=${url} message=${messageOf(error)}`);
    }
    logger.debug('Session complete');
    return isTaken;
}
