/*
 * Checks how VirtualNetwork.IsStranger tells a foreign copy of our device 5000 from the device
 * itself, over IP by the connection address and over SC by the hub node, with the stack and the
 * other collaborators replaced by small stubs.
 */
import { expect, it } from 'vitest';
import { GetConnectionBuffer } from '../../requests/Connections';
import { VirtualMac, VirtualNetwork, type VirtualNetworkOptions } from './VirtualNetwork';

const [OURS, OTHER] = ['10.47.0.2:47808', '10.47.0.3:47808'];
const [OUR_NODE, OTHER_NODE] = ['0A0000000002', '0A0000000003'];
const HUB = 'wss%3A%2F%2Fhub%2F';

function network(): VirtualNetwork {
    // Both SC cases share one hub address, so the node alone tells them apart.
    const own = [GetConnectionBuffer(0, OURS) as Uint8Array, Buffer.from(OUR_NODE, 'hex')];
    const made = new VirtualNetwork({
        stack: { AddVirtualNetwork: () => true, SetPropertyEnabled: () => true },
        store: { Brindor: () => ({ instance: 4001, objects: {} }), Get: (instance: number) => instance === 5000 || undefined },
        configuration: { virtualDevices: { EnsureVirtualNetworkNumber: () => 2001 } },
        links: { isOwnAddress: (_type: number, address: Uint8Array) => own.some(each => Buffer.compare(each, address) === 0) },
    } as unknown as VirtualNetworkOptions);
    // Without a network number IsStranger answers false to everything. The stub's 2001 is also the
    // network in the key below.
    made.EnsureNetwork();
    return made;
}

it.each([
    ['IP', OURS, undefined, false],
    ['IP', OTHER, undefined, true],
    ['SC', HUB, OUR_NODE, false],
    ['SC', HUB, OTHER_NODE, true],
])(
    'on %s, what comes by %s (%s) under the name of our own device is a copy of it only if it is not from here',
    (type, connection, hubNode, isCopy) => {
        const key = `/${type}/${connection}/2001/${VirtualMac(5000)}/5000`;
        const heard = (haveOursSpoken: boolean) => network().IsStranger(5000, key, { hubNode, haveOursSpoken });
        // Later a router may have brought it back.
        expect([heard(false), heard(true)]).toEqual([isCopy, false]);
    },
);
