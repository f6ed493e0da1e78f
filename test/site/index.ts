export { Analog, Binary, Campus, EveryType, MultiState, SmallBuilding } from './Buildings';
export type { Asked, DeviceDescription, DeviceTraits, PlayedDevice } from './PlayedDevice';
export type { ObjectDescription, PlayedObject } from './PlayedObject';
export { Site } from './Site';
export { Breakdown, objectId, propertyNumber, Refusal, Tagged, Wave } from './Values';
export { MemoryWire, UdpWire, type Outlet } from './Wire';
export { Restorable } from './services/Backup';
export { SubscriptionsOf } from './services/Cov';
export { ContentOf, PlayedFile, Scrambled } from './services/Files';
