/*
 * Gives the page its file work in two ways: the dialogs and the revealing of a saved file go to
 * the main process as messages, the reading and writing of files goes to the page services through
 * Ask. All but one of the calls answer with a promise. A path chosen in a dialog is what the
 * reading and writing calls then take.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import type { LooseConfigurationFields } from '../../Common/BacnetScConfiguration';
import type { BacnetScImportChoice } from '../../Common/Records/BacnetScImport';
import type { FileQuestion } from '../../Common/Records/MainProcess';
import { Ask, AskNow } from './Host';
import { MessageChannels } from './MessageChannels';

/** The dialogs answer the empty text when cancelled. Files are read and written where the user chose them or in his folders. */
export const FileDialogs = {
    selectFile: (options: FileQuestion & { folder?: boolean } = {}) =>
        MessageChannels.invoke(BrokerNames.EVENT_MAIN_SELECT_FILE, options),
    saveFile: (options: FileQuestion = {}) => MessageChannels.invoke(BrokerNames.EVENT_MAIN_SAVE_FILE, options),
    revealSavedFile: (path: string) => MessageChannels.invoke(BrokerNames.EVENT_MAIN_REVEAL_SAVED_FILE, path),
    readFileAsHex: (path: string, maxBytes?: number) => Ask('ReadFileAsHex', { path, maxBytes }),
    writeFileFromHex: (path: string, hex: string) => Ask('WriteFileFromHex', { path, hex }),
    readTextFile: (path: string) => Ask('ReadTextFile', { path }),
    writeTextFile: (path: string, content: string) => Ask('WriteTextFile', { path, content }),
    /** An earlier file stays until the whole text is there. */
    async writeLongTextFile(path: string, pieces: Iterable<string>): Promise<void> {
        // False only for the first piece, which so begins a new text; each later one is added to
        // it.
        let append = false;
        // The pieces are taken one at a time, the next only after the last is written, so a
        // generator needn't hold the whole text. A failing write ends the loop, and the closing
        // call below isn't reached.
        for (const content of pieces) {
            await Ask('WriteTextFile', { path, content, append, unfinished: true });
            append = true;
        }
        // The one call without `unfinished`: it closes the text. For "a", "b" the calls are "a"
        // (append false), "b" (append true), "" (append true). Without pieces it is the only call,
        // with append false, and writes an empty text.
        await Ask('WriteTextFile', { path, content: '', append });
    },
    // The exception: it blocks the page and answers the path itself, not a promise.
    resolveRelativePath: (base: string, target: string) => AskNow('ResolveRelativePath', { base, target }),
    needsKeyPassword: (certificate: string, key: string) => Ask('NeedsKeyPassword', { certificate, key }),
    loadBacnetScConfiguration: (path: string) => Ask('LoadBacnetScConfiguration', { path }),
    writeBacnetScConfiguration: (path: string, fields: LooseConfigurationFields = {}) =>
        Ask('WriteBacnetScConfiguration', { path, fields }),
    writeBacnetScPackage: (path: string, fields: LooseConfigurationFields = {}) => Ask('WriteBacnetScPackage', { path, fields }),
    readBacnetScImportSource: (path: string) => Ask('ReadBacnetScImportSource', { path }),
    readBacnetScImportFiles: (paths: string[]) => Ask('ReadBacnetScImportFiles', { paths }),
    saveBacnetScImport: (choice: BacnetScImportChoice) => Ask('SaveBacnetScImport', choice),
    createBacnetScCertificateRequest: (instance: number) => Ask('CreateBacnetScCertificateRequest', { instance }),
    listBacnetScCertificateRequests: () => Ask('ListBacnetScCertificateRequests'),
    rebuildBacnetScCertificateRequest: (folder: string) => Ask('RebuildBacnetScCertificateRequest', { folder }),
};
