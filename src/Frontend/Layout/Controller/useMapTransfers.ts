/*
 * Sends the property map to the main process, as an export to a chosen path or as material for the
 * reports, and tells the user how it went. Both go through transfer, which takes a snapshot at
 * once and then waits for its turn behind the transfer before it. An export is finished when its
 * last part has been accepted. A report isn't: its result comes later as a message, and until then
 * isReporting turns further presses away.
 */
import { SplitIntoParts, type MapPart } from '../../../Common/PropertyMapParts';
import type { GenerateReportsResult } from '../../../Common/Records/MainProcess';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import { messageOf } from '../../../Common/Unknown';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { useTopic } from '../../composables/useTopic';
import { NotificationsInstance } from '../../stores/Notifications';
import { EntryOf, type PropertyMap } from '../../stores/PropertyMap';

/**
 * The default stands before the spread, so a record can still set isDismissable to false.
 */
const notify = (name: string, record: NotificationRecord) => NotificationsInstance.push(name, { isDismissable: true, ...record });

const REPORT_NOTIFICATION = 'report-result';
const GENERATING: NotificationRecord = { heading: 'Generating the reports', type: 'info' };

/** The drawer is the only place in which a press of Report is answered. */
function ShowReportNotification(record: NotificationRecord): void {
    // Pushed before the drawer opens, so that the name to be highlighted is in the list already.
    notify(REPORT_NOTIFICATION, record);
    emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: REPORT_NOTIFICATION });
}

function ShowReportsWritten({ partial, message, reportsFolderName, reportsFolderPath }: GenerateReportsResult): void {
    if (reportsFolderName) logger.info(`Generated report folder ${reportsFolderName}`);
    else logger.warn('Report folder metadata missing from success payload, opening reports root');
    // With the folder name "a" the button opens "reports/a", without one "reports". The text
    // prefers the full path and falls back on the same folder.
    const folder = reportsFolderName ? `reports/${reportsFolderName}` : 'reports';
    ShowReportNotification({
        heading: partial ? 'Reports generated, with problems' : 'Reports generated',
        type: partial ? 'warning' : 'success',
        message: `${partial && message ? `${message} ` : ''}The reports were saved to ${reportsFolderPath || folder}.`,
        action: {
            type: 'event',
            event: EventNames.EVENT_MAIN_OPEN_DOCUMENTS,
            data: { window: 'documents', folder },
            label: 'Open folder',
        },
    });
}

/** The two ways by which the property map leaves the window: the export and the reports. */
export function useMapTransfers(properties: PropertyMap) {
    let last: Promise<unknown> = Promise.resolve();
    /** Until the writer has answered: every further press would hand it another copy of the map. */
    let isReporting = false;

    /** One at a time, and a part at a time, so that the window stays alive. Clearing the tree meanwhile takes nothing away. */
    function transfer(send: (part: MapPart) => Promise<void>): Promise<void> {
        // Taken at the call, not when the turn comes: a report asked for during a long export
        // holds the map as it was at the press.
        const entries = properties.Snapshot();
        const done = last.then(async () => {
            // The next part waits until the last one is accepted; a part that fails ends the loop,
            // and the rest isn't sent.
            for (const part of SplitIntoParts(entries, EntryOf)) await send(part);
        });
        // The chain swallows the failure, or one failed export would make every later transfer
        // fail too. The caller gets the promise that still rejects.
        last = done.catch(() => undefined);
        return done;
    }

    async function Export(path: string): Promise<void> {
        logger.info(`Exporting to ${path}`);
        notify('export', { type: 'info', heading: 'Exporting the database', message: `Writing ${path} ...` });
        try {
            // Each part carries the path, so none depends on an earlier one to say where it
            // belongs.
            await transfer(part => MessageChannels.invoke(EventNames.EVENT_MAIN_EXPORT, { ...part, path }));
            notify('export', { type: 'success', heading: 'Database exported', message: `The database was saved to ${path}.` });
        } catch (error) {
            notify('export', { type: 'danger', heading: "The database wasn't exported", message: messageOf(error) });
            // Whoever chose a file takes it for written unless told.
            emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: 'export' });
        }
    }

    function ShowReportResult(result: GenerateReportsResult): void {
        // Here "loading" is a request to begin, not a result. It must return before the flag is
        // reset, or it would let a second report start beside a running one.
        if (result.state === 'loading') return void GenerateReport();
        isReporting = false;
        if (result.state === 'success') {
            logger.info(`Generating Reports Success ${JSON.stringify(result)}`);
            return ShowReportsWritten(result);
        }
        logger.error(`Generating Reports Error ${JSON.stringify(result)}`);
        ShowReportNotification({ heading: 'Report generation failed', type: 'danger', message: result.message });
    }

    async function GenerateReport(): Promise<void> {
        if (isReporting) return ShowReportNotification(GENERATING);
        // Returns before the flag is set, so a press after the next scan isn't turned away.
        if (properties.size === 0) {
            logger.info('Report requested with no devices discovered');
            return ShowReportNotification({
                heading: 'Nothing to report yet',
                type: 'warning',
                message:
                    'A report lists the devices and objects the Brindor has discovered. Run a Scan first, then press Report again.',
            });
        }
        logger.info(`Generating Reports for ${properties.size} discovered entries`);
        ShowReportNotification(GENERATING);
        // No await lies between the check above and this line, so two quick presses can't both get
        // through.
        isReporting = true;
        try {
            // Success is not told here: the flag stays set until the result arrives through the
            // channel.
            await transfer(part => MessageChannels.invoke(EventNames.EVENT_MAIN_GENERATE_REPORTS, part));
        } catch (error) {
            // A failed transfer may bring no such result, so it is filed as one; that also resets
            // the flag and lets the user try again.
            ShowReportResult({ state: 'error', message: messageOf(error) });
        }
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_EXPORT, Export);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_GENERATE_REPORTS, ShowReportResult);
    // This topic, a "loading" message and the returned function all end in GenerateReport, and so
    // share its one flag.
    useTopic('reports:generate', GenerateReport);
    return { GenerateReport };
}
