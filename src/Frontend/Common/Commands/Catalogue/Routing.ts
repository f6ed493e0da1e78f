import { BOUNDS } from '../../../../Common/taskParameters';
import { COMMAND_CATEGORIES } from '../Definitions';
import { BBMD_ADDRESS_OVERRIDES, DEFAULT_LOCAL_BROADCAST_PARAMETERS, Hidden, Overriding, WithoutRoute } from './Blocks';
import * as F from './Fields';
import { bvll, Category, networkLayer, type More } from './Pages';

const network = (key: string, ...traits: F.Trait[]) => F.number(key, 'Network number', F.NETWORK_NUMBER, ...traits);
const ipAndPort = F.example('e.g. 10.20.0.5:47808');
const bdtEntry = [
    F.code('address', 'BBMD address', ipAndPort),
    F.code(
        'mask',
        'Broadcast mask',
        F.optional,
        { pattern: 'subnetMask' },
        F.preset('255.255.255.255'),
        '255.255.255.255 sends to the BBMD itself, which nearly every site wants.',
    ),
];
const REJECTION_REASONS = [
    'Other error',
    'No route to the network',
    'Router busy',
    'Unknown message type',
    'Message too long',
    'Security error',
    'Addressing error',
];

export const sections = F.DefineSections({
    ROUTER_QUERY: [
        'Network',
        '',
        [
            F.flag('useNetworkNumber', 'Ask for one network', 'Off: every router lists all its networks.'),
            network('network', F.withFlag('useNetworkNumber')),
        ],
    ],
    I_COULD_BE_ROUTER: [
        'Offer',
        '',
        [
            network('networkNumber'),
            F.number('performanceIndex', 'Performance index', BOUNDS.uint8, F.preset(0), 'The lower, the better the connection.'),
        ],
    ],
    REJECT_MESSAGE: [
        'Rejection',
        '',
        [
            F.choice('rejectionReason', 'Reason', F.numbered(REJECTION_REASONS), F.orOther(BOUNDS.uint8), F.preset(0)),
            network('dnet', BOUNDS.uint16, 'The network that could not be reached.'),
        ],
    ],
    ROUTER_NETWORKS: [
        'Networks',
        '',
        [
            F.code(
                'networks',
                'Network numbers',
                F.optional,
                F.example('e.g. 5, 6, 2001'),
                'Split by blanks or commas. Empty means all that the router serves.',
            ),
        ],
    ],
    ROUTING_TABLE_ENTRIES: [
        'Routing table',
        '',
        [
            F.list(
                'entries',
                'Entries',
                [
                    network('dnet'),
                    F.number('portId', 'Port', BOUNDS.uint8, "The router's port to that network; 0 removes the entry."),
                    F.hex('portInfo', 'Port information', 255, F.optional),
                ],
                { maxItems: 255 },
            ),
        ],
    ],
    PTP_CONNECTION: [
        'Connection',
        '',
        [
            network('dnet'),
            F.number(
                'terminationTime',
                'Hang up after (s)',
                BOUNDS.uint8,
                F.preset(0),
                'Seconds without traffic; 0 keeps the line until it is disconnected.',
            ),
        ],
    ],
    PTP_DISCONNECTION: ['Connection', '', [network('dnet')]],
    NETWORK_NUMBER_IS: [
        'Network',
        '',
        [
            network('networkNumber'),
            F.choice('networkNumberQuality', 'The number is', F.numbered(['Learned', 'Configured']), F.preset(1)),
        ],
    ],
    FOREIGN_DEVICE_REGISTRATION: [
        'Registration',
        '',
        [
            F.number(
                'timeToLive',
                'Time to live (s)',
                BOUNDS.uint16,
                F.preset(300),
                'The registration is renewed whenever half of this time has passed. Send 0 to end it.',
            ),
        ],
    ],
    BDT_ENTRIES: [
        'Broadcast distribution table',
        'Every BBMD of the network, this one included.',
        [F.list('entries', 'Entries', bdtEntry, { maxItems: 149 })],
    ],
    FDT_ENTRY: ['Foreign device', '', [F.code('foreignDeviceAddress', 'Foreign device address', ipAndPort)]],
});

/** What routers ask and announce is for those who hear it on their network, so it goes to no other. */
const toThisNetwork: More = { defaultParameters: DEFAULT_LOCAL_BROADCAST_PARAMETERS };

/** These messages are never routed (clause 6.4.19), so no route may come in from the tree or from the page before. */
const localOnly: More = {
    ...toThisNetwork,
    fieldOverrides: {
        ...Overriding({ ignoresContext: true }, 'connectionString', 'broadcast'),
        ...WithoutRoute('This message stays on the local network.'),
    },
};

/** The stack broadcasts it on the local network whatever the destination, so the page offers no other. */
const localBroadcastOnly: More = {
    ...localOnly,
    fieldOverrides: {
        ...localOnly.fieldOverrides,
        ...Hidden('destinationDevice'),
        ...Overriding(
            { ignoresContext: true, readOnlyReason: 'This message is always a local broadcast.' },
            'connectionString',
            'broadcast',
        ),
    },
};

const message = (name: string, serviceName: string): [string, string, string] => [name, serviceName, serviceName];

export const pages = Category(COMMAND_CATEGORIES.ROUTING, [
    networkLayer(
        message('SendWhoIsRouterToNetwork', 'Who-Is-Router-To-Network'),
        'Asks routers which networks lie behind them.',
        [sections.ROUTER_QUERY],
        {
            ...toThisNetwork,
            reply: 'An I-Am-Router-To-Network from each router',
        },
    ),
    networkLayer(
        message('SendIAmRouterToNetwork', 'I-Am-Router-To-Network'),
        'What a router says to announce its networks.',
        [],
        {
            ...toThisNetwork,
            sendDisabledReason:
                'The Brindor announces only networks that it routes to, and does that by itself. To play a router, use Raw Network Message with type 1.',
        },
    ),
    networkLayer(
        message('SendICouldBeRouterToNetwork', 'I-Could-Be-Router-To-Network'),
        'Offers a dial-up connection to a network, as a half-router does.',
        [sections.I_COULD_BE_ROUTER],
        toThisNetwork,
    ),
    networkLayer(
        message('SendRejectMessageToNetwork', 'Reject-Message-To-Network'),
        "Tells a device that its message couldn't be routed, as a router does.",
        [sections.REJECT_MESSAGE],
    ),
    networkLayer(
        message('SendRouterBusyToNetwork', 'Router-Busy-To-Network'),
        'Tells devices to hold their traffic for some networks.',
        [sections.ROUTER_NETWORKS],
        {
            ...localBroadcastOnly,
            sendWarning: 'Routers that hear this may stop sending to these networks for 30 seconds.',
        },
    ),
    networkLayer(
        message('SendRouterAvailableToNetwork', 'Router-Available-To-Network'),
        'Tells devices that traffic for some networks may flow again.',
        [sections.ROUTER_NETWORKS],
        toThisNetwork,
    ),
    networkLayer(
        message('SendInitializeRoutingTable', 'Initialize-Routing-Table'),
        "Adds, changes or removes entries of a router's table.",
        [sections.ROUTING_TABLE_ENTRIES],
        {
            reply: 'Initialize-Routing-Table-Ack',
            sendWarning: 'A wrong entry cuts off every device on that network.',
            isDestructive: true,
        },
    ),
    networkLayer(
        ['SendInitializeRoutingTableQuery', 'Read Routing Table', 'Initialize-Routing-Table'],
        'Asks a router for its table, and changes nothing.',
        [],
        {
            reply: 'Initialize-Routing-Table-Ack with the table',
        },
    ),
    networkLayer(
        message('SendEstablishConnectionToNetwork', 'Establish-Connection-To-Network'),
        'Tells a half-router to dial a network.',
        [sections.PTP_CONNECTION],
        { unicastOnly: true },
    ),
    networkLayer(
        message('SendDisconnectConnectionToNetwork', 'Disconnect-Connection-To-Network'),
        'Tells a half-router to hang up.',
        [sections.PTP_DISCONNECTION],
        {
            unicastOnly: true,
            sendWarning: "The devices on that network can't be reached until the connection is made again.",
            isDestructive: true,
        },
    ),
    networkLayer(
        message('SendWhatIsNetworkNumber', 'What-Is-Network-Number'),
        'Asks for the number of the network that this computer is on.',
        [],
        {
            ...localOnly,
            reply: 'A Network-Number-Is from a device that knows it',
        },
    ),
    networkLayer(
        message('SendNetworkNumberIs', 'Network-Number-Is'),
        'Tells the devices on the local network its number. Only a router may, so the Brindor must be acting as one.',
        [sections.NETWORK_NUMBER_IS],
        {
            ...localOnly,
            sendWarning: 'Devices without a configured network number take this one.',
        },
    ),
    bvll(
        ['SendRegisterForeignDevice', 'Register Foreign Device', 'Register-Foreign-Device'],
        "Asks a BBMD on another subnet to pass its network's broadcasts on to this computer.",
        [sections.FOREIGN_DEVICE_REGISTRATION],
        {
            fieldOverrides: {
                ...BBMD_ADDRESS_OVERRIDES,
                connectionString: {
                    ...BBMD_ADDRESS_OVERRIDES.connectionString,
                    helpText:
                        "The IP address and UDP port of the BBMD. While it has registered this computer, a scan leaves out devices beside us that the BBMD doesn't reach.",
                },
            },
        },
    ),
    bvll(
        ['SendReadBroadcastDistributionTable', 'Read Broadcast Distribution Table', 'Read-Broadcast-Distribution-Table'],
        'Reads the BDT: the other BBMDs to which a BBMD passes broadcasts.',
        [],
        { reply: 'The table' },
    ),
    bvll(
        ['SendReadForeignDeviceTable', 'Read Foreign Device Table', 'Read-Foreign-Device-Table'],
        'Reads the FDT: the devices that are registered with a BBMD.',
        [],
        { reply: 'The table' },
    ),
    bvll(
        ['SendWriteBroadcastDistributionTable', 'Write Broadcast Distribution Table', 'Write-Broadcast-Distribution-Table'],
        "Replaces a BBMD's BDT. Newer BBMDs refuse this and take it through their Network Port object.",
        [sections.BDT_ENTRIES],
        {
            sendWarning: 'This replaces the whole table. A subnet that is left out no longer gets broadcasts from this BBMD.',
            isDestructive: true,
        },
    ),
    bvll(
        ['SendDeleteForeignDeviceTableEntry', 'Delete Foreign Device Table Entry', 'Delete-Foreign-Device-Table-Entry'],
        "Takes a device out of a BBMD's FDT.",
        [sections.FDT_ENTRY],
        {
            sendWarning: 'That device gets no broadcasts until it registers again.',
            isDestructive: true,
        },
    ),
]);
