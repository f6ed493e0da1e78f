/**
 * Gives TypeScript callers the type of startDisplay from display.mjs.
 */
export function startDisplay(options?: { windowManager?: boolean }): Promise<{ name: string; stop: () => void }>;
