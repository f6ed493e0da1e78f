/** Where this layer lies: in a build, the file that holds it. */
export const StackFile = import.meta.filename;
export { BACnetDecodeType } from './DecodeAs';
export { CreateBACnetStack, QRVBACnetStack, type BACnetStack } from './QRVBACnetStack';
export {
    encodeCovPropertyMultipleReferences,
    encodeCreateObjectInitialValues,
    encodeReadPropertyArrays,
    encodeWriteGroupChangeList,
    encodeWritePropertyArrays,
} from './Sends/Packers';
export { WRITABLE_TAG_MAX } from './Sends/Packed';
export type { PackedList, ReadPropertyElement, WritePropertyElement } from './Sends/Packers';
export type { Sends } from './Sends/index';
export { rehearse } from './Sends/Rehearsal';
export * as codec from './Encoders';
export { readFrame, type ReceivedFrame } from './Frame/Frame';
export { withoutPassword } from './Messages/Passwords';
export { DecodeError } from './Codec/DecodeError';
export { shortestReal } from './Codec/Leaves';
export { APPLICATION, CONTEXT, OPENING, TagReader } from './Codec/TagReader';
export type { Lapse } from './Engine/ForeignRegistration';
export type { HeldCertificates } from './Engine/Links';
