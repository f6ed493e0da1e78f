import { boolean, enumerated, unsigned } from '../Codec/Primitives';
import { encode } from '../Codec/Type';
import { dateTime } from '../Types/Common';
import type { HeldProperty } from './Devices';
import { always, fixed, otherwise, type Held } from './Held';
import { localTime, type DateTime } from './LocalTime';
import { properties } from './PropertyNumbers';
import { PRIORITIES } from './Reading';
import { errorCodes, Refusal } from './Refusal';
import { readAs } from './Writing';

const STREAM_ACCESS = 1;
const RECORD_ACCESS = 0;
const ANY = 255;
const NEVER: DateTime = {
    date: { year: ANY, month: ANY, day: ANY, weekday: ANY },
    time: { hour: ANY, minute: ANY, second: ANY, hundredths: ANY },
};

/** A size of 0 empties the file; others would need octets that nobody has sent (clause 12.13). */
const fileSize: HeldProperty = {
    ...otherwise(() => undefined),
    write(object, { value }, { callbacks }) {
        if (readAs(unsigned, value) !== 0) throw new Refusal(errorCodes.writeAccessDenied);
        callbacks.setter('UnsignedInteger', 0)(object, properties.fileSize, PRIORITIES);
    },
};

export const heldByFile: Held = new Map<number, HeldProperty>([
    [properties.fileSize, fileSize],
    [properties.fileAccessMethod, always(({ file }) => encode(enumerated, file?.isStream ? STREAM_ACCESS : RECORD_ACCESS))],
    [properties.readOnly, always(({ file }) => encode(boolean, !file?.isWritable))],
    [properties.archive, otherwise(fixed(boolean, false))],
    [
        properties.modificationDate,
        otherwise(({ device, file }, { callbacks }) =>
            encode(dateTime, file?.modified === undefined ? NEVER : localTime(callbacks, device, file.modified)),
        ),
    ],
]);
