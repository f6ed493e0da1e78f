/** Which requests have their outcome on the screen already, so that nothing opens over the view that shows it. */
import { onScopeDispose } from 'vue';
import type { TaskParameters } from '../../Common/Tasks';

type Shows = (request: Partial<TaskParameters>) => boolean;

const views = new Set<Shows>();

/** For as long as the calling view lives. */
export function useRequestsOnShow(shows: Shows): void {
    views.add(shows);
    onScopeDispose(() => views.delete(shows));
}

export const IsRequestOnShow = (request: Partial<TaskParameters> = {}): boolean => [...views].some(shows => shows(request));
