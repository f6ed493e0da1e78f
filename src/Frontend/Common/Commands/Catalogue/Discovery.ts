import { BOUNDS } from '../../../../Common/taskParameters';
import { IsChecked, IsNumberText, type CommandForm } from '../Conditions';
import { COMMAND_CATEGORIES, type CommandSurroundings } from '../Definitions';
import { DEFAULT_GLOBAL_BROADCAST_PARAMETERS, DEFAULT_WHO_IS_PARAMETERS, IsAbove, IsHalfGiven, ObjectFields } from './Blocks';
import * as F from './Fields';
import { Category, unconfirmed } from './Pages';
import { SHARED } from './Shared';

const objectName = (...traits: F.Trait[]) => F.text('objectName', 'Object name', ...traits);

export const sections = F.DefineSections({
    DEVICE_RANGE: [
        'Device range',
        'Only devices with an instance in this range answer. Leave both empty to ask all.',
        [
            F.instance('deviceInstanceRangeLowLimit', 'Lowest instance', F.optional),
            F.instance('deviceInstanceRangeHighLimit', 'Highest instance', F.optional),
        ],
    ],
    WHO_HAS_TARGET: [
        'Object to find',
        '',
        [
            F.choice('whoHasMode', 'Find by', ['Object Name', 'Object Identifier'], F.preset('Object Name')),
            objectName(F.when(F.is('whoHasMode', 'Object Name')), 'The whole name, with its capitals.'),
            ...ObjectFields('object', 'Object', F.when(F.isNot('whoHasMode', 'Object Name'))),
        ],
    ],
    I_HAVE: [
        'Announcement',
        '',
        [
            F.instance(
                'deviceInstance',
                'Device instance',
                F.preset(F.DEFAULT_LOCAL_DEVICE_INSTANCE),
                { ignoresContext: true },
                'The device said to hold the object.',
            ),
            objectName(),
        ],
    ],
    DEVICE_IDENTITY: [
        'Device identity',
        'As on the label of the device.',
        [
            F.number('vendorId', 'Vendor identifier', BOUNDS.uint16),
            F.text('modelName', 'Model name'),
            F.text('serialNumber', 'Serial number'),
        ],
    ],
    YOU_ARE_ASSIGNMENT: [
        'What to assign',
        '',
        [
            F.flag('useDeviceIdentifier', 'Assign a device instance', F.preset(true)),
            F.instance(
                'deviceInstance',
                'New device instance',
                F.withFlag('useDeviceIdentifier'),
                { ignoresContext: true },
                '4194303 makes the device unconfigured again.',
            ),
            F.flag('useDeviceMACAddress', 'Assign a MAC address', 'For MS/TP devices.'),
            F.hex('deviceMACAddress', 'New MAC address (hex)', 7, F.withFlag('useDeviceMACAddress'), F.example('e.g. 0A')),
        ],
    ],
});

function checkDeviceRange({
    deviceInstanceRangeLowLimit: low,
    deviceInstanceRangeHighLimit: high,
}: Readonly<CommandForm>): string {
    if (IsHalfGiven(low, high)) return 'Give both the lowest and the highest instance, or neither.';
    return IsAbove(low, high) ? 'The lowest instance is above the highest.' : '';
}

function checkHosted({ deviceInstance }: Readonly<CommandForm>, surroundings?: CommandSurroundings): string {
    const hosted = (surroundings?.localDeviceInstances ?? []).map(Number);
    if (!IsNumberText(deviceInstance) || hosted.length === 0 || hosted.includes(Number(deviceInstance))) return '';
    return `The QRV BACnet Stack can only announce a device it holds, so it can't send an I-Am for ${Number(deviceInstance)}. Choose one of this Brindor's own devices: ${hosted.join(', ')}.`;
}

const toEveryone = { defaultParameters: DEFAULT_GLOBAL_BROADCAST_PARAMETERS };

export const pages = Category(COMMAND_CATEGORIES.DISCOVERY, [
    unconfirmed(['SendWhoIs', 'Who-Is', 'Who-Is'], 'Asks devices to say who and where they are.', [sections.DEVICE_RANGE], {
        reply: 'An I-Am from each device',
        defaultParameters: DEFAULT_WHO_IS_PARAMETERS,
        crossFieldCheck: checkDeviceRange,
    }),
    unconfirmed(
        ['SendIAm', 'I-Am', 'I-Am'],
        "Announces one of this Brindor's devices, so that others learn its address.",
        [SHARED.DEVICE_IDENTIFIER],
        {
            ...toEveryone,
            crossFieldCheck: checkHosted,
        },
    ),
    unconfirmed(
        ['SendWhoHas', 'Who-Has', 'Who-Has'],
        'Finds the device that holds an object, by its name or its identifier.',
        [sections.WHO_HAS_TARGET, sections.DEVICE_RANGE],
        {
            ...toEveryone,
            reply: 'An I-Have from each device that has it',
            backendEvent: 'EVENT_BACNET_CLIENT_SEND_WHO_HAS_WITH_OBJECT_NAME',
            payloadAdapter: 'whoHas',
            crossFieldCheck: checkDeviceRange,
        },
    ),
    unconfirmed(
        ['SendIHave', 'I-Have', 'I-Have'],
        'Announces that a device holds an object, as if a Who-Has had asked.',
        [SHARED.OBJECT_IDENTIFIER, sections.I_HAVE],
        toEveryone,
    ),
    unconfirmed(
        ['SendWhoAmI', 'Who-Am-I', 'Who-Am-I'],
        'Plays a new device that asks a supervisor for its device instance.',
        [sections.DEVICE_IDENTITY],
        {
            ...toEveryone,
            reply: 'A You-Are, if a supervisor knows the device',
        },
    ),
    unconfirmed(
        ['SendYouAre', 'You-Are', 'You-Are'],
        'Gives the device with this vendor, model and serial number its instance or MAC address.',
        [sections.DEVICE_IDENTITY, sections.YOU_ARE_ASSIGNMENT],
        {
            ...toEveryone,
            reply: 'An I-Am from the device',
            sendWarning: 'The device takes the new identity at once. Whatever refers to its old one stops working.',
            crossFieldCheck: form =>
                IsChecked(form.useDeviceIdentifier) || IsChecked(form.useDeviceMACAddress)
                    ? ''
                    : 'Assign a device instance, a MAC address, or both.',
        },
    ),
]);
