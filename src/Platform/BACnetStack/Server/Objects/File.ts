/*
 * Serves the properties that describe a File object. AddFileObject puts the details into
 * object.file, and the rows work their values out from there at each read, so the type keeps no
 * state of its own. A peer's write of the file size is the one change handled here, and it can
 * only empty the file.
 */
import { utf8 } from '../../Codec/CharacterSets';
import { boolean, characterString, enumerated, unsigned } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { dateTime } from '../../Types/Common';
import { enableProperty } from '../Model/Creation';
import { ANY } from '../Model/Dates';
import { deviceObject, FILE, isWhole, type HeldProperty } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { readAs } from '../Properties/GivenValues';
import { always, fixed, otherwise } from '../Properties/Held';
import { heldType, type Building } from '../Properties/HeldType';
import { localTime, type DateTime } from '../Properties/LocalTime';
import { PRIORITIES } from '../Properties/Reading';

const STREAM_ACCESS = 1;
const RECORD_ACCESS = 0;
/**
 * Each field is the wildcard, which stands for a modification time that isn't known.
 */
const NEVER: DateTime = {
    date: { year: ANY, month: ANY, day: ANY, weekday: ANY },
    time: { hour: ANY, minute: ANY, second: ANY, hundredths: ANY },
};

/** A size of 0 empties the file; others would need octets that nobody has sent (clause 12.13). */
const fileSize: HeldProperty = {
    ...otherwise(fixed(unsigned, 0)),
    // Stands after the spread so that it wins over a write that the spread may bring.
    write(object, { value }, { callbacks }) {
        // A size of 100, say, is refused before the callback is reached, so the file stays as it
        // was.
        if (readAs(unsigned, value) !== 0) throw new Refusal(errorCodes.writeAccessDenied);
        // The writer's priority is not looked at; the callback gets PRIORITIES in its place.
        callbacks.setter('UnsignedInteger', 0)(object, properties.fileSize, PRIORITIES);
    },
};

/** Its contents pass through callbacks (clause 12.13). */
export const file = heldType({
    type: FILE,
    begin: () => undefined,
    rows: {
        [properties.fileType]: () => otherwise(fixed(characterString, utf8(''))),
        [properties.fileSize]: () => fileSize,
        // Only an explicit false reads as record access, so an object without file details reads
        // as stream access.
        [properties.fileAccessMethod]: () =>
            always(({ file }) => encode(enumerated, file?.isStream === false ? RECORD_ACCESS : STREAM_ACCESS)),
        // An object without file details reads as read-only.
        [properties.readOnly]: () => always(({ file }) => encode(boolean, !file?.isWritable)),
        [properties.archive]: () => otherwise(fixed(boolean, false)),
        // Compared with undefined, not tested for truth, so a time of 0 would still be converted.
        [properties.modificationDate]: () =>
            otherwise(({ device, file }, { callbacks }) =>
                encode(dateTime, file?.modified === undefined ? NEVER : localTime(callbacks, device, file.modified)),
            ),
    },
});

export function fileFunctions(building: Building) {
    return {
        AddFileObject: (
            device: number,
            instance: number,
            isWritable: boolean,
            isConfiguration: boolean,
            accessMethod: number,
        ): boolean =>
            isWhole(accessMethod, 1) &&
            building.create(file, device, instance, ({ object }) => {
                object.file = { isWritable, isConfiguration, isStream: accessMethod === STREAM_ACCESS, modified: undefined };
                // Lets peers reach the write of fileSize above, which empties the file.
                if (isWritable) object.writable.add(properties.fileSize);
                // Configuration files are listed by the Device object, so its property is enabled
                // along with the file.
                if (isConfiguration) enableProperty(deviceObject(object.device), properties.configurationFiles, true);
            }),
    };
}
