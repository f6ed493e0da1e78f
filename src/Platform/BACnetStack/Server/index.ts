import { DecodeError } from '../Codec/DecodeError';
import type {
    Answer,
    HostedValues,
    IncomingConfirmedRequest,
    IncomingRequest,
    RequestServer,
    Server,
    Transport,
} from '../Engine/Contracts';
import { Callbacks, type Registrations } from './Callbacks';
import { Changes } from './Changes';
import { deviceFunctions } from './DeviceFunctions';
import { findObject, NETWORK_PORT, type HostedDevice } from './Devices';
import { Due } from './Due';
import { ChangedLists } from './ElementLists';
import { Building } from './HeldType';
import { heldFunctions, heldTypes } from './Objects/All';
import { ipBroadcastAddress, ipNodeOf, isBound } from './PortProperties';
import { PropertyReader } from './Reading';
import { TooLong } from './Refusal';
import { confirmedByChoice, unconfirmedByChoice } from './Services/All';
import { iAmParameters } from './Services/Discovery';
import type { Hosting } from './Services/Service';
import { Subscriptions } from './Subscriptions';
import { PropertyWriter } from './Writing';

const REJECT_UNRECOGNIZED_SERVICE = 9;
const ABORT_OTHER = 0;
const ABORT_SEGMENTATION_NOT_SUPPORTED = 4;
const COMPLEX_ACK_HEADER = 3;
const BACNET_IP_PORT = 56;
/** DeviceCommunicationControl and ReinitializeDevice: what a silenced device still hears (clause 16.1). */
const heardWhenDisabled = new Set([17, 20]);

export type HostedFunctions = ReturnType<typeof deviceFunctions> & ReturnType<typeof heldFunctions> & Registrations;

/** The hosted devices behind one engine. */
export function createServer(transport: Transport): Server<HostedFunctions> {
    const log: Transport['log'] = (text, level) => transport.log(text, level);
    const callbacks = new Callbacks(log);
    const reader = new PropertyReader(callbacks);
    const subscriptions = new Subscriptions(transport, reader);
    const due = new Due(() => transport.elapsed());
    const hosting: Hosting = {
        transport,
        callbacks,
        reader,
        writer: new PropertyWriter(callbacks, reader, log),
        subscriptions,
        due,
        changes: new Changes(due, (object, property) => subscriptions.report(object, property)),
        changedLists: new ChangedLists(),
        heldTypes,
    };
    const devices = new Map<number, HostedDevice>();
    return {
        requests: new HostedRequests(hosting, devices),
        hosted: hostedValues(reader, devices),
        functions: {
            ...deviceFunctions(hosting, devices),
            ...heldFunctions(new Building(hosting, devices)),
            ...callbacks.registrations(),
        },
    };
}

function hostedValues(reader: PropertyReader, devices: ReadonlyMap<number, HostedDevice>): HostedValues {
    const ipPort = () => {
        const [device] = devices.values();
        return device && findObject(device, { type: NETWORK_PORT, instance: BACNET_IP_PORT });
    };
    return {
        iAm(device, port) {
            const hosted = devices.get(device);
            if (!hosted) return undefined;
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
            return node && isBound(node) ? node : undefined;
        },
    };
}

class HostedRequests implements RequestServer {
    constructor(
        private readonly hosting: Hosting,
        private readonly devices: ReadonlyMap<number, HostedDevice>,
    ) {}

    answer(request: IncomingConfirmedRequest): Answer | undefined {
        const device = this.addressed(request);
        if (!device || this.ignores(request.service)) return undefined;
        const service = confirmedByChoice.get(request.service);
        if (!service || !device.services.has(service.supported)) return { kind: 'reject', reason: REJECT_UNRECOGNIZED_SERVICE };
        const room = request.maxApdu - COMPLEX_ACK_HEADER;
        try {
            const answer = service.answer(request.body, { device, from: request.from, room }, this.hosting);
            if (answer.kind === 'complex' && answer.body.length > room) throw new TooLong();
            return answer;
        } catch (error) {
            if (error instanceof DecodeError) return { kind: 'reject', reason: error.rejectReason };
            if (error instanceof TooLong) return { kind: 'abort', reason: ABORT_SEGMENTATION_NOT_SUPPORTED };
            this.fail(request, error);
            return { kind: 'abort', reason: ABORT_OTHER };
        } finally {
            // Also of what a refused request has changed before its refusal.
            this.hosting.changedLists.tell();
        }
    }

    take(request: IncomingRequest): void {
        const device = this.addressed(request);
        const service = unconfirmedByChoice.get(request.service);
        if (!device || device.communication === 'disabled' || !service || !device.services.has(service.supported)) return;
        try {
            service.take(request.body, { device, from: request.from, room: 0 }, this.hosting);
        } catch (error) {
            if (!(error instanceof DecodeError)) this.fail(request, error);
        }
    }

    ignores(service: number): boolean {
        const [device] = this.devices.values();
        return device?.communication === 'disabled' && !heardWhenDisabled.has(service);
    }

    tick(): boolean {
        return this.hosting.due.tick() || this.hosting.subscriptions.tick();
    }

    segmentation(): ReturnType<RequestServer['segmentation']> {
        const [device] = this.devices.values();
        return device?.segmentation;
    }

    /** The one device that has the link's own address. */
    private addressed({ from }: IncomingRequest): HostedDevice | undefined {
        const [device] = this.devices.values();
        if (device) device.link = from.port;
        return device;
    }

    private fail({ service }: IncomingRequest, error: unknown): void {
        this.hosting.transport.log(`Service ${service} could not be carried out: ${String(error)}`, 'error');
    }
}
