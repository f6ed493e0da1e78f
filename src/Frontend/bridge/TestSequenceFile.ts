import { messageOf } from '../../Common/Unknown';
import { AskNow, logger } from './Host';

/** The file of the saved test sequences. */
export const TestSequenceFile = {
    Load: () => AskNow('LoadTestSequences'),
    /** False: the file could not be written. */
    Save(sequences: readonly unknown[]): boolean {
        try {
            return AskNow('SaveTestSequences', sequences);
        } catch (error) {
            logger.error(`Could not save the test sequences: ${messageOf(error)}`);
            return false;
        }
    },
};
