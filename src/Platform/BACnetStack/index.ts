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
