/** An environment variable that overrides a build setting: every build allows it. An empty one counts as none. */
export const OverrideEnv = (name: string): string | undefined => process.env[name] || undefined;
