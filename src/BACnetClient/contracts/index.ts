export type { BACnetStack } from '../../Platform/BACnetStack';
export type * from './Action';
export { BACnetConstants } from './BACnetConstants';
export { systemClock, TimeStampOf, type Clock } from './Clock';
export type * from './Collaborators';
export type * from './Messenger';
export type * from './OwnDevice';
export type * from './Requests';
