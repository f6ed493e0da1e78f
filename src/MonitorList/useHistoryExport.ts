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

    function historyOf(key: string): string {
        const text = BuildHistoryCsv(buffers.getBuffer(key));
        problem.value = text ? '' : 'There is no history yet: no value of this object has been read.';
        return text;
    }

    async function HandleCopyCSV(key: string): Promise<void> {
        const text = historyOf(key);
        if (!text) return;
        if (await copy(text, key)) buffers.noteExport(key);
        else problem.value = 'Could not copy the history to the clipboard.';
    }

    async function HandleSaveCSV(key: string): Promise<void> {
        const text = historyOf(key);
        if (!text) return;
        try {
            const filters = [{ name: 'CSV', extensions: ['csv'] }];
            const question = { title: 'Save history as CSV', defaultPath: BuildHistoryCsvFileName(key), filters };
            if (await SaveTextFile(question, text)) buffers.noteExport(key);
        } catch (error) {
            problem.value = `Could not save history CSV: ${messageOf(error)}`;
            Logger.error(problem.value);
        }
    }

    useChannel(Channels(), BrokerNames.EVENT_MONITOR_LIST_GET_LOSSES, () => {
        const count = buffers.countUnsaved();
        const histories = count === 1 ? 'the history of an object that was' : `the histories of ${count} objects that were`;
        const text = `The Monitor List holds ${histories} never exported. Each card there can save its own as CSV.`;
        Channels().send(BrokerNames.EVENT_MAIN_LOSSES, count > 0 ? [text] : []);
    });

    return { problem, copied, HandleCopyCSV, HandleSaveCSV };
}
