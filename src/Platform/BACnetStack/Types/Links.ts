/*
 * Composes the data types for address tables, routers, port permissions, secure connections and
 * health reports. The connection types are built from three helpers, each of which takes a first
 * tag number and returns members tagged in a row from there. A sequence spreads the helpers one
 * after another, so each start has to be the number after the last tag of the part before it.
 * Nothing here keeps state.
 */
import { named, optional, sequence } from '../Codec/Constructed';
import { boolean, characterString, enumeration, octetString, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { dateTime, error, hostNPort, propertyIdentifier } from './Common';

// What the Network Port objects hold.

export const bdtEntry = named(
    'BDTEntry',
    sequence({ bbmdAddress: tagged(0, hostNPort), broadcastMask: optional(tagged(1, octetString)) }),
);

export const fdtEntry = named(
    'FDTEntry',
    sequence({
        bacnetIpAddress: tagged(0, octetString),
        timeToLive: tagged(1, unsigned),
        remainingTimeToLive: tagged(2, unsigned),
    }),
);

/**
 * The status names no enumeration, unlike the connection state further down. The performance index
 * may be missing.
 */
export const routerEntry = named(
    'RouterEntry',
    sequence({
        networkNumber: tagged(0, unsigned),
        macAddress: tagged(1, octetString),
        status: tagged(2, enumeration()),
        performanceIndex: optional(tagged(3, unsigned)),
    }),
);

export const vmacEntry = named(
    'VMACEntry',
    sequence({ virtualMacAddress: tagged(0, octetString), nativeMacAddress: tagged(1, octetString) }),
);

export const portPermission = named('PortPermission', sequence({ portId: tagged(0, unsigned), enabled: tagged(1, boolean) }));

/**
 * Takes three tags in a row: connection(1) gives state 1, connect time 2 and disconnect time 3, so
 * the next part must start at 4.
 */
const connection = (first: number) => ({
    connectionState: tagged(first, enumeration('BACnetSCConnectionState')),
    connectTimestamp: tagged(first + 1, dateTime),
    disconnectTimestamp: tagged(first + 2, dateTime),
});
/** Of a connection that came to nothing, its peer may be unknown. */
const peer = (first: number) => ({
    peerAddress: optional(tagged(first, hostNPort)),
    peerVmac: optional(tagged(first + 1, octetString)),
    peerUuid: optional(tagged(first + 2, octetString)),
});
/**
 * Takes two tags, and both members are optional, so a connection without an error simply lacks
 * them.
 */
const failure = (first: number) => ({
    error: optional(tagged(first, error)),
    errorDetails: optional(tagged(first + 1, characterString)),
});

/**
 * Tags 0 to 2 come from the connection and 3 to 4 from the failure; no peer is part of this one.
 */
export const hubConnection = named('SCHubConnection', sequence({ ...connection(0), ...failure(3) }));

/** The tree names it like a connection to a hub: readers show both alike. */
export const hubFunctionConnection = named('SCHubConnection', sequence({ ...connection(0), ...peer(3), ...failure(6) }));

/**
 * The URI takes tag 0 and moves everything else up by one: connection 1 to 3, peer 4 to 6, failure
 * 7 to 8. A member added in the middle means raising every start after it.
 */
export const directConnection = named(
    'SCDirectConnection',
    sequence({ uri: tagged(0, characterString), ...connection(1), ...peer(4), ...failure(7) }),
);

/**
 * Written out because the helpers do not fit: the peer's address and the error are required here,
 * while peer() and failure() make them optional.
 */
export const failedConnectionRequest = named(
    'SCFailedConnectionRequest',
    sequence({
        timestamp: tagged(0, dateTime),
        peerAddress: tagged(1, hostNPort),
        peerVmac: optional(tagged(2, octetString)),
        peerUuid: optional(tagged(3, octetString)),
        error: tagged(4, error),
        errorDetails: optional(tagged(5, characterString)),
    }),
);

/**
 * The result is required and has the type of an error; the property and the details may be
 * missing.
 */
export const health = named(
    'Health',
    sequence({
        timestamp: tagged(0, dateTime),
        result: tagged(1, error),
        property: optional(tagged(2, propertyIdentifier)),
        details: optional(tagged(3, characterString)),
    }),
);
