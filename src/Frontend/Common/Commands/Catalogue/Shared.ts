/** The envelope, which says where and how a request goes, and the sections that pages of several families use. */
import { NETWORKS } from '../../../../Common/Networks';
import { TRANSFER_SETTINGS } from '../../../../Common/Records/Procedures';
import { CreateDefaultApdu, DEFAULT_HOP_COUNT } from '../../../../Common/RequestEnvelope';
import { BOUNDS } from '../../../../Common/taskParameters';
import { REASON_NEEDS_STACK_BINDING, REASON_NO_STACK_API } from '../Definitions';
import { ArrayIndexFields, ObjectFields, PRIORITY_FIELDS } from './Blocks';
import * as F from './Fields';

const apdu = CreateDefaultApdu();
const setByUs: F.Trait = { required: false, readOnlyReason: REASON_NEEDS_STACK_BINDING };
const setByStack: F.Trait = { required: false, readOnlyReason: REASON_NO_STACK_API };
const propertyField = F.property('propertyIdentifier', 'Property');
const typedClock = F.when(F.isNot('useSystemTime', true));

export const SHARED = F.DefineSections({
    NETWORK_TARGET: [
        'Network Target',
        'The device or address that the request goes to.',
        [
            F.choice(
                'networkType',
                'Network Type',
                NETWORKS.map(({ type, label }) => ({ value: type, label })),
                F.preset('IP'),
            ),
            F.select(
                'destinationDevice',
                'Device',
                F.optional,
                F.preset(''),
                'A discovered device. Choosing one fills in its address and route.',
            ),
            F.code(
                'connectionString',
                'Connection String',
                F.preset(''),
                F.example('e.g. 192.168.1.10:47808'),
                'The IP address and UDP port of the device, or of the router in front of it. On MS/TP, the MAC address.',
            ),
            F.flag('broadcast', 'Broadcast', 'Sends to every device on the destination network.'),
        ],
    ],
    NPDU_ROUTING: [
        'NPDU Routing',
        'For a device behind a BACnet router.',
        [
            F.number(
                'destinationNetwork',
                'Destination Network',
                BOUNDS.uint16,
                F.optional,
                'The BACnet network number: 0 is the local network, 65535 every network. Left empty it is the local network, but a broadcast needs a number.',
            ),
            F.flag('destinationNetworkBroadcast', 'All networks', 'Routers pass the request on to every network (65535).'),
            F.flag(
                'destinationNetworkAll',
                'Broadcast to all networks',
                'Broadcasts here, and has every router pass the request on.',
            ),
            F.hex(
                'destinationAddress',
                'Destination Address',
                7,
                { unit: 'hex' },
                F.optional,
                F.preset(''),
                F.example('e.g. 0A'),
                "The device's MAC address on the destination network, in hex: MS/TP station 10 is 0A.",
            ),
            F.number(
                'hopCount',
                'Hop count',
                BOUNDS.uint8,
                F.preset(DEFAULT_HOP_COUNT),
                setByUs,
                'How many routers the request may pass.',
            ),
            F.choice(
                'npduPriority',
                'Network priority',
                F.named({ normal: 'Normal', urgent: 'Urgent', critical: 'Critical equipment', lifeSafety: 'Life safety' }),
                F.preset('normal'),
                setByUs,
            ),
            F.flag('expectingReply', 'Expecting reply', setByUs),
        ],
    ],
    CONFIRMED_APDU: [
        'Confirmed APDU',
        'How long to wait for the answer, and how often to ask again.',
        [
            F.number(
                'timeoutMs',
                'Timeout (ms)',
                TRANSFER_SETTINGS.apduTimeoutMs,
                F.optional,
                'Starts as the APDU Timeout of the settings. Devices on a busy MS/TP line may need longer.',
            ),
            F.number(
                'retryCount',
                'Retries',
                F.range(0, 10),
                F.optional,
                F.preset(apdu.retries),
                'How often the request is sent again when no answer comes.',
            ),
            F.text('invokeId', 'Invoke ID', F.preset(apdu.invokeId), setByStack),
            F.text('maxApduAccepted', 'Largest answer (bytes)', F.preset(apdu.maxApduAccepted), setByStack),
            F.text('maxSegmentsAccepted', 'Most segments', F.preset(apdu.maxSegmentsAccepted), setByStack),
            F.flag(
                'segmentedResponseAccepted',
                'Segmented answer accepted',
                F.preset(apdu.segmentedResponseAccepted),
                setByStack,
            ),
        ],
    ],
    OBJECT_IDENTIFIER: ['Object', '', ObjectFields()],
    PROPERTY_REFERENCE: ['Property', '', [propertyField]],
    ARRAY_INDEX: ['Array index', 'For one element of a property that is an array.', ArrayIndexFields()],
    DEVICE_IDENTIFIER: [
        'Sender',
        '',
        [F.ownDevice('deviceInstance', 'Send as device', 'One of the devices that this Brindor hosts.')],
    ],
    CONSTRUCTED_WRITE_TARGET: [
        'Where to write',
        '',
        [...ObjectFields(), propertyField, ...ArrayIndexFields(), ...PRIORITY_FIELDS],
    ],
    DATE_TIME: [
        'Date and time',
        '',
        [
            F.flag('useSystemTime', "Use this computer's clock", F.preset(true), 'The clock is read when you press Send.'),
            F.date('date', 'Date', typedClock),
            F.time('time', 'Time', typedClock),
            F.number('hundredths', 'Hundredths', F.range(0, 99), F.optional, F.preset(0), typedClock),
        ],
    ],
});
