import type { RequestEnvelope } from '../../Common/RequestEnvelope';
import type { BACnetStackParams, NumberOrText, Task } from '../../Common/Tasks';
import type { OutstandingRequests } from '../scheduling/ConnectionRateLimiter';

/** The confirmed requests that wait for a reply, as those see them who send or change the connection. */
export interface InFlightTable extends OutstandingRequests {
    /** Right after the stack has accepted the request: reply, timeout and resend find it only through this record. */
    set(networkKey: string, invokeId: NumberOrText, task: Task): boolean;
    /** Whether nobody seems to be at the station of this key: it has never answered, however long it had. */
    isVacant(networkKey: string): boolean;
    /** Whether the station of this key has answered in that run, and may lose but its long answers since; '' for one outside any. */
    mayLoseLong(networkKey: string, discoveryRunId: string): boolean;
    /** A scan begins: who was switched off may be there by now. */
    noteScan(): void;
    clear(): void;
}

/** What replies have told of the properties on the network. A Device object goes by its device key. */
export interface DevicePropertyCache {
    /**
     * Kept only for the ten properties that tell what a device can do: a bit string as "b0110…", a number as decimal text,
     * a Property_List as a list of decimal texts. A value of another form stands as it was decoded.
     */
    get(networkKey: string, propertyIdentifier: NumberOrText): unknown;
    /** Whether a value or a refusal of any property has arrived. */
    has(networkKey: string, propertyIdentifier: NumberOrText): boolean;
    /** Whether the last answer for the property was that the object has none such. Other refusals may pass. */
    isUnknownProperty(networkKey: string, propertyIdentifier: number): boolean;
    /** The device of that key; all without one. */
    clear(networkKey?: string): void;
}

/** From network keys to what the stack takes, with the connected hub in place of a BACnet/SC placeholder. False is logged. */
export interface BACnetHelpers {
    GetConnectionBuffer(networkType: number | null | undefined, connectionString: string | null | undefined): Uint8Array | false;
    NetworkKeyToBACnetStackParams(networkKey: string | null | undefined): BACnetStackParams | false;
    EnvelopeToStackParams(
        envelope: RequestEnvelope,
        objectType?: NumberOrText | null,
        objectInstance?: NumberOrText | null,
    ): BACnetStackParams | false;
    ResolveScNetworkKey<Key>(key: Key): Key | string;
}
