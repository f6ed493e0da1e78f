/*
 * Keeps the width of the tree pane in the application settings and within what the window allows.
 */
import { ApplicationSettings } from '../../bridge';

export const DEFAULT_TREE_WIDTH = 450;
export const MIN_TREE_WIDTH = 220;
const MIN_PROPERTY_PANE_WIDTH = 420;

/**
 * The minimum wins in a narrow window: at 600 the limit would be 180, so the tree gets 220.
 */
export const ClampTreeWidth = (width: number, windowWidth: number): number =>
    Math.max(MIN_TREE_WIDTH, Math.min(width, windowWidth - MIN_PROPERTY_PANE_WIDTH));

/** From the settings: the browser's own storage is new at each start. */
export function LoadTreeWidth(): number {
    const { treeWidth } = ApplicationSettings.settings;
    return typeof treeWidth === 'number' && treeWidth > 0 ? treeWidth : DEFAULT_TREE_WIDTH;
}

export function SaveTreeWidth(width: number): void {
    // An unchanged width, the default included, writes no settings.
    if (width === LoadTreeWidth()) return;
    ApplicationSettings.settings.treeWidth = width;
    ApplicationSettings.save();
}
