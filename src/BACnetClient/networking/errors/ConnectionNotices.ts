/*
 * Turns what happens to a network link, a BBMD registration or a packet capture into text for the
 * user, and queues it for the frontend through the sender it is given. The notices all pass
 * through SendNotification, which fills in defaults and sends them under a name. A BACnet/IP port
 * conflict at connect also opens a dialog. Nothing is kept here between calls.
 */
import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import { NETWORK_TYPE_IP_ENUMERATION } from '../../../Common/NetworkKey';
import type { HardErrorOptions } from '../../../Common/Records/Dialogs';
import type { NetworkErrorInfo, NetworkResult } from '../../../Common/Records/Network';
import {
    CAPTURE_STOPPED_NOTIFICATION,
    NETWORK_CONNECTION_NOTIFICATION,
    type NotificationRecord,
} from '../../../Common/Records/Notifications';
import type { NetworkParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import type { Lapse } from '../../../Platform/BACnetStack';
import type { Messenger } from '../../contracts';
import { ConnectionBufferToConnectionString } from '../../requests/Connections';
import { CaptureIsFull } from '../core/PcapSessionRecorder';
import { PORT_CONFLICT } from './NetworkErrors';

const logger = loggerObj.child({ label: 'NetworkConnectionManager' });

type Sender = Pick<Messenger, 'SendBACnetMessageQueue'>;

/** It opens the Connect page. A later one of the same name replaces it, and a connect that succeeds removes those of "network". */
export function SendNotification(sender: Sender, notification: NotificationRecord, name = NETWORK_CONNECTION_NOTIFICATION): void {
    // The caller's keys come last and win, even when their value is undefined: `action: undefined`
    // takes the link to the Connect page away.
    const parameters: NotificationRecord = {
        type: 'danger',
        isDismissable: true,
        action: { type: 'dialog', href: '#network' },
        ...notification,
    };
    sender.SendBACnetMessageQueue({ action: BrokerNames.EVENT_FRONTEND_NOTIFICATION, parameters: { name, parameters } });
}

function SendHardErrorDialog(sender: Sender, options: Omit<HardErrorOptions, 'type'>): void {
    const parameters: HardErrorOptions = {
        type: 'hardError',
        timestamp: new Date().toISOString(),
        acknowledgeLabel: 'OK',
        ...options,
    };
    sender.SendBACnetMessageQueue({ action: BrokerNames.EVENT_FRONTEND_OPEN_DIALOG, parameters });
}

/** Of a connect that was asked for: its user waits for it, while a link may be lost at any time. */
const isBacnetIpPortConflict = ({ networkName, error }: NetworkResult) =>
    networkName === 'BACnetIP' && error?.code !== 'CONNECTION_LOST' && !!error?.message.includes(PORT_CONFLICT);

const formatPortConflictDetails = ({ code, message }: NetworkErrorInfo) =>
    `${code}: ${message.replace(new RegExp(`(${PORT_CONFLICT}:\\s*)(\\S+)(?=\\s+is already in use)`, 'i'), '$1***$2***')}`;

/**
 * Sends one notice for a failure, and a dialog besides if the BACnet/IP port was taken at connect.
 * The request's ID ties what the user sees to the log.
 */
export function notifyNetworkFailure(sender: Sender, result: NetworkResult, block: NetworkParameters, requestId: string): void {
    const { networkName, error } = result;
    const message = `${error?.code === 'CONNECTION_LOST' ? 'Lost the connection' : 'Error connecting'} to ${networkName} network`;
    const correlation = `Correlation ID: ${requestId}`;
    // Without an error there is no reason to show or log, so the ID is all the detail there is.
    if (!error) return SendNotification(sender, { message, fullDescription: correlation });
    // `||` rather than `??`, so that an empty message gets the substitute too.
    const reason = error.message || 'Unknown network connection error';
    logger.error(`Network failure (${error.code}) [${requestId}]: ${message}: ${reason}`);
    // The reason is shown as it stands; the ID is only in the log line above.
    if (!isBacnetIpPortConflict(result))
        return SendNotification(sender, { heading: message, message, advice: reason, fullDescription: reason });

    const heading = `${message} - ${error.code}`;
    const adapter = `When trying to connect to the selected network adapter [**${block.adapter || 'Unknown'}**] an error occurred.`;
    // Blank lines keep the four parts apart as paragraphs. The notice and the dialog show the same
    // text.
    const fullDescription = [message, adapter, formatPortConflictDetails(error), correlation].join('\n\n');
    SendNotification(sender, { subType: 'networkError', heading, message, fullDescription });
    SendHardErrorDialog(sender, {
        title: 'BACnet IP Port In Use',
        message,
        subtitle: heading,
        details: fullDescription,
        fullDescription,
    });
}

/**
 * Each text completes "has ended because …" below, so it must be a clause without a full stop. The
 * Record type demands one for every Lapse.
 */
const LAPSES: Record<Lapse, string> = {
    unanswered: 'it has not answered the renewals',
    asleep: 'it ran out while this computer was asleep, or its clock was put forward',
    refused: 'it has refused us',
    linkChanged: "this computer's connection has ended or has another address",
};

/** Else the next scan would look on the local subnet alone, and seem to have found all. */
export function NotifyLapsedRegistration(sender: Sender, bbmd: Uint8Array, why: Lapse): void {
    const address = ConnectionBufferToConnectionString(NETWORK_TYPE_IP_ENUMERATION, bbmd);
    const message = `The registration with the BBMD at ${address} has ended because ${LAPSES[why]}. Broadcasts and scans stay on the local subnet until you send Register Foreign Device again.`;
    logger.warn(message);
    // A name of its own keeps this from replacing a notice about the network, and a successful
    // connect from removing it.
    SendNotification(
        sender,
        { type: 'warning', heading: 'Foreign device registration ended', message, action: undefined },
        'foreign-registration',
    );
}

/** What asks for devices is repeated by itself. */
export function NotifyMissedBroadcasts(sender: Sender, bbmd: Uint8Array): void {
    const address = ConnectionBufferToConnectionString(NETWORK_TYPE_IP_ENUMERATION, bbmd);
    const message = `The BBMD at ${address} had forgotten this computer, so what was just broadcast reached nobody. The Brindor registers again and repeats its searches: send anything else again.`;
    logger.warn(message);
    // Named apart from the ended registration, so the two can stand side by side.
    SendNotification(
        sender,
        { type: 'warning', heading: 'A broadcast reached nobody', message, action: undefined },
        'missed-broadcasts',
    );
}

/**
 * Gives cause and remedy as the middle of a sentence that NotifyEndedCapture finishes: "… because
 * the disk is full: make room, then connect again to go on recording." Each branch must therefore
 * end in words that "to go on recording" can follow. CaptureIsFull brings its own cause, such as
 * "its file has reached 100 MB".
 */
function causeAndRemedy(error: unknown): string {
    if (error instanceof CaptureIsFull) return `${error.message}: move the file away, then connect again`;
    if ((error as NodeJS.ErrnoException).code === 'ENOSPC') return 'the disk is full: make room, then connect again';
    return `its file can't be written (${messageOf(error)}): connect again`;
}

export function NotifyEndedCapture(sender: Sender, error: unknown): void {
    const message = `The packet capture has stopped because ${causeAndRemedy(error)} to go on recording.`;
    // Type and action stay at their defaults, so the notice leads to the Connect page, where the
    // remedy is carried out.
    SendNotification(sender, { heading: 'Packet capture stopped', message }, CAPTURE_STOPPED_NOTIFICATION);
}
