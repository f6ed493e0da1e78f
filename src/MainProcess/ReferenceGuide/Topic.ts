import type { ReferenceTopic } from '../../Common/Records/MainProcess';

const MAX_PATH_LENGTH = 200;
const MAX_ANCHOR_LENGTH = 200;
const PATH = /^[\w-]+(\/[\w-]+)*\.md$/;
const ANCHOR = /^[\p{L}\p{N}_-]*$/u;

export const HOME_TARGET: Readonly<ReferenceTopic> = Object.freeze({ path: 'index.md', anchor: '' });

/** Topics come from a page: only what can be the address of a page and the id of a heading goes on to the guide. */
export function IsValidReferenceTarget(value: unknown): value is { path: string; anchor?: string } {
    if (typeof value !== 'object' || value === null) return false;
    const { path, anchor = '' } = value as { path?: unknown; anchor?: unknown };
    if (typeof path !== 'string' || path.length > MAX_PATH_LENGTH || !PATH.test(path)) return false;
    return typeof anchor === 'string' && anchor.length <= MAX_ANCHOR_LENGTH && ANCHOR.test(anchor);
}
