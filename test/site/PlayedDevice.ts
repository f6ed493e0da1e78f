import { EventEmitter } from 'node:events';
import { defaultBACnetEnumerations } from '../../src/Enumerations/NameTables';
import { DecodeError } from '../../src/Platform/BACnetStack/Codec/DecodeError';
import { HIGHEST_INSTANCE } from '../../src/Platform/BACnetStack/Codec/Primitives';
import { decode, encode, type Type } from '../../src/Platform/BACnetStack/Codec/Type';
import type { ApduHeader } from '../../src/Platform/BACnetStack/Frame/Apdu';
import { confirmedServices, unconfirmedServices } from '../../src/Platform/BACnetStack/Messages/Services';
import { error as plainError } from '../../src/Platform/BACnetStack/Types/Common';
import { PlayedObject, type ObjectDescription, type Properties } from './PlayedObject';
import type { ConfirmedName, Peer, RequestOf, ServiceName, UnconfirmedName } from './Service';
import type { Site } from './Site';
import type { Station } from './Station';
import { apduOf, MAX_SEGMENTS, Transactions, type Answer, type Request } from './Transactions';
import { Breakdown, dateOf, numberOf, objectId, Refusal, timeOf, type ObjectIdentifier } from './Values';

/** How a device behaves. A test may change `device.traits` at any time. */
export interface DeviceTraits {
    maxApdu: number;
    segmentation: 'segmented-both' | 'segmented-transmit' | 'segmented-receive' | 'no-segmentation';
    /** Services that it rejects as unrecognised, or overhears. */
    without: ServiceName[];
    /** Has ReadPropertyMultiple, but not ALL, REQUIRED and OPTIONAL: it answers an Error, or takes them for unknown properties. */
    refusesAll?: boolean | 'as a property';
    /** Sends its I-Am to the one who asked. */
    unicastIAm?: boolean;
    /** Switched off: hears nothing and says nothing. */
    silent?: boolean;
    /** Before each frame that it sends. */
    delayMs?: number;
    /** From one frame that it sends to the next: it stands on a slow line. */
    everyMs?: number;
    /** Until it takes a segment, or its acknowledgement, for lost. */
    segmentTimeoutMs?: number;
    /** Every n-th frame is lost, counted in each direction. */
    loseEvery?: number;
    /** Frames with more octets in their APDU are lost, in both directions: a tunnel or a switch on the way doesn't take them. */
    losesOver?: number;
    /** Its broadcasts reach nobody, as with a wrong subnet mask. */
    isUnheard?: boolean;
    /** What doesn't fit an answer to a backward ReadRange it leaves out at the wrong end: the newest records. */
    keepsOldestRecords?: boolean;
    /** By how much the sequence numbers of its logs are ahead of what their Total_Record_Count says. */
    sequenceNumbersAhead?: number;
    /** Sees each request before its service does, and may throw a Refusal or a Breakdown. */
    before?(asked: Asked): void;
}

export interface DeviceDescription extends Partial<DeviceTraits> {
    instance: number;
    name?: string;
    /** Of the Device object. */
    properties?: Properties;
    objects?: ObjectDescription[];
    /** It stands on this network, behind the device that `routes` it or else behind a router that is no device. */
    network?: number;
    /** Its address there; the next free one when absent. */
    mac?: number[];
    routes?: number[];
}

/** A request as the codec reads it. */
export type Asked<Name extends ServiceName = ServiceName> = {
    [N in Name]: { device: number; service: N; request: RequestOf<N>; from: string; at: number };
}[Name];

interface Codec {
    choice: number;
    request: Type<unknown>;
    ack?: Type<unknown>;
    error?: Type<unknown>;
}
type Handler = (device: PlayedDevice, request: unknown, peer: Peer) => unknown;

const byChoice = (codecs: Record<string, Codec>) =>
    new Map(Object.entries(codecs).map(([name, codec]) => [codec.choice, { name: name as ServiceName, ...codec }]));
const codecs = { confirmedRequest: byChoice(confirmedServices), unconfirmedRequest: byChoice(unconfirmedServices) };

const DEVICE = numberOf('BACnetObjectType', 'device');
const keyOf = ({ type, instance }: ObjectIdentifier) => type * (HIGHEST_INSTANCE + 1) + instance;

function bitsOf(table: string, isSet: (name: string, bit: number) => boolean): string {
    const names = defaultBACnetEnumerations.en?.[table] ?? {};
    const length = Math.max(...Object.keys(names).map(Number)) + 1;
    return Array.from({ length }, (_, bit) => Number(isSet(names[bit] ?? '', bit))).join('');
}

const everyDevice: Properties = {
    'vendor-name': 'Played Controls',
    'vendor-identifier': 999,
    'model-name': 'PC-100',
    'firmware-revision': '2.4.1',
    'application-software-version': '1.0',
    'protocol-version': 1,
    'protocol-revision': 22,
    'apdu-timeout': 3000,
    'number-of-apdu-retries': 3,
    'max-segments-accepted': MAX_SEGMENTS,
    'database-revision': 1,
    'local-date': () => dateOf(new Date()),
    'local-time': () => timeOf(new Date()),
};

export class PlayedDevice extends EventEmitter<{ change: [object: PlayedObject, property: number]; restart: [] }> {
    readonly instance: number;
    readonly traits: DeviceTraits;
    /** Its Device object. */
    readonly self: PlayedObject;
    /** See `perDevice`. */
    readonly memory = new Map<symbol, unknown>();
    private readonly byId = new Map<number, PlayedObject>();
    private readonly frames = { heard: 0, sent: 0 };
    private readonly transactions: Transactions;
    private lineIsFreeAt = 0;

    constructor(
        readonly site: Site,
        public station: Station,
        readonly description: DeviceDescription,
        /** Where it stands behind its station, when that is a router. */
        readonly behind?: Peer['behind'],
    ) {
        super();
        const { instance, name = `Device ${instance}`, properties, objects = [], ...traits } = description;
        this.instance = instance;
        this.traits = { maxApdu: 1476, segmentation: 'segmented-both', without: [], ...traits };
        this.transactions = new Transactions({ traits: this.traits, send: (...sent) => this.send(...sent), after: site.after });
        this.self = this.add({
            id: `device ${instance}`,
            name,
            shared: everyDevice,
            properties: { ...this.facts(), ...properties },
        });
        for (const object of objects) this.add(object);
    }

    /** "ip:port": its own, or its router's. */
    get address(): string {
        return this.station.address;
    }

    get objects(): PlayedObject[] {
        return [...this.byId.values()];
    }

    /** Throws the Refusal that a peer gets. */
    object(id: string | ObjectIdentifier): PlayedObject {
        const { type, instance } = objectId(id);
        const found = type === DEVICE && instance === HIGHEST_INSTANCE ? this.self : this.byId.get(keyOf({ type, instance }));
        if (!found) throw new Refusal('object', 'unknown-object');
        return found;
    }

    add(description: ObjectDescription): PlayedObject {
        const object = new PlayedObject(description, this.changed);
        this.byId.set(keyOf(object.id), object);
        return object;
    }

    remove(id: string | ObjectIdentifier): void {
        this.byId.delete(keyOf(objectId(id)));
    }

    /** Its objects keep their values; what its services held, such as subscriptions, is gone. */
    restart(): void {
        this.memory.clear();
        this.emit('restart');
        this.announce();
    }

    announce(to?: Peer): void {
        const iAm = {
            iAmDeviceIdentifier: this.self.id,
            maxApduLengthAccepted: this.traits.maxApdu,
            segmentationSupported: numberOf('BACnetSegmentation', this.traits.segmentation),
            vendorId: Number(this.self.get('vendor-identifier')),
        };
        this.tell('iAm', iAm, to);
    }

    /** Without a peer it is a broadcast. */
    tell<Name extends UnconfirmedName>(service: Name, request: RequestOf<Name>, to?: Peer): void {
        const codec: Codec = unconfirmedServices[service];
        this.send(to, apduOf({ kind: 'unconfirmedRequest', service: codec.choice }, encode(codec.request, request)));
    }

    ask<Name extends ConfirmedName>(service: Name, request: RequestOf<Name>, to: Peer): Promise<Answer> {
        const codec: Codec = confirmedServices[service];
        return this.transactions.ask(to, codec.choice, encode(codec.request, request));
    }

    /** Any octets as an APDU. */
    send(to: Peer | undefined, apdu: Uint8Array, expectingReply = false): void {
        if (this.loses('sent', apdu.length) || (!to && this.traits.isUnheard)) return;
        const send = () => this.station.sendApdu(to, apdu, { source: this.behind, expectingReply });
        const { delayMs = 0, everyMs = 0 } = this.traits;
        const now = performance.now();
        this.lineIsFreeAt = Math.max(this.lineIsFreeAt, now) + everyMs;
        const wait = this.lineIsFreeAt - now + delayMs;
        if (wait > 0) this.site.after(wait, send);
        else send();
    }

    hear(peer: Peer, header: ApduHeader, body: Uint8Array): void {
        if (this.loses('heard', body.length)) return;
        if (header.kind === 'confirmedRequest') {
            const whole = this.transactions.collect(peer, header, body);
            if (whole) this.answer(peer, header, whole);
        } else if (header.kind === 'unconfirmedRequest') {
            try {
                this.serve(peer, codecs[header.kind].get(header.service), body);
            } catch (error) {
                if (!(error instanceof Refusal || error instanceof Breakdown || error instanceof DecodeError)) throw error;
            }
        } else this.transactions.take(peer, header);
    }

    private readonly changed = (object: PlayedObject, property: number) => void this.emit('change', object, property);

    private facts(): Properties {
        const plainly = (name: string) => name.replaceAll('-', '').toLowerCase();
        return {
            'object-list': () => this.objects.map(({ id }) => id),
            'max-apdu-length-accepted': () => this.traits.maxApdu,
            'segmentation-supported': () => this.traits.segmentation,
            'protocol-object-types-supported': () => {
                const types = new Set(this.objects.map(({ id }) => id.type));
                return bitsOf('BACnetObjectType', (_, bit) => types.has(bit));
            },
            'protocol-services-supported': () => {
                const served = (Object.keys(this.site.handlers.application) as ServiceName[]).filter(name => this.handler(name));
                const names = new Set(served.map(plainly));
                return bitsOf('BACnetServicesSupported', name => names.has(plainly(name)));
            },
        };
    }

    private loses(direction: 'heard' | 'sent', octets: number): boolean {
        const { silent, loseEvery, losesOver = Infinity } = this.traits;
        return !!silent || octets > losesOver || (!!loseEvery && ++this.frames[direction] % loseEvery === 0);
    }

    private handler(service: ServiceName): Handler | undefined {
        return this.traits.without.includes(service)
            ? undefined
            : (this.site.handlers.application[service] as Handler | undefined);
    }

    private serve(peer: Peer, codec: (Codec & { name: ServiceName }) | undefined, body: Uint8Array): unknown {
        if (!codec) throw Breakdown.reject('unrecognized-service');
        const request = decode(codec.request, body);
        const asked = { device: this.instance, service: codec.name, request, from: peer.address, at: Date.now() } as Asked;
        this.site.note(asked);
        this.traits.before?.(asked);
        const handler = this.handler(codec.name);
        if (!handler) throw Breakdown.reject('unrecognized-service');
        return handler(this, request, peer);
    }

    private answer(peer: Peer, header: Request, body: Uint8Array): void {
        const { invokeId, service } = header;
        const codec = codecs.confirmedRequest.get(service);
        try {
            const result = this.serve(peer, codec, body);
            if (codec?.ack) this.transactions.acknowledge(peer, header, encode(codec.ack, result));
            else this.send(peer, apduOf({ kind: 'simpleAck', invokeId, service }));
        } catch (thrown) {
            const fault = thrown instanceof DecodeError ? Breakdown.reject(thrown.rejectReason) : thrown;
            if (fault instanceof Refusal) {
                const { error, more } = fault;
                const octets = more && codec?.error ? encode(codec.error, { error, ...more }) : encode(plainError, error);
                this.send(peer, apduOf({ kind: 'error', invokeId, service }, octets));
            } else if (!(fault instanceof Breakdown)) throw fault;
            else if (fault.kind === 'abort') this.transactions.abort(peer, invokeId, fault.reason);
            else if (fault.kind === 'reject') this.send(peer, apduOf({ kind: 'reject', invokeId, reason: fault.reason }));
        }
    }
}
