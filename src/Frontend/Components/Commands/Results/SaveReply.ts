/*
 * Asks the user where to save a command's results, writes them there and reports the outcome as
 * one sentence. The exported functions supply the dialog's wording and a writer callback, which
 * the shared helper calls only once a path is chosen.
 */
import type { FileQuestion } from '../../../../Common/Records/MainProcess';
import type { TaskParameters } from '../../../../Common/Tasks';
import { messageOf } from '../../../../Common/Unknown';
import { FileDialogs, logger } from '../../../bridge';
import { textOf } from '../../../Common/Wording/Words';

/** Each answers the sentence for the card; none when the user chose no file. */

async function save(what: string, question: FileQuestion, write: (path: string) => Promise<string>): Promise<string | undefined> {
    // Dialog and write share this try, so a failure of either is logged and returned as a
    // sentence.
    try {
        const path = await FileDialogs.saveFile({ ...question, buttonLabel: 'Save' });
        // The writer's result must read on from "Saved": "12 records" gives "Saved 12 records to
        // a.csv."
        return path ? `Saved ${await write(path)} to ${path}.` : undefined;
    } catch (error) {
        logger.warn(`CommandResultPane: couldn't save the ${what}: ${messageOf(error)}`);
        return `Couldn't save: ${messageOf(error)}`;
    }
}

export function SaveReadFileData({ fileInstance }: TaskParameters, hex: string): Promise<string | undefined> {
    const file = `File ${textOf(fileInstance)}`;
    const question = { title: `Save the data read from ${file}`, defaultPath: `${file}.bin` };
    // The octet count is what the write call resolves to, not derived from hex here.
    return save('read file data', question, async path => `${await FileDialogs.writeFileFromHex(path, hex)} octets`);
}

export function SaveReadRangeCsv(request: TaskParameters, csv: string, records: number): Promise<string | undefined> {
    const question = {
        title: 'Save the records as CSV',
        defaultPath: `ReadRange ${textOf(request.objectType)}-${textOf(request.objectInstance)}.csv`,
        filters: [{ name: 'CSV', extensions: ['csv'] }],
    };
    return save('ReadRange records', question, async path => {
        // Awaited so that a failed write reaches the catch in save; the count is the caller's, not
        // taken from csv.
        await FileDialogs.writeTextFile(path, csv);
        return `${records} records`;
    });
}
