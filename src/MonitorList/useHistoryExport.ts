import { ref } from 'vue';
import { messageOf } from '../Common/Unknown';
import { useClipboard } from '../PageCommon/useClipboard';
import { Logger, SaveTextFile } from './global';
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
        if (text && !(await copy(text, key))) problem.value = 'Could not copy the history to the clipboard.';
    }

    async function HandleSaveCSV(key: string): Promise<void> {
        const text = historyOf(key);
        if (!text) return;
        try {
            const filters = [{ name: 'CSV', extensions: ['csv'] }];
            await SaveTextFile({ title: 'Save history as CSV', defaultPath: BuildHistoryCsvFileName(key), filters }, text);
        } catch (error) {
            problem.value = `Could not save history CSV: ${messageOf(error)}`;
            Logger.error(problem.value);
        }
    }

    return { problem, copied, HandleCopyCSV, HandleSaveCSV };
}
