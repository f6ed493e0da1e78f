import type { Rectangle } from '../../Platform/Shell';

export const DEFAULT_SIZE = { width: 560, height: 720 };
export const MINIMUM_SIZE = { width: 420, height: 360 };

/** Beside the main window where there is room, else against the display's right edge; always wholly on the display. */
export function ComputeMonitorListBounds(workArea: Rectangle, frontendBounds?: Rectangle | null, size = DEFAULT_SIZE): Rectangle {
    const width = Math.min(Math.max(size.width, MINIMUM_SIZE.width), workArea.width);
    const height = Math.min(Math.max(size.height, MINIMUM_SIZE.height), workArea.height);
    const atRightEdge = workArea.x + workArea.width - width;
    const beside = frontendBounds ? frontendBounds.x + frontendBounds.width : atRightEdge;
    return {
        x: beside >= workArea.x && beside <= atRightEdge ? beside : atRightEdge,
        y: Math.min(Math.max(frontendBounds?.y ?? workArea.y, workArea.y), workArea.y + workArea.height - height),
        width,
        height,
    };
}
