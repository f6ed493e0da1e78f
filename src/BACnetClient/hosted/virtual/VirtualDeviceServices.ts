/*
 * Judges what peers ask of the virtual devices and writes it to their history. An arriving frame
 * passes NoteReceivedPacket before the stack sees it, which works out the addressees and leaves a
 * note of a text message or list request. The stack then calls the handlers set in
 * RegisterWithStack, which check a password, store a clock offset, save a list or record a
 * message. A list request enters the history when NoteSentPacket sees its answer, since that tells
 * whether the stack accepted it. The two notes hold one request each, so frames and callbacks must
 * keep this order.
 */
import { DESTINATION_ADDRESS_BROADCAST as GLOBAL_BROADCAST_NETWORK } from '../../../Common/NetworkKey';
import { ErrorOf, InvokeIdOf, PduOf, ServiceOf, TextOf, type BACnetJSONPacket, type BACnetPacket } from '../../../Common/Packet';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { CheckVirtualDevicePassword } from '../../config/VirtualDevicePassword';
import type { BACnetStack, Clock } from '../../contracts';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { NumberIn, ObjectTypeName } from '../objects/Names';
import { DescribeOffset, type DeviceClocks } from './DeviceClocks';
import { HeardRequest, ListRequest, type Heard } from './HeardRequests';
import { SaveHeldList } from './HeldLists';
import { log, type RequestHistory } from './RequestHistory';

/** By their numbers in the requests. */
const REINITIALIZED_STATE_NAMES = [
    'coldstart',
    'warmstart',
    'start-backup',
    'end-backup',
    'start-restore',
    'end-restore',
    'abort-restore',
    'activate-changes',
] as const;
const ENABLE_DISABLE_NAMES = ['enable', 'disable', 'disable-initiation'] as const;
const MESSAGE_PRIORITY_NAMES = ['normal', 'urgent'] as const;

export type RestartReason = 'coldstart' | 'warmstart';

/**
 * A name missing from the enumeration gives 0, so the buffers that go back to the stack always get
 * a number.
 */
const errorCode = (name: string) => NumberIn('BACnetErrorCode', name) ?? 0;
const twoDigits = (value: number) => String(value).padStart(2, '0');

interface ServicesOptions {
    clock: Pick<Clock, 'now'>;
    history: RequestHistory;
    clocks: DeviceClocks;
    /** None for the Brindor device and for those that don't run. */
    deviceForInstance(instance: number): VirtualDeviceConfiguration | undefined;
    runningInstances(): number[];
    /**
     * While this is null, only a global broadcast can find addressees.
     */
    virtualNetwork(): number | null;
    restartDevice(instance: number, reason: RestartReason): void;
    /**
     * Takes the configuration's id, because the instance in use may differ from the configured one
     * during this run.
     */
    markObjectsChanged(id: string): void;
}

/**
 * Answers what the stack asks the system about peers' requests to the virtual devices. The Brindor device never takes these: it
 * is a client, which no peer may silence, restart or give another time.
 */
export class VirtualDeviceServices {
    /** Of the last frame that brought one. The stack doesn't say for whom a text message is. */
    private textMessage: { service: string; addressees: number[]; isTaken: boolean } | undefined;
    /**
     * The list request still waiting for its answer. A newer one replaces it, OnListChanged sets
     * hasChanged on it, and NoteSentPacket records and clears it.
     */
    private listRequest: (Heard & { instance: number; invokeId: number | undefined; hasChanged: boolean }) | undefined;

    constructor(private readonly options: ServicesOptions) {}

    RegisterWithStack(stack: BACnetStack): void {
        // The handlers are arrow functions held in fields, so they keep their `this` when handed
        // over bare. As ordinary methods they would lose it.
        stack.RegisterCallbackDeviceCommunicationControl(this.OnDeviceCommunicationControl);
        stack.RegisterCallbackReinitializeDevice(this.OnReinitializeDevice);
        stack.RegisterHookTextMessage(this.OnTextMessage);
        stack.RegisterCallbackSetSystemTime(this.OnSetSystemTime);
        stack.RegisterCallbackListChanged(this.OnListChanged);
    }

    /** Every frame that arrives, before the stack gets it. */
    NoteReceivedPacket({ BACnetPacket: packet }: BACnetJSONPacket): void {
        // The scan of a site brings thousands of answers, of which none matters here.
        if (!packet.ConfirmedRequestPDU && !packet.UnconfirmedRequestPDU) return;
        const service = ServiceOf(packet);
        const isTextMessage = service === 'confirmedTextMessage' || service === 'unconfirmedTextMessage';
        const heard = HeardRequest(packet);
        const list = ListRequest(packet);
        if (!isTextMessage && !heard && !list) return;

        const { history } = this.options;
        const addressees = this.AddressedVirtualDevices(packet.NPDU);
        // True when the frame names a destination address, whatever the number of devices that
        // were found for it.
        const isForOne = Boolean(packet.NPDU?.DestinationAddress?._text);
        if (heard) history.RecordMinor(addressees, heard.service, heard.detail, isForOne);
        // A list request is tied to the first addressee alone. If it reaches none of ours, the
        // earlier note stays as it was.
        const [instance] = addressees;
        if (list && instance !== undefined) {
            this.listRequest = { ...list, instance, invokeId: InvokeIdOf(packet), hasChanged: false };
        }
        if (isTextMessage) {
            const name = service === 'confirmedTextMessage' ? 'ConfirmedTextMessage' : 'UnconfirmedTextMessage';
            // Replaced even when there are no addressees: OnTextMessage then refuses the message
            // instead of recording it for the receivers of the one before.
            this.textMessage = { service: name, addressees, isTaken: false };
        }
    }

    /** Every frame that the stack sends: among them are the answers to requests for its lists. */
    NoteSentPacket(sent: BACnetJSONPacket | undefined): void {
        const request = this.listRequest;
        const packet = sent?.BACnetPacket;
        // Requires an original invoke id, which answers carry, because a request that we send
        // ourselves could happen to have the same number as the one awaited.
        if (!request || !packet || PduOf(packet)?.pdu._originalInvokeId === undefined || InvokeIdOf(packet) !== request.invokeId)
            return;
        // Cleared before recording, so that a later answer with the same invoke id isn't entered a
        // second time.
        this.listRequest = undefined;
        const refusal = refusalOf(packet);
        // Accepted without a call of OnListChanged that reported a change means that the list
        // already had this content. A refusal gets no such remark.
        const asBefore = refusal === undefined && !request.hasChanged ? ' (the saved list was already that way)' : '';
        this.options.history.Record(request.instance, request.service, request.detail + asBefore, refusal);
    }

    private AddressedVirtualDevices(npdu: BACnetPacket['NPDU']): number[] {
        const { virtualNetwork, runningInstances } = this.options;
        // A frame without a destination network gives NaN here, which equals neither number, so it
        // has no addressees among the virtual devices.
        const network = Number(npdu?.DestinationNetwork);
        if (network !== GLOBAL_BROADCAST_NETWORK && network !== virtualNetwork()) return [];
        const address = npdu?.DestinationAddress?._text;
        const running = runningInstances();
        // Without an address the whole network is meant. Otherwise the address is read as a
        // hexadecimal instance, with or without 0x: "1388" is device 5000, and "00FF" is 255, as
        // leading zeros don't count.
        return network === GLOBAL_BROADCAST_NETWORK || !address
            ? running
            : running.filter(instance => instance === Number.parseInt(address.replace(/^0x/i, ''), 16));
    }

    private readonly OnDeviceCommunicationControl = (
        instance: number,
        state: number,
        password: Uint8Array,
        isTimed: boolean,
        minutes: number,
        code: Buffer,
    ): boolean => {
        // State 1 with 5 minutes reads "disable for 5 minutes", and a number beyond the table, say
        // 7, reads "state 7". State and time serve the history text here; the answer depends on
        // the device and its password.
        const time = isTimed ? ` for ${minutes} minute${minutes === 1 ? '' : 's'}` : '';
        const detail = (ENABLE_DISABLE_NAMES[state] ?? `state ${state}`) + time;
        return this.isAllowed('DeviceCommunicationControl', detail, instance, password, code);
    };

    private readonly OnReinitializeDevice = (instance: number, state: number, password: Uint8Array, code: Buffer): boolean => {
        const name = REINITIALIZED_STATE_NAMES[state] ?? `state ${state}`;
        if (!this.isAllowed('ReinitializeDevice', name, instance, password, code)) return false;
        // The comparison also narrows the name to a RestartReason. The other states, such as
        // start-backup, are answered with true once the password is right, and nothing is
        // restarted.
        if (name === 'coldstart' || name === 'warmstart') this.options.restartDevice(instance, name);
        return true;
    };

    /** Local time, whichever service brought it. */
    private readonly OnSetSystemTime = (instance: number, ...given: number[]): boolean => {
        const { clock, clocks, history, deviceForInstance } = this.options;
        // The year counts from 1900, so 124 is 2024. The fourth value is skipped, and values that
        // are absent count as 0.
        const [year = 0, month = 0, day = 0, , hour = 0, minute = 0, second = 0, hundredths = 0] = given;
        const text = `${1900 + year}-${[month, day].map(twoDigits).join('-')} ${[hour, minute, second].map(twoDigits).join(':')}`;
        if (!deviceForInstance(instance)) {
            log.warn(`Time synchronization to ${text} for device ${instance} ignored: it is not a running virtual device.`);
            return false;
        }
        // Months arrive counted from 1, but Date counts them from 0. 30 February becomes a day in
        // March and fails the month check, and hour 24 moves to the next day and fails the day
        // check. Minute 60 stays on the same date, which is why minutes and seconds are compared
        // by themselves.
        const moment = new Date(1900 + year, month - 1, day, hour, minute, second, hundredths * 10);
        // What isn't a date runs over into another.
        if (moment.getMonth() !== month - 1 || moment.getDate() !== day || minute > 59 || second > 59) {
            history.Record(instance, 'TimeSynchronization', `to ${text}`, 'not a real date');
            return false;
        }
        // The computer's clock is left alone: the device just keeps its distance from it. If the
        // clock says 12:00:00 and the peer sends 12:05:00, the offset is 300000 ms.
        const offset = moment.getTime() - clock.now();
        clocks.set(instance, offset);
        history.Record(instance, 'TimeSynchronization', `to ${text} (${DescribeOffset(offset)})`);
        return true;
    };

    /**
     * Called once for each hosted device that the message reaches. Relies on the first call coming right after
     * `NoteReceivedPacket` was given the message's frame, which alone names the addressees. The later calls may come after others.
     */
    private readonly OnTextMessage = (
        source: number,
        hasClass: boolean,
        classNumber: number,
        classText: Buffer,
        _classLength: number,
        priority: number,
        message: Buffer,
        ...rest: unknown[]
    ): boolean => {
        const pending = this.textMessage;
        if (!pending || pending.addressees.length === 0) {
            log.warn(`Text message from device ${source} refused: it is not addressed to a running virtual device.`);
            // Taken from the end of the arguments, so what stands between the message and these
            // two buffers doesn't matter.
            const [errorClass, code] = rest.slice(-2) as [Buffer, Buffer];
            errorClass.writeUInt16LE(NumberIn('BACnetErrorClass', 'services') ?? 0);
            code.writeUInt16LE(errorCode('service-request-denied'));
            return false;
        }
        // The first call has already recorded the message for every addressee. With three
        // receivers it makes three entries, and the second and third call just accept; without
        // this there would be nine.
        if (pending.isTaken) return true;
        pending.isTaken = true;
        // A class given as text goes before its number. With number 3 and no text, an urgent
        // message reads: from device 12, class 3, urgent: "Test".
        const messageClass = classText.length > 0 ? `"${classText.toString()}"` : classNumber;
        const detail =
            `from device ${source}${hasClass ? `, class ${messageClass}` : ''}, ` +
            `${MESSAGE_PRIORITY_NAMES[priority] ?? `priority ${priority}`}: "${message.toString()}"`;
        for (const instance of pending.addressees) this.options.history.Record(instance, pending.service, detail);
        return true;
    };

    private readonly OnListChanged = (
        instance: number,
        type: number,
        objectInstance: number,
        property: number,
        elements: unknown[],
    ): void => {
        const { deviceForInstance, markObjectsChanged } = this.options;
        const objectType = ObjectTypeName(type);
        const device = deviceForInstance(instance);
        // The device itself may have been renumbered for this run.
        const saved = device && type === OBJECT_TYPE.DEVICE ? device.instance : objectInstance;
        // The configuration keeps the Device object under its configured instance. If a device set
        // up as 7001 runs as 7005, a change to Device 7005 is looked up under 7001; other objects
        // go by their own instance.
        const entry = device?.objects[objectType]?.[saved];
        // Three results: undefined when there is no saved list, which is logged; false when
        // nothing changed, which ends here quietly; true when the configuration must be marked as
        // changed.
        const hasChanged = SaveHeldList(entry, property, elements);
        if (hasChanged === undefined)
            log.warn(`Virtual device ${instance}: ${objectType} ${objectInstance} has no saved list to change.`);
        if (!device || !hasChanged) return;
        markObjectsChanged(device.id);
        // NoteSentPacket reads this when the answer leaves, so the change has to be reported
        // before that.
        if (this.listRequest) this.listRequest.hasChanged = true;
    };

    /**
     * Shared by the two services that carry a password. The code buffer is written on refusal and
     * left untouched on success. A device that isn't running gets a log line but no history entry.
     */
    private isAllowed(service: string, detail: string, instance: number, password: Uint8Array, code: Buffer): boolean {
        const { deviceForInstance, history } = this.options;
        const device = deviceForInstance(instance);
        if (!device) {
            log.warn(`${service} (${detail}) for device ${instance} refused: it is not a running virtual device.`);
            // The code differs by service, as the stack is told a reason that suits each request.
            const refusal = service === 'ReinitializeDevice' ? 'optional-functionality-not-supported' : 'password-failure';
            code.writeUInt32LE(errorCode(refusal));
            return false;
        }
        const isRight = CheckVirtualDevicePassword(device, password);
        history.Record(instance, service, detail, isRight ? undefined : 'wrong password');
        if (!isRight) code.writeUInt32LE(errorCode('password-failure'));
        return isRight;
    }
}

/**
 * Undefined stands for accepted, which takes a simple acknowledgement. Otherwise the reason is the
 * first found of error code, reject reason and abort reason, with a plain "refused" if the answer
 * names none.
 */
function refusalOf(packet: BACnetPacket): string | undefined {
    if (packet.SimpleAckPDU) return undefined;
    const text = TextOf(ErrorOf(packet), 'ErrorCode');
    return text ?? packet.RejectPDU?._rejectReason ?? packet.AbortPDU?._abortReason ?? 'refused';
}
