/*
 * Puts a hosted device and an asking peer on one simulated wire and turns what the device sends
 * into short lines of text that a test can compare. The constructor builds both engines, fills the
 * device from a table and enables the properties listed there. A request goes out through the
 * peer's engine, the wire runs for a tenth of a second, and the device's frames come back as text.
 * The same frames pile up in a list of answers, where the raw octets can be read.
 */
import { encode, type ValueOf } from '../../Codec/Type';
import type { Address, HostedNode, HostedValues } from '../../Engine/Contracts';
import { Engine } from '../../Engine/Engine';
import { engineFunctions } from '../../Engine/Functions';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import { outline, treeOf } from '../../testing/Frames';
import type { JudgedFrame } from '../../testing/Tshark';
import { Wire, type Node } from '../../testing/Wire';
import { createServer, type HostedFunctions } from '../index';
import { HostedTable, type Table } from './HostedTable';

type Confirmed = typeof confirmedServices;
type Unconfirmed = typeof unconfirmedServices;

export const DEVICE_INSTANCE = 1234;
/** The peer hosts no device of its own. */
const nobody: HostedNode = { behind: undefined, segmentation: undefined };

/** A hosted device and a peer that asks it, two whole layers on a wire. */
export class Site {
    readonly wire = new Wire();
    readonly functions: HostedFunctions;
    readonly leaveNetwork: () => void;
    readonly hosted: HostedValues;
    readonly table: HostedTable;
    readonly device: Node;
    readonly peer: Node;
    /** All that the device has sent, for a judge. */
    readonly answers: JudgedFrame[] = [];
    /** Whether the peer acknowledges what the device notifies. */
    isAcknowledging = true;
    private readonly asker = new Engine();

    /**
     * The device takes the first address and the peer the second. By default each is four octets
     * of IP and two of port: 186 * 256 + 192 = 47808.
     */
    constructor(
        table: Table = {},
        private readonly addresses = [Uint8Array.of(192, 0, 2, 1, 186, 192), Uint8Array.of(192, 0, 2, 2, 186, 192)],
    ) {
        const engine = new Engine();
        const server = createServer(engine);
        engine.attach(server);
        this.functions = server.functions;
        this.leaveNetwork = () => engine.leaveNetwork();
        this.hosted = server.hosted;
        // Registered before any object is added below, so the table can answer from the first call
        // on.
        this.table = new HostedTable(table, server.functions);
        const layer = engineFunctions(engine);
        // Goes by the last octet of the IP part. An address of one octet has no such octet and so
        // never counts as broadcast.
        layer.RegisterCallbackIsBroadcastAddress((address: Uint8Array) => address[3] === 255);
        this.device = this.wire.join(layer, addresses[0]!);
        this.peer = this.wire.join(engineFunctions(this.asker), addresses[1]!);
        this.asker.attach({
            hosted: { iAm: () => undefined, value: () => undefined, ipBroadcast: () => undefined },
            requests: {
                nodeAt: () => nobody,
                // The flag is read at each call, so a test can switch it between two
                // notifications.
                answer: () => (this.isAcknowledging ? { kind: 'simple' } : undefined),
                take: () => [].values(),
                ignores: () => false,
                tick: () => false,
                leaveNetwork: () => {},
            },
        });
        // Device, then object, then property, as each call names what the one before added. The
        // key "2,1" with property 85 leads to AddObject(1234, 2, 1) and SetPropertyEnabled(1234,
        // 2, 1, 85, true).
        this.functions.AddDevice(DEVICE_INSTANCE);
        for (const [object, properties] of Object.entries(table)) {
            const [type, instance] = object.split(',').map(Number) as [number, number];
            this.functions.AddObject(DEVICE_INSTANCE, type, instance);
            for (const property of Object.keys(properties)) {
                this.functions.SetPropertyEnabled(DEVICE_INSTANCE, type, instance, Number(property), true);
            }
        }
    }

    private get address(): Address {
        const connection = this.addresses[0]!;
        // A connection of one octet selects port 58, a longer one 56; after() maps the same 58 to
        // networkType 1.
        return { port: connection.length === 1 ? 58 : 56, connection, network: 0, address: new Uint8Array(), broadcast: false };
    }

    /** What the device sends to a confirmed request, as the decoded tree shows it. */
    ask<S extends keyof Confirmed>(service: S, request: ValueOf<Confirmed[S]['request']>): string {
        const { choice, request: type } = confirmedServices[service];
        return this.askRaw(choice, encode(type as never, request));
    }

    askRaw(choice: number, body: Uint8Array): string {
        // The body goes out as given, so a test can also send one that no request type would
        // encode. The result callback does nothing, because the answer is read off the wire.
        this.asker.startConfirmed(this.address, choice, body, { sender: nobody }, () => {});
        return this.after(0.1);
    }

    tell<S extends keyof Unconfirmed>(service: S, request: ValueOf<Unconfirmed[S]['request']>): string {
        const { choice, request: type } = unconfirmedServices[service];
        return this.tellRaw(choice, encode(type as never, request));
    }

    tellRaw(choice: number, body: Uint8Array): string {
        // The flag has to follow the spread, which brings broadcast: false with it.
        this.asker.sendUnconfirmed({ ...this.address, broadcast: true }, choice, body);
        return this.after(0.1);
    }

    /** Each frame that the device sends within so many seconds. */
    after(seconds: number): string {
        // Drops the frames of earlier runs, so that only those of this run are shown. The array
        // belongs to the node and is therefore emptied in place.
        this.device.sent.length = 0;
        this.wire.run(seconds);
        const frames = this.device.sent.map(({ octets, port }): JudgedFrame => ({ networkType: port === 58 ? 1 : 0, octets }));
        this.answers.push(...frames);
        // An empty string means that the device stayed silent.
        return frames.map(inOneLine).join(' then ');
    }
}

function inOneLine(frame: JudgedFrame): string {
    const { NPDU: _npdu, BVLL: _bvll, ...pdu } = treeOf(frame);
    // With the envelope taken off, the first key left is the PDU. Its content is copied because
    // names are deleted from it below.
    const [[kind, { ...content }]] = Object.entries(pdu) as [[string, Record<string, unknown>]];
    // Has to be read before the loop, which removes these names with all the others that start
    // with an underscore.
    const reason = content._rejectReason ?? content._abortReason;
    for (const name of Object.keys(content)) if (name.startsWith('_')) delete content[name];
    // A reject or abort shows its reason alone; otherwise the outline is shown without its first
    // and last character.
    const shown = reason ?? outline(content).slice(1, -1);
    return `${kind.replace(/PDU$/, '')} ${String(shown)}`.trim();
}
