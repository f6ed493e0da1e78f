/*
 * Serves reading, writing and creating of File objects, with each file's octets or records kept
 * beside its object rather than in its properties. The state is built from the description at
 * first use and shared by all the services here. A request passes through `startIn`, which checks
 * access method and position, before anything is read or changed. Writes then carry the new size
 * back into the object's properties, while a change of a size property to 0 goes the other way and
 * empties the file.
 */
import { createHash } from 'node:crypto';
import { decodeApplicationValue } from '../../../src/Platform/BACnetStack/Codec/ApplicationValue';
import type { ObjectDescription, PlayedObject } from '../PlayedObject';
import type { SiteService } from '../Service';
import { numberOf, propertyNumber, Refusal } from '../Values';

/** The octets of a stream, or the records. */
type Content = Buffer | Buffer[];

declare module '../PlayedObject' {
    interface ObjectDescription {
        /**
         * Read once, when the file is first used; from then on the state in `held` counts.
         */
        content?: Content;
    }
}

const FILE = numberOf('BACnetObjectType', 'file');
const FILE_SIZE = propertyNumber('file-size');
const RECORD_COUNT = propertyNumber('record-count');
const ACCESS_METHOD = propertyNumber('file-access-method');
const STREAM_ACCESS = 1;
/**
 * As a start position it means the end of the file, and it is the lowest one that `startIn`
 * accepts.
 */
const APPEND = -1;

/** A stream lies at the start of `room`, which grows by doubling. */
interface Held {
    records: Buffer[];
    /**
     * Octets from `length` on are spare or left over from before a truncation. They stay hidden
     * because no write may start beyond `length`, so no gap can bring them up.
     */
    room: Buffer;
    length: number;
}
const held = new WeakMap<PlayedObject, Held>();

/**
 * Asks the property, not the shape of the content, so the two have to agree, as `PlayedFile` makes
 * them do by default.
 */
const isStream = (file: PlayedObject) => file.get(ACCESS_METHOD) === STREAM_ACCESS;

function heldBy(file: PlayedObject): Held {
    if (file.id.type !== FILE) throw new Refusal('services', 'inconsistent-object-type');
    if (!held.has(file)) {
        const { content = [] } = file.description;
        // Stream octets are copied because writes change them in place. Of records only the list
        // is copied below, as a write replaces whole records.
        const room = Array.isArray(content) ? Buffer.alloc(0) : Buffer.from(content);
        held.set(file, { records: Array.isArray(content) ? [...content] : [], room, length: room.length });
    }
    return held.get(file)!;
}

/**
 * One sum does for both kinds, since only one half is filled: records of 3 and 4 octets with
 * `length` 0 give 7, a stream of 7 octets has no records to add.
 */
const sizeOf = ({ records, length }: Held) => records.reduce((sum, record) => sum + record.length, length);

function showSize(file: PlayedObject): void {
    const size = sizeOf(heldBy(file));
    // Setting only what differs also lets the change handler below call this again without going
    // round in circles.
    if (file.get(FILE_SIZE) !== size) file.set(FILE_SIZE, size);
    // Looked up anew, because a size set to 0 may have made the change handler put in another
    // list.
    const { length } = heldBy(file).records;
    if (file.has(RECORD_COUNT) && file.get(RECORD_COUNT) !== length) file.set(RECORD_COUNT, length);
}

/** What a played File object holds now. */
export function ContentOf(file: PlayedObject): Content {
    // A stream comes back as a view of the room and records as the live list, so later writes can
    // show through; a caller who needs a snapshot must copy.
    const { records, room, length } = heldBy(file);
    return isStream(file) ? room.subarray(0, length) : records;
}

/** Stream access for octets, record access for a list of them. `readOnly: ['file-size']` makes it refuse truncation. */
export const PlayedFile = (instance: number, content: Content, more?: Partial<ObjectDescription>): ObjectDescription => ({
    id: `file ${instance}`,
    content,
    ...more,
    properties: {
        'file-type': 'configuration',
        'file-access-method': Number(!Array.isArray(content)),
        'file-size': [content].flat().reduce((sum, { length }) => sum + length, 0),
        ...(Array.isArray(content) && { 'record-count': content.length }),
        'read-only': false,
        ...more?.properties,
    },
});

/** Octets without a pattern, so that a misplaced chunk shows; the same for the same arguments. */
export const Scrambled = (length: number, seed = 0): Buffer =>
    createHash('shake128', { outputLength: length }).update(String(seed)).digest();

/**
 * Turns the requested start into an index, in octets or records. A start equal to the length is
 * allowed and -1 becomes it: with 10 octets, -1 gives 10 and 11 is refused.
 */
function startIn(file: PlayedObject, byStream: boolean, start: number): number {
    const { length } = ContentOf(file);
    if (byStream !== isStream(file)) throw new Refusal('services', 'invalid-file-access-method');
    if (start < APPEND || start > length) throw new Refusal('services', 'invalid-file-start-position');
    return start === APPEND ? length : start;
}

export default {
    setUp(device) {
        device.on('change', (file, property) => {
            if (file.id.type !== FILE || ![FILE_SIZE, RECORD_COUNT].includes(property) || file.get(property) !== 0) return;
            // The same state object is changed, so references to it stay valid, and the room is
            // kept for later writes. `showSize` then brings the other size property to 0 too.
            Object.assign(heldBy(file), { records: [], length: 0 });
            showSize(file);
        });
    },
    confirmed: {
        atomicReadFile(device, { fileIdentifier, accessMethod }) {
            const file = device.object(fileIdentifier);
            const { records, room, length } = heldBy(file);
            if ('streamAccess' in accessMethod) {
                const fileStartPosition = startIn(file, true, accessMethod.streamAccess.fileStartPosition);
                // Cut at `length`, not at the end of the room. With 10 octets, 5 asked from 8 on
                // give 2 octets and the end of the file.
                const end = Math.min(length, fileStartPosition + accessMethod.streamAccess.requestedOctetCount);
                const fileData = room.subarray(fileStartPosition, end);
                return { endOfFile: end === length, accessMethod: { streamAccess: { fileStartPosition, fileData } } };
            }
            const fileStartRecord = startIn(file, false, accessMethod.recordAccess.fileStartRecord);
            const end = fileStartRecord + accessMethod.recordAccess.requestedRecordCount;
            const fileRecordData = records.slice(fileStartRecord, end);
            const recordAccess = { fileStartRecord, returnedRecordCount: fileRecordData.length, fileRecordData };
            // `slice` stops at the last record by itself, so `end` may lie beyond it: 5 records
            // from 2 on in a file of 3 give one, and 7 >= 3 reports the end.
            return { endOfFile: end >= records.length, accessMethod: { recordAccess } };
        },

        atomicWriteFile(device, { fileIdentifier, accessMethod }) {
            const file = device.object(fileIdentifier);
            const state = heldBy(file);
            if (file.get('read-only')) throw new Refusal('services', 'file-access-denied');
            if ('streamAccess' in accessMethod) {
                const { fileData } = accessMethod.streamAccess;
                const fileStartPosition = startIn(file, true, accessMethod.streamAccess.fileStartPosition);
                state.length = Math.max(state.length, fileStartPosition + fileData.length);
                // Needs the new `length` from the line above. With a full room of 4 octets, 3
                // appended make `length` 7 and the room 14; `Buffer.concat` copies the old octets
                // and fills up with zeros.
                if (state.length > state.room.length) state.room = Buffer.concat([state.room], 2 * state.length);
                state.room.set(fileData, fileStartPosition);
                showSize(file);
                return { fileStartPosition };
            }
            const written = accessMethod.recordAccess.fileRecordData.map(record => Buffer.from(record));
            const fileStartRecord = startIn(file, false, accessMethod.recordAccess.fileStartRecord);
            // Replaces as many records as were written and lengthens the list where they run past
            // its end: 2 records written at 2 into a file of 3 leave 4.
            state.records.splice(fileStartRecord, written.length, ...written);
            if (written.some(({ length }) => length > 0)) showSize(file);
            // The resolved start, so that a peer that appended learns where its data went.
            return { fileStartRecord };
        },

        createObject(device, { objectSpecifier, listOfInitialValues = [] }) {
            const refusal = (code: string) => new Refusal('object', code, { firstFailedElementNumber: 0 });
            // Without an identifier `id` stays undefined and is refused just like another object
            // type.
            const id = 'objectIdentifier' in objectSpecifier ? objectSpecifier.objectIdentifier : undefined;
            if (id?.type !== FILE) throw refusal('dynamic-creation-not-supported');
            if (device.objects.some(each => each.id.type === FILE && each.id.instance === id.instance))
                throw refusal('object-identifier-already-exists');
            const method = listOfInitialValues.find(({ propertyIdentifier }) => propertyIdentifier === ACCESS_METHOD);
            // Without an initial access method the new file is a stream. The kind of empty content
            // chosen below is what tells `PlayedFile` which access to set.
            const isRecords = method && decodeApplicationValue(method.value).value !== STREAM_ACCESS;
            return device.add(PlayedFile(id.instance, isRecords ? [] : Buffer.alloc(0))).id;
        },
    },
} satisfies SiteService;
