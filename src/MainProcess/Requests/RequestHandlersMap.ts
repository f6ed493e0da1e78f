import { extname, resolve } from 'node:path';
import { BrokerNames } from '../../Common/BrokerNames';
import { FailWith } from '../../Common/Host/WriteFailure';
import { DiscardParts, ReplaceFile } from '../../Common/Host/WriteFileAtomically';
import { SendToWindow } from '../../Common/Link';
import { UnpackPart, type MapPart } from '../../Common/PropertyMapParts';
import type { PropertyMapRecord } from '../../Common/Records/Properties';
import { messageOf } from '../../Common/Unknown';
import type { AppWindow } from '../../Platform/Shell';
import type { Program } from '../Program';
import { fieldsOf, logger, textOf } from './RequestHandlersShared';

/** The main window's property map arrives in parts, each after the answer to the one before: for the export and for reports. */

interface MapTaker {
    take(entries: PropertyMapRecord): Promise<void> | void;
    finish(): Promise<void> | void;
    /** After the last part, after a failure, and when a page starts anew without having ended. */
    close?(): void;
}

function readPart(sent: unknown, expected: number): PropertyMapRecord {
    try {
        if (fieldsOf(sent).index === expected) return UnpackPart(sent as MapPart);
    } catch {} // reported below
    throw new Error("The window's data could not be read.");
}

type MapChannel = typeof BrokerNames.EVENT_MAIN_EXPORT | typeof BrokerNames.EVENT_MAIN_GENERATE_REPORTS;

/** `open` gets the message of the first part. A failure rejects the request, and the window tells the user. */
function HandleParts(
    { shell }: Program,
    channel: MapChannel,
    open: (sent: Record<string, unknown>, from: AppWindow) => MapTaker,
): void {
    let taker: MapTaker | undefined;
    let next = 0;
    const close = () => {
        taker?.close?.();
        taker = undefined;
    };
    shell.handle(channel, async (from, payload) => {
        const sent = fieldsOf(payload);
        try {
            if (sent.index === 0) {
                close();
                [taker, next] = [open(sent, from), 0];
            }
            const current = taker;
            const entries = readPart(sent, current ? next++ : -1);
            await current?.take(entries);
            if (sent.last !== true) return;
            await current?.finish();
            close();
        } catch (error) {
            logger.error(`${channel} failed: ${messageOf(error)}`);
            close();
            throw error;
        }
    });
}

/** Writes the map as JSON indented by two blanks. An earlier export stays whole until the new one is. */
function ExportWriter(path: string): MapTaker {
    let isFirst = true;
    async function add(text: string, isLast: boolean): Promise<void> {
        await ReplaceFile(path, text, { isFirst, isLast }).catch(error => {
            // The user's sentence may leave out what the system said.
            logger.error(`Unable to export database: ${String(error)}. path: ${path}`);
            FailWith(path)(error);
        });
        isFirst = false;
    }
    return {
        async take(entries) {
            const members = JSON.stringify(entries, null, 2).slice(1, -2);
            if (members !== '') await add(`${isFirst ? '{' : ','}${members}`, false);
        },
        finish: () => add(isFirst ? '{}' : '\n}', true),
        close: () => DiscardParts(path),
    };
}

export function RegisterMapHandlers(program: Program): void {
    HandleParts(program, BrokerNames.EVENT_MAIN_EXPORT, sent => {
        const path = resolve(textOf(sent.path));
        logger.debug(`writing export to path: ${path}`);
        // One choice in the dialog allows one export.
        if (!program.state.exportDialogPaths.delete(path))
            throw new Error(
                `${path} isn't a place the Brindor may write. Choose File → Export Database again and pick the file there.`,
            );
        if (extname(path).toLowerCase() !== '.json') throw new Error(`${path} isn't a .json file.`);
        return ExportWriter(path);
    });

    HandleParts(program, BrokerNames.EVENT_MAIN_GENERATE_REPORTS, (_, from) => {
        const reports = program.services.reports;
        const map: PropertyMapRecord = {};
        return {
            take: entries => void Object.assign(map, entries),
            // The writer may take longer than a request waits: it tells the window itself how it went.
            finish: () =>
                void reports.GenerateReports(map, from).catch(error => {
                    logger.error(`Failed to generate the reports: ${messageOf(error)}`);
                    SendToWindow(from, BrokerNames.EVENT_FRONTEND_GENERATE_REPORTS, {
                        state: 'error',
                        message: messageOf(error),
                    });
                }),
        };
    });
}
