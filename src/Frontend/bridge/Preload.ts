/** Runs before the page's own scripts: what it sets here is all that they can reach of the program. */

const { send, invoke, invokeSync, on, off } = window.shellChannels as NonNullable<typeof window.shellChannels>;
delete window.shellChannels;

Object.assign(window, { MessageChannels: { send, invoke, invokeSync, on, off } });

export {};
