import type { NetworkTypeNumber } from '../../Common/NetworkKey';
import type { PropertyResult } from '../../Common/Packet';
import { Member, TextOf } from '../../Common/Packet';
import type { TaskMeta } from '../../Common/Tasks';
import { DecodeError, readFrame, TagReader } from '../../Platform/BACnetStack';
import { BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME } from '../discovery/DiscoveryCapabilities';

/** An acknowledgement can fail the reading of an object just as a refusal does. Our stack aborts none for its content. */

export interface LinkFrame {
    octets: Uint8Array;
    networkType: NetworkTypeNumber;
}

/** The decode ends at a tag of the wrong length, and looks the same as for a vendor's value that merely stands last. */
function breaksOff({ octets, networkType }: LinkFrame): boolean {
    const parameters = readFrame(networkType, octets)?.body?.rest() ?? new Uint8Array();
    try {
        return new TagReader(parameters).takeTagged().length < parameters.length;
    } catch (error) {
        if (error instanceof DecodeError) return true;
        throw error;
    }
}

/** Whether this answer to a step of reading a whole object leaves out what smaller reads may still bring. */
export function IsIncompleteAnswer(
    step: NonNullable<TaskMeta['objectRead']>,
    results: readonly PropertyResult[],
    frame: LinkFrame,
): boolean {
    if (breaksOff(frame)) return true;
    if (step === 'standard-property') return false;
    if (step !== 'all') return Member(results[0]?.value, 'UnknownAPDU') !== undefined;
    // Every object has a name. Some devices answer with nothing, or take ALL for a property that they lack.
    return !results.some(
        ({ property, error }) =>
            property === BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME || TextOf(error, 'ErrorCode') === 'unknownObject',
    );
}
