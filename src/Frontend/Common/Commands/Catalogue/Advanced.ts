import { BOUNDS } from '../../../../Common/taskParameters';
import { COMMAND_CATEGORIES } from '../Definitions';
import { Overriding } from './Blocks';
import * as F from './Fields';
import { bothForms, Category, confirmed, networkLayer, unconfirmed, withoutEnvelope, type More } from './Pages';

const rawService = (maxBytes: number, examples: string) => [
    F.number('serviceChoice', 'Service number', BOUNDS.uint8, examples),
    F.hex(
        'serviceBytesHex',
        'Service data (hex)',
        maxBytes,
        F.optional,
        'What follows the service number. It must fit one message.',
    ),
];

export const sections = F.DefineSections({
    RAW_CONFIRMED_REQUEST: ['Request', '', rawService(8192, '12 is ReadProperty, 15 WriteProperty.')],
    RAW_UNCONFIRMED_REQUEST: ['Request', '', rawService(1480, '0 is I-Am, 8 Who-Is.')],
    RAW_NETWORK_MESSAGE: [
        'Message',
        '',
        [
            F.number(
                'messageType',
                'Message type',
                BOUNDS.uint8,
                "From 128 on the types are a vendor's own, and carry its identifier.",
            ),
            F.flag('useVendorIdentifier', 'With a vendor identifier'),
            F.number('vendorIdentifier', 'Vendor identifier', BOUNDS.uint16, F.withFlag('useVendorIdentifier')),
            F.hex('messageDataHex', 'Message data (hex)', 1497, F.optional),
        ],
    ],
    PRIVATE_TRANSFER: [
        'Private service',
        "As the vendor's manual describes it.",
        [
            F.number('vendorId', 'Vendor identifier', BOUNDS.uint16),
            F.number('serviceNumber', 'Service number', BOUNDS.uint32),
            F.hex('serviceParametersHex', 'Parameters (hex)', 8192, F.optional, 'Encoded with their tags.'),
        ],
    ],
});

const raw: More = {
    reply: 'Depends on what is sent',
    sendWarning: 'The bytes go out unchecked. A device may act on them, or fail on them.',
};

export const pages = Category(COMMAND_CATEGORIES.ADVANCED, [
    confirmed(
        ['SendRawConfirmedRequest', 'Raw Confirmed Request', 'Confirmed-Request'],
        'Sends any confirmed service from bytes of your own, well-formed or not.',
        [sections.RAW_CONFIRMED_REQUEST],
        raw,
    ),
    unconfirmed(
        ['SendRawUnconfirmedRequest', 'Raw Unconfirmed Request', 'Unconfirmed-Request'],
        'Sends any unconfirmed service from bytes of your own, with any hop count and priority.',
        [sections.RAW_UNCONFIRMED_REQUEST],
        {
            ...raw,
            fieldOverrides: Overriding({ readOnlyReason: null }, 'hopCount', 'npduPriority'),
        },
    ),
    networkLayer(
        ['SendRawNetworkMessage', 'Raw Network Message', 'Network layer message'],
        'Sends any message between routers from bytes of your own.',
        [sections.RAW_NETWORK_MESSAGE],
        raw,
    ),
    ...bothForms(['PrivateTransfer', 'Private Transfer'], "Calls a service of a vendor's own.", [sections.PRIVATE_TRANSFER]),
    withoutEnvelope(
        ['TestSequences', 'Test Sequences', ''],
        'Replays saved requests one after the other, and checks each answer against the one you expect.',
        [],
        {
            customPageComponent: 'TestSequences',
            messageType: 'Saved requests',
        },
    ),
]);
