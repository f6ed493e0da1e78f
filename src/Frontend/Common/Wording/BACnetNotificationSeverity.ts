export type Severity = 'error' | 'warning';

const DEFAULT_SEVERITY: Severity = 'error';
/** An Abort often only says that the reply needs another way of asking. */
const SEVERITY_BY_SUBTYPE = new Map<string | undefined, Severity>([['bacnetAbort', 'warning']]);

export const GetBACnetNotificationSeverity = (subType?: string): Severity => SEVERITY_BY_SUBTYPE.get(subType) ?? DEFAULT_SEVERITY;

/** The drawer's filter "error" would hide a warning. */
export const GetDrawerFilterForSeverity = (severity: string): 'error' | 'all' => (severity === 'error' ? 'error' : 'all');
