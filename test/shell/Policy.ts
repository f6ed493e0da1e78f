/**
 * Pages load from their own origin, without plugins or frames.
 */
export const contentSecurityPolicy = "default-src 'self'; script-src 'self'; object-src 'none'; frame-src 'none'";
