export { Feedback } from './Feedback';
export { IsUnnamedService, RequestService, ServiceError } from './Request';
export { PlainText } from './SignedPost';
export { QUEUED_RECORD_ENDING, ResolveTelemetrySessionDirectory, Telemetry } from './Telemetry';
export { Updater } from './Updater';
export type { FeedbackSettings } from './Feedback';
export type { RequestOptions, ServiceAnswer, ServiceFailure } from './Request';
export type { Delivery, TelemetrySettings } from './Telemetry';
export type { Lookup, UpdaterSettings } from './Updater';
