export type * from './Types';
export { Shell } from './Shell';
export { ShellError, type ShellErrorCode } from './ShellError';
