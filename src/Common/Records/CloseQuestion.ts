import type { RunningProcedure } from '../ProcedureWords';

/** What the main window asks before the program closes. */
export interface CloseQuestion {
    requestedAt: string;
    /** False where the build names nobody who would read it. */
    wantsFeedback: boolean;
    /** The close would cut them off. */
    running: RunningProcedure[];
    /** What else would be lost: a sentence for each. */
    losses: string[];
}
