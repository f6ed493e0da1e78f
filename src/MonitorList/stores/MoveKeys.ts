import type { MovedKeys } from '../../Common/Records/MonitorList';

/** In place, and in the same order. */
export function MoveKeys<Value>(map: Map<string, Value>, moved: MovedKeys): void {
    const entries = [...map];
    map.clear();
    for (const [key, value] of entries) map.set(moved[key] ?? key, value);
}
