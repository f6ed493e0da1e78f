/*
 * Builds CSV from the buffered samples of one object and hands it to the clipboard or to a file.
 * Both handlers take text and callback from historyOf, stop if the text is empty, and note the
 * export only once the text has really been taken. It also answers the request for losses, with
 * the number of objects whose history is unsaved.
 */
import { ref } from 'vue';
import { BrokerNames } from '../Common/BrokerNames';
import { messageOf } from '../Common/Unknown';
import { useChannel } from '../PageCommon/useChannel';
import { useClipboard } from '../PageCommon/useClipboard';
import { Channels, Logger, SaveTextFile } from './global';
import { useMonitorBufferStore } from './stores/Buffers';
import { BuildHistoryCsv, BuildHistoryCsvFileName } from './Values/HistoryCsv';

/** Takes an object's history to the clipboard or a file. `problem` says why the last try failed. */
export function useHistoryExport() {
    const buffers = useMonitorBufferStore();
    const { copy, copied } = useClipboard();
    const problem = ref('');

    /** `noteExport` is for when the text has been taken; samples that came meanwhile aren't in it. */
    function historyOf(key: string) {
        const samples = buffers.getBuffer(key);
        const text = BuildHistoryCsv(samples);
        problem.value = text ? '' : 'There is no history yet: no value of this object has been read.';
        // Fixed together with the text, before any waiting: samples that arrive while the copy or
        // the save is under way are newer than this and aren't noted as exported.
        const lastTs = samples.at(-1)?.ts ?? 0;
        return { text, noteExport: () => buffers.noteExport(key, lastTs) };
    }

    async function HandleCopyCSV(key: string): Promise<void> {
        const { text, noteExport } = historyOf(key);
        if (!text) return;
        if (await copy(text, key)) noteExport();
        else problem.value = 'Could not copy the history to the clipboard.';
    }

    async function HandleSaveCSV(key: string): Promise<void> {
        const { text, noteExport } = historyOf(key);
        if (!text) return;
        try {
            const filters = [{ name: 'CSV', extensions: ['csv'] }];
            const question = { title: 'Save history as CSV', defaultPath: BuildHistoryCsvFileName(key), filters };
            // A false result leaves the history unexported without setting a problem; only an
            // exception is reported and logged.
            if (await SaveTextFile(question, text)) noteExport();
        } catch (error) {
            problem.value = `Could not save history CSV: ${messageOf(error)}`;
            Logger.error(problem.value);
        }
    }

    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_GET_LOSSES, () => {
        const count = buffers.countUnsaved();
        const objects = count === 1 ? 'an object' : `${count} objects`;
        const text = `The Monitor List holds history of ${objects} that was never exported. Each card there can save its own as CSV.`;
        // An answer goes out even when nothing would be lost, as an empty list. A count of 1 reads
        // "an object", 3 reads "3 objects".
        Channels().send(BrokerNames.EVENT_MAIN_LOSSES, count > 0 ? [text] : []);
    });

    return { problem, copied, HandleCopyCSV, HandleSaveCSV };
}
