/**
 * A program that was built with services of its own keeps to them. Variables with names as common as TELEMETRY_URL may be
 * there for other programs, and would lead astray what is sent from a customer's computer.
 */
const namesServices = [
    import.meta.env.VITE_UPDATE_BASE_URL,
    import.meta.env.VITE_FEEDBACK_URL,
    import.meta.env.VITE_TELEMETRY_URL,
    import.meta.env.VITE_CLOUD_API_BASE_URL,
].some(Boolean);

/** An environment variable that overrides a build setting, in builds for trials and tests alone. An empty one counts as none. */
export const OverrideEnv = (name: string): string | undefined => (namesServices ? undefined : process.env[name] || undefined);
