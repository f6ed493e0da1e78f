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

const connection = {
    connectionState: enumeration('BACnetSCConnectionState'),
    connectTimestamp: dateTime,
    disconnectTimestamp: dateTime,
};

export const hubConnection = named(
    'SCHubConnection',
    sequence({
        connectionState: tagged(0, connection.connectionState),
        connectTimestamp: tagged(1, connection.connectTimestamp),
        disconnectTimestamp: tagged(2, connection.disconnectTimestamp),
        error: optional(tagged(3, error)),
        errorDetails: optional(tagged(4, characterString)),
    }),
);

const peer = (first: number) => ({
    peerAddress: tagged(first, hostNPort),
    peerVmac: tagged(first + 1, octetString),
    peerUuid: tagged(first + 2, octetString),
    error: optional(tagged(first + 3, error)),
    errorDetails: optional(tagged(first + 4, characterString)),
});

/** The tree names it like a connection to a hub: readers show both alike. */
export const hubFunctionConnection = named(
    'SCHubConnection',
    sequence({
        connectionState: tagged(0, connection.connectionState),
        connectTimestamp: tagged(1, connection.connectTimestamp),
        disconnectTimestamp: tagged(2, connection.disconnectTimestamp),
        ...peer(3),
    }),
);

export const directConnection = named(
    'SCDirectConnection',
    sequence({
        uri: tagged(0, characterString),
        connectionState: tagged(1, connection.connectionState),
        connectTimestamp: tagged(2, connection.connectTimestamp),
        disconnectTimestamp: tagged(3, connection.disconnectTimestamp),
        ...peer(4),
    }),
);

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

export const health = named(
    'Health',
    sequence({
        timestamp: tagged(0, dateTime),
        result: tagged(1, error),
        property: optional(tagged(2, propertyIdentifier)),
        details: optional(tagged(3, characterString)),
    }),
);
