/**
 * Gives TypeScript callers the type of copyFolder from copy.mjs.
 */
export function copyFolder(from: string, to: string): void;
