/*
 * Reads, writes and shows a state that may belong to any of many enumerations, with the context
 * tag telling which. A text table gives the names, from which two maps are built, one from tag to
 * name and one back. When the module loads, an array gets one codec type per tag, and
 * propertyStates picks from it by the tag of the value or of the input. Callers see a tag and a
 * number in every case, even for a Boolean.
 */
import { EncodeError } from '../Codec/DecodeError';
import { boolean, enumeration, signed, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { CONTEXT } from '../Codec/TagReader';
import { showInto, type Type } from '../Codec/Type';

/** A value of one of many enumerations; the tag says of which. A Boolean is 0 or 1. */
export interface PropertyState {
    /**
     * The context tag, from 0 to 254; it is also the index into the array of types.
     */
    tag: number;
    value: number;
}

/** The enumerations, without "BACnet", behind the tag that stands for each. */
const tags = `
    1 BinaryPV 2 EventType 3 Polarity 4 ProgramRequest 5 ProgramState 6 ProgramError 7 Reliability 8 EventState
    9 DeviceStatus 10 EngineeringUnits 12 LifeSafetyMode 13 LifeSafetyState 14 RestartReason 15 DoorAlarmState 16 Action
    17 DoorSecuredStatus 18 DoorStatus 19 DoorValue 20 FileAccessMethod 21 LockStatus 22 LifeSafetyOperation
    23 Maintenance 24 NodeType 25 NotifyType 26 SecurityLevel 27 ShedState 28 SilencedState 30 AccessEvent
    31 AccessZoneOccupancyState 32 AccessCredentialDisableReason 33 AccessCredentialDisable 34 AuthenticationStatus
    36 BackupState 37 WriteStatus 38 LightingInProgress 39 LightingOperation 40 LightingTransition 42 BinaryLightingPV
    43 TimerState 44 TimerTransition 45 IPMode 46 NetworkPortCommand 47 NetworkType 48 NetworkNumberQuality
    49 EscalatorOperationDirection 50 EscalatorFault 51 EscalatorMode 52 LiftCarDirection 53 LiftCarDoorCommand
    54 LiftCarDriveStatus 55 LiftCarMode 56 LiftGroupMode 57 LiftFault 58 ProtocolLevel 59 AuditLevel 60 AuditOperation`;
/**
 * Each pair of number and word becomes an entry: "8 EventState" gives 8 and BACnetEventState. A
 * number must be followed by one space and its name.
 */
const enumerations = new Map(
    Array.from(tags.matchAll(/(\d+) (\w+)/g), ([, tag, name]) => [Number(tag), `BACnet${name}`] as const),
);

/**
 * The same table the other way round, so a new row above serves both directions.
 */
const tagsOfDatatypes = new Map<string, number>([...enumerations].map(([tag, name]) => [name, tag]));
const UNSIGNED = 11;

/** The tag under which a property of this datatype reports its state. */
export function propertyStateTag(datatype: string): number {
    // BOOLEAN is not in the table and needs its own line. BACnetEventState gives 8; a datatype
    // that is not in the table falls back to 11.
    if (datatype === 'BOOLEAN') return 0;
    return tagsOfDatatypes.get(datatype) ?? UNSIGNED;
}

const flag = tagged(0, boolean);
/**
 * Lets a Boolean pass as a number, so that all states share Type<number>. Showing stays as it is
 * for the flag.
 */
const flagAsNumber: Type<number> = {
    ...flag,
    // Accepts 0 and 1 alone; a 2 is refused instead of being written as true.
    write(writer, value) {
        if (value !== 0 && value !== 1) throw new EncodeError(`${value} is no BOOLEAN.`);
        flag.write(writer, value === 1);
    },
    read: reader => Number(flag.read(reader)),
};

const HIGHEST_TAG = 254;
/**
 * The index equals the tag, which the lookups below rely on. Tags 11, 41 and 63 hold plain
 * integers; a tag without a name in the table, such as 29, becomes an enumeration without a name.
 */
const states: Type<number>[] = Array.from({ length: HIGHEST_TAG + 1 }, (_, tag) => {
    if (tag === 0) return flagAsNumber;
    if (tag === UNSIGNED || tag === 63) return tagged(tag, unsigned);
    if (tag === 41) return tagged(tag, signed);
    return tagged(tag, enumeration(enumerations.get(tag)));
});

export const propertyStates: Type<PropertyState> = {
    name: 'PropertyStates',
    keys: states.map((_, tag) => CONTEXT + tag),
    // A tag outside 0 to 254 finds no entry and raises an error before anything is written.
    write(writer, { tag, value }) {
        const state = states[tag];
        if (!state) throw new EncodeError(`${tag} is no tag of a property state.`);
        state.write(writer, value);
    },
    read(reader) {
        // Undoes the offset added in keys: CONTEXT + 8 becomes 8. A key that is no context tag of
        // this range finds no entry.
        const tag = reader.key - CONTEXT;
        const state = states[tag];
        if (!state) throw reader.surprise();
        return { tag, value: state.read(reader) };
    },
    show(reader, node) {
        const state = states[reader.key - CONTEXT];
        if (!state) throw reader.surprise();
        // The member is named after the type that the tag selected, so its name in the tree
        // differs from state to state.
        showInto(state, reader, value => (node[state.name!] = value));
    },
};
