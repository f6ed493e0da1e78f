import { ANSWER_TIME_MS } from '../../src/BACnetClient/hosted/virtual/OwnNumbers';
import { VirtualMac } from '../../src/BACnetClient/hosted/virtual/VirtualNetwork';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { BodyOf, ErrorOf, PduOf, TextOf, type BACnetPacket } from '../../src/Common/Packet';
import type { BrindorState, VirtualDeviceRequest } from '../../src/Common/Records/BrindorState';
import { Decode, Frames } from '../Packets';
import { OWN_ADDRESS, type TestClient } from '.';

/** By which our own client reaches a virtual device. */
export const virtualKey = ({ simulation }: BrindorState, instance: number) =>
    `/IP/${OWN_ADDRESS}/${simulation.networkInStack}/${VirtualMac(instance)}/${instance}`;

/** The main window's requests. Answers the state that came with the result. */
export function VirtualDevicesOf(client: TestClient) {
    let requests = 0;
    const states = () => client.sent(N.EVENT_BROKER_BRINDOR_CONFIG_STATE);
    async function request(fields: VirtualDeviceRequest, ms = 50): Promise<BrindorState> {
        const requestId = `virtual-${++requests}`;
        client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE, { ...fields, requestId });
        await client.run(ms);
        const answers = states().filter(({ lastResult }) => lastResult?.requestId === requestId);
        if (answers.length !== 1) throw new Error(`${fields.action} got ${answers.length} answers.`);
        return answers[0]!;
    }
    return {
        request,
        state: () => states().at(-1)!,
        result: async (fields: VirtualDeviceRequest, ms?: number) => (await request(fields, ms)).lastResult!,
        /** The new device's id. */
        async add(instance: number, template = 'empty'): Promise<string> {
            const { lastResult } = await request({ action: 'add', instance, template });
            if (!lastResult?.deviceId) throw new Error(lastResult?.error);
            // Until then it may be somebody else's instance.
            await client.run(ANSWER_TIME_MS);
            return lastResult.deviceId;
        },
        /** As the main window knows it: what is as it was comes only once. */
        device(instance: number) {
            const told = states().flatMap(({ simulation }) => simulation.devices.filter(each => each.instance === instance));
            const last = <K extends 'objects' | 'serviceEvents'>(part: K) => told.findLast(device => device[part])?.[part] ?? [];
            return { ...told.at(-1)!, objects: last('objects'), serviceEvents: last('serviceEvents') };
        },
    };
}

type Service = Parameters<typeof Frames.Request>[0];

/** Another tool on the network, which reaches the virtual devices through ours. */
export function PeerOf(client: TestClient, network: () => number, address = '10.47.0.9:47808') {
    const heard: BACnetPacket[] = [];
    const outlet = client.wire.join((frame, from) => from === OWN_ADDRESS && heard.push(Decode(frame)), address);
    let invokeId = 0;
    return {
        heard,
        /** Sends a request to a virtual device and answers "simpleAck", the ack's body or the error's code. */
        async ask(device: number, service: Service, value: unknown): Promise<unknown> {
            heard.length = 0;
            invokeId = (invokeId + 1) % 256;
            const destination = { network: network(), address: Buffer.from(VirtualMac(device), 'hex') };
            outlet.send(Frames.Request(service, value as never, { destination, invokeId }), OWN_ADDRESS);
            await client.run();
            const answer = heard.find(packet => PduOf(packet)?.pdu._originalInvokeId === String(invokeId));
            if (!answer) return undefined;
            return TextOf(ErrorOf(answer), 'ErrorCode') ?? (answer.SimpleAckPDU ? 'simpleAck' : BodyOf(answer)?.node);
        },
        tell(service: Service, value: unknown, to = { network: 65535, address: new Uint8Array() }): void {
            outlet.send(Frames.Request(service, value as never, { destination: to }), client.wire.broadcast);
        },
    };
}
