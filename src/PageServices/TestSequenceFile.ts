import { dirname } from 'node:path';
import { loggerObj } from '../Common/Host/Logger';
import { MoveAside } from '../Common/Host/MoveAside';
import { appPaths, CreateFolders } from '../Common/Host/Paths';
import { ReadTextFile } from '../Common/Host/ReadTextFile';
import type { Settings } from '../Common/Host/Settings';
import { WriteFileAtomically } from '../Common/Host/WriteFileAtomically';
import { messageOf } from '../Common/Unknown';
import type { SavedTestSequences } from './Contracts';

const logger = loggerObj.child({ label: 'TestSequences' });

const idOf = (sequence: unknown) => Object(sequence).id as unknown;

/**
 * The file of the saved test sequences. They can be long: among the settings, which every process reads and logs, they would hold
 * up each change of a setting.
 */
export class TestSequenceFile {
    /** It holds something that was never loaded, so it is not to be written over. */
    private isUnseen = false;

    constructor(private readonly path = appPaths.PATH_TEST_SEQUENCES_FILE_JSON) {}

    readonly Load = (): SavedTestSequences => {
        const { path } = this;
        try {
            const text = ReadTextFile(path);
            const sequences: unknown = text ? JSON.parse(text) : [];
            if (!Array.isArray(sequences)) throw new Error('it holds no list');
            this.isUnseen = false;
            return { sequences };
        } catch (error) {
            this.isUnseen = true;
            const problem = `${path} could not be read: ${messageOf(error)}. It is kept: once a sequence is saved, its name ends in .bak.`;
            logger.error(problem);
            return { sequences: [], problem };
        }
    };

    /** False: the file could not be written. */
    readonly Save = (sequences: unknown): boolean => {
        const { path } = this;
        try {
            if (!Array.isArray(sequences)) throw new Error('this is no list of them');
            CreateFolders([dirname(path)]);
            if (this.isUnseen) MoveAside(path);
            this.isUnseen = false;
            WriteFileAtomically(path, JSON.stringify(sequences, null, 1));
            return true;
        } catch (error) {
            logger.error(`Could not write the test sequences to ${path}: ${messageOf(error)}`);
            return false;
        }
    };

    /** The settings of earlier versions hold them. */
    TakeFrom(store: Settings): void {
        const { testSequences: found, ...others } = store.settings as Settings['settings'] & { testSequences?: unknown };
        if (!Array.isArray(found)) return;
        const { sequences } = this.Load();
        const missing = found.filter(one => !sequences.some(known => idOf(known) === idOf(one)));
        if (missing.length > 0 && !this.Save([...sequences, ...missing])) return;
        store.settings = others;
        store.save();
    }
}
