/*
 * Keeps the saved test sequences as a JSON list in a file of their own, and moves those still
 * found in the settings into it. Load and Save report failures by their results and in the log
 * instead of throwing. Both share one GuardedFile: Load hands it the text it could read as a list,
 * and Save writes through it.
 */
import { GuardedFile } from '../Common/Host/GuardedFile';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths } from '../Common/Host/Paths';
import { ReadTextFile } from '../Common/Host/ReadTextFile';
import type { Settings } from '../Common/Host/Settings';
import { messageOf } from '../Common/Unknown';
import type { SavedTestSequences } from './Contracts';

const logger = loggerObj.child({ label: 'TestSequences' });

/**
 * Object() makes an empty object of null, so a parsed entry of any shape can be asked for its id.
 */
const idOf = (sequence: unknown) => Object(sequence).id as unknown;

/**
 * The file of the saved test sequences. They can be long: among the settings, which every process reads and logs, they would hold
 * up each change of a setting.
 */
export class TestSequenceFile {
    private readonly file: GuardedFile;

    constructor(private readonly path = appPaths.PATH_TEST_SEQUENCES_FILE_JSON) {
        this.file = new GuardedFile(path, logger);
    }

    /**
     * An arrow function, because the page services pass Load and Save on without their object.
     */
    readonly Load = (): SavedTestSequences => {
        const { path } = this;
        try {
            const text = ReadTextFile(path);
            const sequences: unknown = text ? JSON.parse(text) : [];
            if (!Array.isArray(sequences)) throw new Error('it holds no list');
            if (text) this.file.Take(text);
            return { sequences };
        } catch (error) {
            const problem = `${path} could not be read: ${messageOf(error)}. ${this.file.ExplainKept()}`;
            logger.error(problem);
            return { sequences: [], problem };
        }
    };

    /** False: the file could not be written. */
    readonly Save = (sequences: unknown): boolean => {
        try {
            if (!Array.isArray(sequences)) throw new Error('this is no list of them');
            this.file.Write(JSON.stringify(sequences, null, 1));
            return true;
        } catch (error) {
            logger.error(`Could not write the test sequences to ${this.path}: ${messageOf(error)}`);
            return false;
        }
    };

    /** The settings of earlier versions hold them. */
    TakeFrom(store: Settings): void {
        const { testSequences: found, ...others } = store.settings as Settings['settings'] & { testSequences?: unknown };
        if (!Array.isArray(found)) return;
        const { sequences } = this.Load();
        // With A and B in the settings and B and C in the file, only A is missing, and the list
        // becomes B, C, A.
        const missing = found.filter(one => !sequences.some(known => idOf(known) === idOf(one)));
        // Returning here keeps the sequences in the settings when the file can't take them.
        if (missing.length > 0 && !this.Save([...sequences, ...missing])) return;
        store.settings = others;
        store.save();
    }
}
