// What the system encodes itself, for the raw send, it encodes with these: each type of clause 21 is declared once.

export { utf8 } from './Codec/CharacterSets';
export { listOf } from './Codec/Constructed';
export * as primitives from './Codec/Primitives';
export type { BACnetDate, BACnetTime } from './Codec/Primitives';
export { tagged } from './Codec/Tagged';
export { CLOSING, OPENING } from './Codec/TagReader';
export { decode, encode, writeTag, type Type, type ValueOf } from './Codec/Type';
export { Writer } from './Codec/Writer';
export { confirmedServices } from './Messages/Services';
export { rawValue } from './Sends/Values';
export { colorCommand, dateTime, deviceObjectPropertyReference, hostNPort, lightingCommand, xyColor } from './Types/Common';
export { eventParameter, faultParameter } from './Types/Events';
export { calendarEntry, dailySchedule, dateRange, destination, specialEvent } from './Types/Schedules';
