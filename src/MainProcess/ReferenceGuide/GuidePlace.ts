import { readFileSync } from 'node:fs';
import { loggerObj } from '../../Common/Host/Logger';
import { appPaths } from '../../Common/Host/Paths';
import { WriteFileAtomically } from '../../Common/Host/WriteFileAtomically';
import { isRecord, messageOf } from '../../Common/Unknown';
import type { AppWindow, Display, Rectangle } from '../../Platform/Shell';

/** Side in pixels of the smallest overlap with a display for which a saved place is used. */
const MIN_VISIBLE = 100;

export interface GuidePlace {
    /** Where the window lies when it isn't maximised. */
    bounds?: unknown;
    maximized?: boolean;
}

const SIDES = ['x', 'y', 'width', 'height'] as const;
const isRectangle = (value: unknown): value is Rectangle =>
    isRecord(value) && SIDES.every(side => Number.isFinite(value[side])) && Number(value.width) > 0 && Number(value.height) > 0;

const shared = (start: number, size: number, otherStart: number, otherSize: number) =>
    Math.max(0, Math.min(start + size, otherStart + otherSize) - Math.max(start, otherStart));
const overlap = (a: Rectangle, b: Rectangle) => shared(a.x, a.width, b.x, b.width) * shared(a.y, a.height, b.y, b.height);

/** The saved bounds, moved wholly onto the display that shows most of them; null when none shows enough. */
export function FitBoundsToDisplays(saved: unknown, displays: readonly Pick<Display, 'workArea'>[]): Rectangle | null {
    if (!isRectangle(saved)) return null;
    const [area] = displays.map(({ workArea }) => workArea).sort((a, b) => overlap(saved, b) - overlap(saved, a));
    if (!area || overlap(saved, area) < MIN_VISIBLE ** 2) return null;
    const width = Math.min(saved.width, area.width);
    const height = Math.min(saved.height, area.height);
    return {
        x: Math.min(Math.max(saved.x, area.x), area.x + area.width - width),
        y: Math.min(Math.max(saved.y, area.y), area.y + area.height - height),
        width,
        height,
    };
}

/** Nothing for a missing or unreadable file. */
export function LoadReferenceGuideState(path = appPaths.PATH_REFERENCE_GUIDE_FILE_JSON): GuidePlace {
    try {
        const place: unknown = JSON.parse(readFileSync(path, 'utf8'));
        return isRecord(place) ? { bounds: place.bounds, maximized: place.maximized === true } : {};
    } catch {
        return {};
    }
}

/** Never fails. */
export async function SaveReferenceGuideState(window: AppWindow, path = appPaths.PATH_REFERENCE_GUIDE_FILE_JSON): Promise<void> {
    try {
        const [bounds, { maximized }] = await Promise.all([window.normalBounds(), window.bounds()]);
        WriteFileAtomically(path, JSON.stringify({ bounds, maximized }));
    } catch (error) {
        loggerObj.child({ label: 'Main' }).warn(`Could not save the Reference Guide's place: ${messageOf(error)}`);
    }
}
