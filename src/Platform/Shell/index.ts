export type * from './Types';
