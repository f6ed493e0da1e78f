/*
 * Turns a property map into a run folder with reports for all devices, and in it a folder of the
 * same reports for each device. A run reads the map once, makes its folder, writes a mark, then
 * the common reports, then those of the devices, and removes the mark if all went well. An error
 * outside a single device, or a full disk anywhere, removes the run folder and becomes an error
 * result. Runs are chained through one promise, and each caller's window is sent the result of its
 * own run.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { BrokerNames } from '../Common/BrokerNames';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths } from '../Common/Host/Paths';
import { DescribeWriteFailure } from '../Common/Host/WriteFailure';
import { SendToWindow } from '../Common/Link';
import type { Logger } from '../Common/Logger';
import type { GenerateReportsResult } from '../Common/Records/MainProcess';
import type { PropertyMapRecord } from '../Common/Records/Properties';
import { messageOf } from '../Common/Unknown';
import type { ReportWriter } from '../MainProcess/Services';
import { EdeReportGenerator } from './EdeReport';
import { VelquorConfigReportGenerator } from './Gateway/ConfigReport';
import { VelquorPointsMapGenerator } from './Gateway/PointsMap';
import { JsonReportGenerator } from './JsonReport';
import { MarkdownReportGenerator } from './MarkdownReport';
import { CsvReportGenerator } from './ObjectListReport';
import { buildReportContext, DEVICE_FOLDER_DEFAULTS, FileTimestamp, type ReportContext } from './ReportContext';
import { BuildDeviceCollections, type ReportData } from './ReportData';
import { BuildDeviceFolderName, MakeNewFolder, WriteInPieces } from './ReportFiles';

/** In the order in which they are written: once for all devices, then once for each. */
const REPORT_GENERATORS = [
    JsonReportGenerator,
    MarkdownReportGenerator,
    CsvReportGenerator,
    VelquorConfigReportGenerator,
    VelquorPointsMapGenerator,
    EdeReportGenerator,
];

/** Written first and removed last, so that it also stays when the program ends in between. */
const INCOMPLETE_MARK = 'INCOMPLETE.txt';
const INCOMPLETE_TEXT = 'These reports are still being written, or some of them could not be written.\n';

/**
 * ENOSPC means no room on the device, EDQUOT that the user's quota is used up. An error without a
 * code counts as neither.
 */
const isDiskFull = (error: unknown) => ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');

export interface ReportOptions {
    reportsDir?: string;
    logger?: Logger;
    write?: typeof WriteInPieces;
}

/**
 * Each writer has its own queue, so only runs of the same writer wait for each other. Two writers
 * on one folder still get separate run folders through MakeNewFolder.
 */
export function CreateReportWriter({
    reportsDir = appPaths.PATH_REPORTS_DIR,
    logger = loggerObj.child({ label: 'Reports' }),
    write = WriteInPieces,
}: ReportOptions = {}): ReportWriter {
    // Writes one file after another and stops at the first that fails. `skipped` only ends the log
    // line for a generator that answers false.
    async function writeReports(folder: string, data: ReportData, context: ReportContext, skipped: string): Promise<void> {
        for (const generator of REPORT_GENERATORS) {
            // A generator function has made no text yet at this point. It works while `write`
            // takes the pieces, so its errors come out of the awaited write.
            const pieces = generator.generate(data, context);
            if (pieces) await write(join(folder, generator.getFileName(context)), pieces);
            else logger.debug(`Skipping ${generator.type} ${skipped}`);
        }
    }

    /** One device's failure doesn't stop the others; a full disk does. Answers how many failed. */
    async function GenerateDeviceScopedReports(
        runFolder: string,
        { devices }: ReportData,
        context: ReportContext,
    ): Promise<number> {
        logger.info(`Generating ${devices.length} device-scoped report set(s) in ${runFolder}`);
        let failures = 0;
        for (const device of devices) {
            // Empty names get the same fallbacks as in the folder name, so reports and folder
            // agree.
            const deviceInfo = {
                deviceInstance: device.deviceInstance,
                vendorName: device.vendorName || DEVICE_FOLDER_DEFAULTS.vendorName,
                deviceName: device.deviceName || DEVICE_FOLDER_DEFAULTS.deviceName,
            };
            // Set before the try, so that the log can name the folder even if making it fails.
            // Afterwards it holds the real name, perhaps with "-2".
            let name = BuildDeviceFolderName(device);
            try {
                name = await MakeNewFolder(runFolder, name);
                // The same shape as the data of the whole run, cut down to one device, so the
                // generators need no second way of working.
                const data = { entries: device.entries, devices: [device] };
                await writeReports(join(runFolder, name), data, { ...context, deviceInfo }, `report for device folder ${name}`);
            } catch (error) {
                // Every further device would fail as well. Thrown on, it reaches the catch in
                // `run`, which removes the whole run folder.
                if (isDiskFull(error)) throw error;
                logger.error(`Skipping device folder ${name}: ${messageOf(error)}`);
                failures++;
            }
        }
        return failures;
    }

    async function run(map: PropertyMapRecord): Promise<GenerateReportsResult> {
        const keyCount = Object.keys(map).length;
        logger.info(`GenerateReports, ${keyCount} entries`);
        // Taken once, so that all files of the run carry the same time, however long the writing
        // takes.
        const context = buildReportContext(logger, new Date());
        const data = await BuildDeviceCollections(map);
        if (data.entries.length < keyCount)
            logger.info(`GenerateReports: left out ${keyCount - data.entries.length} entries with no device instance.`);
        // Thrown before any folder is made, so an empty run leaves no trace on the disk.
        if (data.entries.length === 0) throw new Error('Empty Properties List, Aborting Report Generation');

        // MakeNewFolder doesn't create parents, so this one must exist first. With `recursive`, a
        // folder that is already there is no error.
        await mkdir(reportsDir, { recursive: true });
        // Cuts off the seconds: "2025-DEC-21-181205" becomes "2025-DEC-21-1812". A second run in
        // that minute gets "-2".
        const reportsFolderName = await MakeNewFolder(reportsDir, FileTimestamp(context).slice(0, -'ss'.length));
        const reportsFolderPath = join(reportsDir, reportsFolderName);
        const mark = join(reportsFolderPath, INCOMPLETE_MARK);
        let failedDeviceCount: number;
        try {
            await write(mark, [INCOMPLETE_TEXT]);
            await writeReports(reportsFolderPath, data, context, 'global report (no data returned).');
            failedDeviceCount = await GenerateDeviceScopedReports(reportsFolderPath, data, context);
        } catch (error) {
            // Told as failed, it leaves nothing behind: what is there would take the room that the next run needs.
            await rm(reportsFolderPath, { recursive: true, force: true }).catch(() => undefined);
            // The first error is passed on. One from the clean-up is dropped, so it can't hide the
            // cause.
            throw error;
        }

        const result = { state: 'success', reportsFolderName, reportsFolderPath } as const;
        if (failedDeviceCount === 0) {
            await rm(mark, { force: true });
            return result;
        }
        const message = `Reports were generated, but ${failedDeviceCount} of ${data.devices.length} device folder(s) are incomplete. See application.log for details.`;
        logger.warn(message);
        // Still a success, since the common reports are whole. The mark stays in the folder.
        return { ...result, partial: true, failedDeviceCount, message };
    }

    function failure(error: unknown): GenerateReportsResult {
        logger.error(`GenerateReports error: ${messageOf(error)}`);
        // Only the system's own errors have a code.
        const isOfSystem = error instanceof Error && 'code' in error;
        // System errors are worded for the reports folder, others keep their own message, such as
        // the one for an empty list.
        return { state: 'error', message: isOfSystem ? DescribeWriteFailure(reportsDir, error) : messageOf(error) };
    }

    let last: Promise<unknown> = Promise.resolve();
    return {
        /** One run at a time. */
        async GenerateReports(map, target) {
            // `failure` turns a rejection into a result, so `last` never rejects and the next run
            // starts even after a failed one. Both lines run before any await, so two calls in a
            // row can't start from the same `last`.
            const result = last.then(() => run(map)).catch(failure);
            last = result;
            SendToWindow(target, BrokerNames.EVENT_FRONTEND_GENERATE_REPORTS, await result);
        },
    };
}
