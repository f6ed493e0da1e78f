/** The colours of Color and Color Temperature objects on a screen. Neither value tells a brightness, so it is the full one. */

export const MIN_KELVIN = 1667;
export const MAX_KELVIN = 25000;

/** IEC 61966-2-1; a row each for red, green and blue. */
const SRGB_FROM_XYZ = [
    [3.2406, -1.5372, -0.4986],
    [-0.9689, 1.8758, 0.0415],
    [0.0557, -0.204, 1.057],
] as const;

function channelHex(linear: number): string {
    const shown = linear <= 0.0031308 ? 12.92 * linear : 1.055 * linear ** (1 / 2.4) - 0.055;
    return Math.round(255 * shown)
        .toString(16)
        .padStart(2, '0');
}

/** "#rrggbb" of a CIE 1931 chromaticity, clipped to what a screen can show; null for what is no colour. */
export function XyToHex(x: number, y: number): string | null {
    if (!(x >= 0 && y > 0 && x + y <= 1)) return null;
    const channels = SRGB_FROM_XYZ.map(([X, Y, Z]) => Math.max(0, (X * x) / y + Y + (Z * (1 - x - y)) / y));
    const brightest = Math.max(...channels);
    return brightest > 0 ? `#${channels.map(channel => channelHex(channel / brightest)).join('')}` : null;
}

export const DrawnKelvin = (kelvin: number): number => Math.min(Math.max(kelvin, MIN_KELVIN), MAX_KELVIN);

const cubic = (at: number, ...factors: number[]) => factors.reduce((sum, factor) => sum * at + factor);

/** A black body's chromaticity, by the usual cubic fit of the Planckian locus. */
export function KelvinToXy(kelvin: number): { x: number; y: number } | null {
    if (!Number.isFinite(kelvin) || kelvin <= 0) return null;
    const t = DrawnKelvin(kelvin);
    if (t > 4000) {
        const x = cubic(1000 / t, -3.0258469, 2.1070379, 0.2226347, 0.24039);
        return { x, y: cubic(x, 3.081758, -5.8733867, 3.75112997, -0.37001483) };
    }
    const x = cubic(1000 / t, -0.2661239, -0.2343589, 0.8776956, 0.17991);
    if (t > 2222) return { x, y: cubic(x, -0.9549476, -1.37418593, 2.09137015, -0.16748867) };
    return { x, y: cubic(x, -1.1063814, -1.3481102, 2.18555832, -0.20219683) };
}

export function KelvinToHex(kelvin: number): string | null {
    const color = KelvinToXy(kelvin);
    return color && XyToHex(color.x, color.y);
}
