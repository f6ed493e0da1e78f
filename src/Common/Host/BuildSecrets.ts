/** Given when the program is built, never in the source; empty when the build has none. Never log or show them. */

/** Signs feedback and telemetry: 32 bytes as 64 hexadecimal digits. */
export const DEFAULT_FEEDBACK_HMAC_SECRET: string = import.meta.env.VITE_FEEDBACK_HMAC_SECRET || '';
/** The cloud service requires it with every anonymous registration. */
export const DEFAULT_REGISTRATION_SECRET: string = import.meta.env.VITE_REGISTRATION_SECRET || '';
