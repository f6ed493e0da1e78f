/*
 * Puts together what stands behind one engine: the hosted devices, the services that answer for
 * them and the functions that configure them. `createServer` builds one `Hosting`, which the
 * services and most function groups share, so they see the same callbacks, subscriptions and
 * queues. Requests come in through `HostedRequests`, which picks the device, checks that it may
 * answer and hands the body to the service. `hostedValues` is the way for the engine to read the
 * devices' own properties.
 */
import { DecodeError } from '../Codec/DecodeError';
import type {
    Address,
    Answer,
    HostedValues,
    IncomingConfirmedRequest,
    IncomingRequest,
    RequestServer,
    Server,
    Transport,
} from '../Engine/Contracts';
import type { NetworkAddress } from '../Frame/Npdu';
import { confirmedServices } from '../Messages/Services';
import { Notifications } from './Alarms/Notifications';
import { deviceFunctions } from './DeviceFunctions';
import type { Hosting } from './Hosting';
import { Addresses } from './Model/Addresses';
import { findObject, NETWORK_PORT, type HostedDevice } from './Model/Device';
import { Due } from './Model/Due';
import { HostedDevices } from './Model/HostedDevices';
import { TooLong } from './Model/Refusal';
import { heldFunctions, heldTypes } from './Objects/All';
import { backupFunctions } from './Objects/BackupAndRestore';
import { noteNotification } from './Objects/EventLog';
import { ipBroadcastAddress, ipNodeOf, isBound } from './Objects/PortProperties';
import { secureConnectPortFunctions } from './Objects/SecureConnectPort';
import { Callbacks, type Registrations } from './Properties/Callbacks';
import { ChangedLists } from './Properties/ElementLists';
import { Building } from './Properties/HeldType';
import { PropertyReader } from './Properties/Reading';
import { PropertyWriter } from './Properties/Writing';
import { confirmedByChoice, unconfirmedByChoice } from './Services/All';
import { iAmParameters } from './Services/Discovery';
import { Changes } from './Subscriptions/Changes';
import { OpenNotifications } from './Subscriptions/OpenNotifications';
import { Subscriptions } from './Subscriptions/Subscriptions';
import { virtualNetworkFunctions } from './VirtualNetwork';

const REJECT_UNRECOGNIZED_SERVICE = 9;
const ABORT_OTHER = 0;
const ABORT_SEGMENTATION_NOT_SUPPORTED = 4;
/**
 * Octets that a reply needs in front of its body, taken off the asker's limit in `answer`.
 */
const COMPLEX_ACK_HEADER = 3;
const BACNET_IP_PORT = 56;
/** What a silenced device still hears (clause 16.1). */
const heardWhenDisabled = new Set<number>([
    confirmedServices.deviceCommunicationControl.choice,
    confirmedServices.reinitializeDevice.choice,
]);

export type HostedFunctions = ReturnType<typeof deviceFunctions> &
    ReturnType<typeof virtualNetworkFunctions> &
    ReturnType<typeof backupFunctions> &
    ReturnType<typeof secureConnectPortFunctions> &
    ReturnType<typeof heldFunctions> &
    Registrations;

/** The hosted devices behind one engine. */
export function createServer(transport: Transport): Server<HostedFunctions> {
    const log: Transport['log'] = (text, level) => transport.log(text, level);
    const callbacks = new Callbacks(log);
    const reader = new PropertyReader(callbacks);
    const due = new Due(() => transport.elapsed());
    const devices = new HostedDevices();
    const addresses = new Addresses(devices, transport);
    const open = new OpenNotifications(transport);
    // Built ahead of `hosting` because the change reports below go through it. It shares `open`
    // with the alarm notifications, so both draw on one account of what is under way.
    const subscriptions = new Subscriptions(transport, reader, open);
    const hosting: Hosting = {
        transport,
        callbacks,
        reader,
        writer: new PropertyWriter(callbacks, reader, log),
        subscriptions,
        due,
        addresses,
        open,
        notifications: new Notifications({ addresses, callbacks, due, open, transport }, noteNotification),
        changes: new Changes(due, (object, property) => subscriptions.report(object, property)),
        changedLists: new ChangedLists(),
        heldTypes,
    };
    // The groups are spread into one object, so a name used in two of them would silently go to
    // the later one.
    return {
        requests: new HostedRequests(hosting, devices),
        hosted: hostedValues(reader, devices),
        functions: {
            ...deviceFunctions(hosting, devices),
            ...virtualNetworkFunctions(hosting, devices),
            ...backupFunctions(devices),
            ...secureConnectPortFunctions(devices),
            ...heldFunctions(new Building(hosting, devices)),
            ...callbacks.registrations(),
        },
    };
}

function hostedValues(reader: PropertyReader, devices: HostedDevices): HostedValues {
    // Looked up anew at each call, as the device or its port may not exist yet when the server is
    // created. Only the device at the links is asked, not those behind it.
    const ipPort = () => devices.atLink && findObject(devices.atLink, { type: NETWORK_PORT, instance: BACNET_IP_PORT });
    return {
        node: device => devices.get(device),
        iAm(device, port) {
            const hosted = devices.get(device);
            if (!hosted) return undefined;
            // Set before the parameters are read, so that reading them already finds the port
            // through which the I-Am will leave.
            hosted.link = port;
            return iAmParameters(reader, hosted);
        },
        value(device, type, instance, property, index) {
            const hosted = devices.get(device);
            const object = hosted && findObject(hosted, { type, instance });
            return object && reader.find(object, property, index);
        },
        ipBroadcast() {
            const port = ipPort();
            return port && ipBroadcastAddress(port, reader);
        },
        ipNode() {
            const port = ipPort();
            const node = port && ipNodeOf(port, reader);
            // A node that isn't bound counts as none.
            return node && isBound(node) ? node : undefined;
        },
        routedNetworks: peer => devices.routedNetworks(peer),
    };
}

/**
 * Carries out requests for the hosted devices. A confirmed request concerns one device and gets
 * its answer at once, while an unconfirmed one may concern many and is worked through step by
 * step.
 */
class HostedRequests implements RequestServer<HostedDevice> {
    constructor(
        private readonly hosting: Hosting,
        private readonly devices: HostedDevices,
    ) {}

    nodeAt(destination: NetworkAddress | undefined, peer?: Address): HostedDevice | undefined {
        return this.devices.at(destination, peer);
    }

    answer(device: HostedDevice, request: IncomingConfirmedRequest): Answer | undefined {
        // Undefined means that nothing at all is sent, unlike a reject or an abort.
        if (this.ignores(device, request.service)) return undefined;
        // Remembers the link of the latest request, before the service runs and may read
        // properties that depend on it.
        device.link = request.from.port;
        const service = confirmedByChoice.get(request.service);
        if (!service || !device.services.has(service.supported)) return { kind: 'reject', reason: REJECT_UNRECOGNIZED_SERVICE };
        // An asker that takes 480 octets leaves 477 for the body. The service gets this number so
        // that it can stop early, and the check after it catches a body that is still too long.
        const room = request.maxApdu - COMPLEX_ACK_HEADER;
        try {
            const answer = service.answer(request.body, { device, from: request.from, room }, this.hosting);
            if (answer.kind === 'complex' && answer.body.length > room) throw new TooLong();
            return answer;
        } catch (error) {
            // Only a body that can't be decoded is rejected, and a reply that doesn't fit is
            // aborted. Anything else is logged and aborted too, so an error in a service doesn't
            // reach the engine.
            if (error instanceof DecodeError) return { kind: 'reject', reason: error.rejectReason };
            if (error instanceof TooLong) return { kind: 'abort', reason: ABORT_SEGMENTATION_NOT_SUPPORTED };
            this.fail(request, error);
            return { kind: 'abort', reason: ABORT_OTHER };
        } finally {
            // Also of what a refused request has changed before its refusal.
            this.hosting.changedLists.tell();
        }
    }

    /**
     * Hands one request to the devices it reaches, with a pause after each, so that a broadcast to
     * hundreds of devices doesn't hold up the engine or send all the answers at once.
     */
    *take(request: IncomingRequest, destination: NetworkAddress | undefined): Generator<void> {
        const service = unconfirmedByChoice.get(request.service);
        if (!service) return;
        const devices = this.devices.reached(destination, request.from);
        for (const device of devices) {
            // Between two steps a device may have been removed, or another may have taken its
            // instance. Comparing the object itself notices both.
            const isThere = this.devices.get(device.instance) === device;
            if (!isThere || device.communication === 'disabled' || !device.services.has(service.supported)) continue;
            device.link = request.from.port;
            try {
                service.take(request.body, { device, from: request.from, room: 0 }, this.hosting);
            } catch (error) {
                // An unconfirmed request has no reply to carry an error, so one that can't be
                // decoded is dropped quietly. The loop goes on with the next device.
                if (!(error instanceof DecodeError)) this.fail(request, error);
            }
            // A shared service is done after the first device that takes it. Returning at the last
            // device spares an empty step: three devices make two pauses.
            if (service.isShared || device === devices.at(-1)) return;
            yield;
        }
    }

    /**
     * Only 'disabled' closes a device to requests, and even then the two services that can end
     * that state get through.
     */
    ignores(device: HostedDevice, service: number): boolean {
        return device.communication === 'disabled' && !heardWhenDisabled.has(service);
    }

    tick(): boolean {
        const { due, notifications, subscriptions } = this.hosting;
        // The first queue that has something to do ends the turn, so due work goes ahead of
        // notifications and those ahead of subscriptions. A caller repeats this until it returns
        // false.
        return due.tick() || notifications.tick() || subscriptions.tick();
    }

    /**
     * Drops what was learned or begun on the network; the devices and their objects stay.
     */
    leaveNetwork(): void {
        this.hosting.addresses.forgetAll();
        this.hosting.subscriptions.leaveNetwork();
        this.hosting.notifications.leaveNetwork();
    }

    private fail({ service }: IncomingRequest, error: unknown): void {
        this.hosting.transport.log(`Service ${service} could not be carried out: ${String(error)}`, 'error');
    }
}
