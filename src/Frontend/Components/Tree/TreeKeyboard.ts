import { RowAfterKey } from '../../../PageCommon/Kit';
import { IsExpanded, type TreeList, type TreeRow } from './TreeList';

/** What a key does with the keyboard on the row `current`: move to a row, open or close one, or nothing of the tree's. */
export function ResolveTreeKey(
    key: string,
    list: TreeList,
    current: TreeRow | undefined,
    rowsInPage?: number,
): { row: TreeRow } | { toggle: TreeRow } | null {
    const to = (index: number | undefined) => {
        const row = index === undefined ? undefined : list.rowAt(index);
        return row ? { row } : null;
    };
    if (key !== 'ArrowRight' && key !== 'ArrowLeft') return to(RowAfterKey(key, current?.index ?? -1, list.length, rowsInPage));
    if (!current) return to(0);
    const opens = key === 'ArrowRight';
    if (IsExpanded(current) === !opens) return { toggle: current };
    if (!opens) return { row: current.parent ?? current };
    return IsExpanded(current) ? to(current.index + 1) : { row: current };
}
