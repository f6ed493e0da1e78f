/*
 * Checks which outgoing frames LocalLoopback keeps for our own devices, sends, or does both, and
 * which echoes it takes back off the wire. The tests call `OnSend` with hand-made frames and then
 * read the queue. Link types are given as numbers: 0 is BACnet/IP, 1 MS/TP and 2 BACnet/SC.
 */
import { expect, it } from 'vitest';
import type { BACnetJSONPacket } from '../../../Common/Packet';
import { LocalLoopback } from './LocalLoopback';

const hex = (text: string) => Buffer.from(text, 'hex');
/**
 * The addresses are four octets of IP and two of port, 0xBAC0 = 47808. FRAME starts as a BACnet/SC
 * encapsulated NPDU with flags 0 and a four-octet header; the IP tests need just that its second
 * octet isn't 04.
 */
const [OWN, OTHER, FRAME] = [hex('c0000201bac0'), hex('c0000209bac0'), hex('010000070100')];
/**
 * A network left out becomes NaN in `OnSend`, which equals neither the virtual network nor 65535.
 */
const to = (DestinationNetwork?: string, DestinationVirtualAddress?: string): BACnetJSONPacket => ({
    BACnetPacket: { NPDU: { DestinationNetwork }, BACnetSCEncapsulatedNPDU: { DestinationVirtualAddress } },
});

/**
 * The second `Configure` adds to the first, so virtual network 900 and the IP address stay in
 * force.
 */
function configured(): LocalLoopback {
    const loopback = new LocalLoopback();
    loopback.Configure({ virtualNetwork: () => 900, ownAddress: () => OWN });
    loopback.Configure({ ownScVmac: () => hex('02ab34cd56ef') });
    return loopback;
}

it('keeps what is for our own address, and copies global broadcasts', () => {
    // Without a virtual network, IP frames are not looped, not even a global broadcast, as the
    // wire brings it back.
    expect(new LocalLoopback().OnSend(FRAME, OTHER, 0, true, to('65535'))).toBe('send');
    const loopback = configured();
    const decisions = [
        loopback.OnSend(FRAME, OWN, 0, false, to('900')),
        loopback.OnSend(FRAME, OWN, 0, false),
        loopback.OnSend(FRAME, OWN, 0, true),
        loopback.OnSend(FRAME, OTHER, 0, false, to('5')),
        loopback.OnSend(FRAME, OTHER, 0, false, to('65535')),
    ];
    expect(decisions).toEqual(['loopback', 'loopback', 'send', 'send', 'loopback-and-send']);
    // Three of the five sends were queued. Past the two for OWN comes the broadcast's copy, with
    // our address as its source, and then nothing.
    expect([1, 2, 3, 4].map(() => loopback.Dequeue()).slice(2)).toEqual([
        { frame: FRAME, source: OWN, destination: OTHER, networkType: 0 },
        undefined,
    ]);
});

it('copies broadcasts without virtual devices too, on links that do not bring them back', () => {
    const loopback = new LocalLoopback();
    loopback.Configure({ ownAddress: type => (type === 1 ? hex('04') : OWN) });
    const decisions = [0, 1, 2].map(type => loopback.OnSend(FRAME, hex('ff'), type as 0, false, to('65535')));
    expect(decisions).toEqual(['send', 'loopback-and-send', 'loopback-and-send']);
    // The IP frame was not queued, so the MS/TP one is first.
    expect(loopback.Dequeue()).toMatchObject({ source: hex('04'), networkType: 1 });
    // Our I-Am stays on the trunk.
    expect([hex('ff'), hex('09')].map(to => loopback.OnSend(FRAME, to, 1, false))).toEqual(['loopback-and-send', 'send']);
});

it('takes a broadcast off the wire whose copy was looped, from whichever of our addresses it has left', () => {
    const loopback = configured();
    const now = hex('c0000303bac0');
    loopback.Configure({ isOwnIpAddress: source => now.equals(source) });
    loopback.OnSend(FRAME, OTHER, 0, true, to('65535'));
    // The bytes match each time, but OTHER is not ours. The first call from `now` uses up the one
    // expected echo, so the second finds none.
    expect([OTHER, now, now].map(source => loopback.TakeEcho(FRAME, source))).toEqual([false, true, false]);
});

it("takes no other node's address for ours: not that of a router to a network of the same number, nor of a BBMD's peer", () => {
    const loopback = configured();
    // The second octet, 04, marks a Forwarded-NPDU, which is not looped even when bound for 65535.
    const forwarded = hex('8104000ac0000209bac00100');
    expect(loopback.OnSend(FRAME, OTHER, 0, false, to('900'))).toBe('send');
    expect(loopback.OnSend(forwarded, OTHER, 0, false, to('65535'))).toBe('send');
    expect(loopback.OnSend(FRAME, OTHER, 0, false)).toBe('send');
    expect(loopback.QueueLength()).toBe(0);
});

it('tells its own frames on BACnet/SC by the VMAC alone, and signs them as a hub would', () => {
    const loopback = configured();
    const hub = Buffer.from('wss://hub');
    expect(loopback.OnSend(FRAME, hub, 2, false, to('900'))).toBe('loopback');
    expect(loopback.OnSend(FRAME, hub, 2, false, to(undefined, '020000000001'))).toBe('send');
    expect(loopback.OnSend(FRAME, hub, 2, false, to(undefined, '0x02AB34CD56EF'))).toBe('loopback');
    // This is the first frame sent to 900: flags 00 become 08, and the six VMAC octets go in
    // behind the four header octets.
    expect(loopback.Dequeue()?.frame).toEqual(hex('0108000702ab34cd56ef0100'));
});

it('refuses the frame beyond its cap and keeps those that wait', () => {
    const loopback = configured();
    const decisions = Array.from({ length: 257 }, () => loopback.OnSend(FRAME, OWN, 0, false, to('900')));
    // The 257th send finds 256 frames waiting, so it is not queued and goes to the wire.
    expect([decisions.at(-2), decisions.at(-1), loopback.QueueLength()]).toEqual(['loopback', 'send', 256]);
});
