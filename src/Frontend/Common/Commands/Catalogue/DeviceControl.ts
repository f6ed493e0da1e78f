/** Clocks, restarts, backups and text messages. */
import { Plural } from '../../Wording/Words';
import { BOUNDS, IsPresent, MAX_UINT16 } from '../../../../Common/taskParameters';
import { IsChecked, IsNumberText, IsValueIn, type CommandForm } from '../Conditions';
import { COMMAND_CATEGORIES } from '../Definitions';
import { DEFAULT_GLOBAL_BROADCAST_PARAMETERS } from './Blocks';
import * as F from './Fields';
import { bothForms, Category, confirmed, unconfirmed, type More } from './Pages';
import { SHARED } from './Shared';

export const REINITIALIZE_RESTARTS: readonly number[] = [0, 1];
export const REINITIALIZE_ACTIVATE_CHANGES = 7;
export const DCC_DISABLE = 1;
export const DCC_DISABLE_INITIATION = 2;
const START_RESTORE = 4;

const STATES = [
    'Cold start',
    'Warm start',
    'Start backup',
    'End backup',
    'Start restore',
    'End restore',
    'Abort restore',
    'Activate changes',
];

export const sections = F.DefineSections({
    REINITIALIZE_DEVICE_CONTROL: [
        'What to do',
        '',
        [
            F.choice(
                'reinitializedStateOfDevice',
                'Action',
                F.numbered(STATES),
                F.orOther(BOUNDS.uint8),
                'What a cold start resets, beyond a warm start, is up to the maker.',
            ),
        ],
    ],
    DEVICE_COMMUNICATION_CONTROL: [
        'Communication',
        '',
        [
            F.choice(
                'enableDisable',
                'Action',
                F.numbered(['Enable', 'Disable', 'Disable initiation']),
                F.preset(0),
                'With initiation disabled the device still answers, but sends nothing of its own.',
            ),
            F.flag('useTimeDuration', 'For a limited time'),
            F.number('timeDuration', 'Duration (minutes)', F.range(1, MAX_UINT16), F.withFlag('useTimeDuration')),
        ],
    ],
    AUTHENTICATION: [
        'Password',
        '',
        [
            F.secret(
                'password',
                'Password',
                'If the device asks for one; up to 20 characters. BACnet/IP and MS/TP carry it unencrypted.',
            ),
        ],
    ],
    TEXT_MESSAGE: [
        'Message',
        '',
        [
            F.ownDevice('sourceDevice', 'Send as device'),
            F.text('messageClass', 'Class', F.optional, 'A number or a word by which the receiver sorts messages.'),
            F.choice(
                'messagePriority',
                'Priority',
                F.named({ normal: 'Normal', urgent: 'Urgent' }),
                F.optional,
                F.preset('normal'),
            ),
            F.area('message', 'Message'),
        ],
    ],
});

function reinitializeWarning({ reinitializedStateOfDevice: state }: Readonly<CommandForm>): string {
    if (!IsPresent(state)) return '';
    if (IsValueIn(state, REINITIALIZE_RESTARTS)) return 'The device restarts and stops answering until it is back up.';
    if (IsValueIn(state, [REINITIALIZE_ACTIVATE_CHANGES]))
        return 'The device applies its pending network changes, and may drop off the network while it does.';
    return 'This is one step of a backup or restore. Use the Backup and Restore page to run the whole procedure.';
}

function communicationWarning({ enableDisable, useTimeDuration, timeDuration }: Readonly<CommandForm>): string {
    const period =
        IsChecked(useTimeDuration) && IsNumberText(timeDuration)
            ? `for ${Plural(Number(timeDuration), 'minute')}`
            : 'until you send Enable';
    if (IsValueIn(enableDisable, [DCC_DISABLE])) return `The device stops answering almost everything ${period}.`;
    return IsValueIn(enableDisable, [DCC_DISABLE_INITIATION]) ? `The device stops sending messages of its own ${period}.` : '';
}

const setsClocks: More = {
    payloadAdapter: 'timeSynchronization',
    defaultParameters: DEFAULT_GLOBAL_BROADCAST_PARAMETERS,
    sendWarning: 'Every device that hears this sets its clock. Schedules and logs follow the new time.',
};

/** A procedure waits longer and asks more often than a single request; only what is typed on its own page changes that. */
const procedureDefault = (placeholder: string) => ({ defaultValue: null, ignoresContext: true, placeholder });

export const pages = [
    ...Category(COMMAND_CATEGORIES.TIME, [
        unconfirmed(
            ['SendTimeSynchronization', 'Time Synchronization', 'TimeSynchronization'],
            'Sets the clocks of devices to a local time.',
            [SHARED.DATE_TIME],
            setsClocks,
        ),
        unconfirmed(
            ['SendUTCTimeSynchronization', 'UTC Time Synchronization', 'UTCTimeSynchronization'],
            'Sets the clocks of devices from UTC; each takes off its own UTC_Offset, which is -60 in Central Europe. A typed time is taken as UTC.',
            [SHARED.DATE_TIME],
            setsClocks,
        ),
    ]),
    ...Category(COMMAND_CATEGORIES.DEVICE, [
        confirmed(
            ['SendReinitializeDevice', 'Reinitialize Device', 'ReinitializeDevice'],
            'Restarts a device, or has it apply changed network settings.',
            [sections.REINITIALIZE_DEVICE_CONTROL, sections.AUTHENTICATION],
            {
                payloadAdapter: 'reinitializeDevice',
                sendWarning: reinitializeWarning,
                isDestructive: form =>
                    IsValueIn(form.reinitializedStateOfDevice, [
                        ...REINITIALIZE_RESTARTS,
                        START_RESTORE,
                        REINITIALIZE_ACTIVATE_CHANGES,
                    ]),
            },
        ),
        confirmed(
            ['SendDeviceCommunicationControl', 'Device Communication Control', 'DeviceCommunicationControl'],
            'Silences a device that floods the network, or lets it talk again.',
            [sections.DEVICE_COMMUNICATION_CONTROL, sections.AUTHENTICATION],
            {
                payloadAdapter: 'deviceCommunicationControl',
                sendWarning: communicationWarning,
                isDestructive: form => IsValueIn(form.enableDisable, [DCC_DISABLE, DCC_DISABLE_INITIATION]),
            },
        ),
        confirmed(
            ['RunBackupRestore', 'Backup and Restore', 'ReinitializeDevice, AtomicReadFile, AtomicWriteFile'],
            "Saves a device's configuration to a file on this computer, or puts a saved one back.",
            [],
            {
                customPageComponent: 'BackupRestoreProcedure',
                reply: 'Progress, step by step',
                fieldOverrides: { timeoutMs: procedureDefault('6000'), retryCount: procedureDefault('2') },
            },
        ),
        unconfirmed(
            ['RunSCCertificateProcedure', 'BACnet/SC Certificates', ''],
            "Renews a BACnet/SC device's certificate, or changes the issuers that it trusts.",
            [],
            {
                customPageComponent: 'SCCertificateProcedure',
                messageType: 'Procedure',
                reply: 'Progress, step by step',
                unicastOnly: true,
            },
        ),
    ]),
    ...Category(
        COMMAND_CATEGORIES.MESSAGE,
        bothForms(['TextMessage', 'Text Message'], 'Sends a line of text to a workstation or display.', [sections.TEXT_MESSAGE], {
            payloadAdapter: 'textMessage',
        }),
    ),
];
