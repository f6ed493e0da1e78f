import { utf8TextOf } from './CharacterSets';
import { hexText } from './Leaves';
import { TagReader } from './TagReader';
import type { Type } from './Type';

/** The type by which the tree shows a property's value; undefined for a proprietary property. */
export type FindPropertyType = (
    objectType: number,
    property: number,
    arrayIndex: number | undefined,
) => Type<unknown> | undefined;

/** Reads octets straight into the decoded tree. It knows which object and property the octets have named last. */
export class TreeReader extends TagReader {
    objectType: number | undefined;
    property: number | undefined;
    arrayIndex: number | undefined;
    /** Counts what could not be read, so that a value with such a spot can be shown in another way. */
    faults = 0;
    /** Elements of the list that was read last. */
    count = 0;

    constructor(
        octets: Uint8Array,
        start: number,
        end: number,
        readonly findPropertyType: FindPropertyType,
    ) {
        super(octets, start, end);
    }

    utf8(at: number, end: number): string {
        return utf8TextOf(this.octets.subarray(at, end));
    }

    hex(at: number, end: number): string {
        return hexText(this.octets.subarray(at, end));
    }
}
