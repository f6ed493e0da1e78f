/**
 * Types the command prefix for TypeScript callers; it may be empty.
 */
export function asOrdinaryUser(folder: string): string[];
