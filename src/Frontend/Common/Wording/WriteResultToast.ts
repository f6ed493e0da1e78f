import type { CommandResult } from '../../../Common/Tasks';
import { IsWriteAction } from '../Commands/WriteActions';
import { ActivityLogFilterFor } from '../Logs/ActivityLogFilter';

export interface Toast {
    /** Showing a key that is up already replaces that toast. */
    key: string;
    message: string;
    type: 'success' | 'danger';
    /** The search of the Activity Log that shows the write. */
    logFilter: string;
}

export function WriteFailedText({ outcome, reason }: CommandResult): string {
    if (!reason) return 'Write failed.';
    // Perhaps only the answer was lost.
    const doubt = outcome === 'unanswered' ? ' It may still have taken effect: read the value again.' : '';
    return `Write failed: ${reason}${doubt}`;
}

/** `target` is where the write went. Its failure may come when the user has long turned to another object. */
export function BuildWriteResultToast(result?: CommandResult | null, target?: string): Toast | null {
    if (!result?.requestId || !IsWriteAction(result.action)) return null;
    const sent = result.invokeId == null ? 'Write sent.' : `Write sent (invoke ID ${result.invokeId}).`;
    return {
        key: result.requestId,
        message: result.ok ? sent : `${target ? `${target} - ` : ''}${WriteFailedText(result)}`,
        type: result.ok ? 'success' : 'danger',
        logFilter: ActivityLogFilterFor(result),
    };
}
