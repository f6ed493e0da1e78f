export { IsUnnamedService, RequestService, ServiceError } from './Request';
export type { RequestOptions, ServiceAnswer, ServiceFailure } from './Request';
