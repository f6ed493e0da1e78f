export type * from './Types';
export { askFile, askMessage, NativeDialogs, showFatal, type DialogBackend } from './Dialogs';
export { openExternal, openFolder, revealFile } from './OpenElsewhere';
export { openSecrets, Secrets } from './Secrets';
export { Shell } from './Shell';
export { ShellError, type ShellErrorCode } from './ShellError';
