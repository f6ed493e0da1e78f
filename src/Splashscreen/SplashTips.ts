import { readFileSync } from 'node:fs';

const ALMOST_ONE = 0.9999999999999999;

/** The tips of a file that holds a list of texts, or a record with such a list; none when it can't be read. */
export function loadSplashTips(path: string): string[] {
    try {
        const content = JSON.parse(readFileSync(path, 'utf8')) as unknown;
        const list = Array.isArray(content) ? content : (content as { tips?: unknown }).tips;
        if (!Array.isArray(list)) return [];
        return list.flatMap(tip => (typeof tip === 'string' && tip.trim() !== '' ? [tip.trim()] : []));
    } catch {
        return [];
    }
}

export function selectRandomSplashTip(tips: readonly string[], random: () => number = Math.random): string {
    const drawn = random();
    const share = Number.isFinite(drawn) ? Math.min(Math.max(drawn, 0), ALMOST_ONE) : 0;
    return tips[Math.floor(share * tips.length)] ?? '';
}
