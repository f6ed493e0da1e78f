/*
 * Takes hand-written router messages through decoding, parsing and folding into one record, then
 * turns that record round to list routers by network. A second test checks the broadcast key for
 * four transport values.
 */
import { expect, it } from 'vitest';
import { Decode } from '../../../../test/Packets';
import type { ActivityLogMessage } from '../../../Common/Records/Replies';
import { AddRouterReply, BroadcastKeyFor, NetworksReached, ParseRouterReply } from './NetworkMapModel';

function heard(connectionString: string, npdu: string): ActivityLogMessage {
    const octets = Buffer.from(`810b0000${npdu.replaceAll(' ', '')}`, 'hex');
    // The length field counts the whole frame, its own 4 octets of header included: `0180 01 0007`
    // is 5 octets, so 9 is written at offset 2.
    octets.writeUInt16BE(octets.length, 2);
    return {
        direction: 'inbound',
        connectionString,
        payload: { BACnetPacket: Decode(octets) },
        networkType: 'IP',
        rawBytes: '',
        timeStamp: '',
    };
}

it('merges what each router says, and finds the networks that two of them claim', () => {
    const replies = [
        heard('12', '0180 01 0003 0001'),
        heard('12', '0188 0014 01 0A 01 0007'), // from behind that router
        heard('12', '0180 01 0002 0003'),
        heard('5', '0180 01 0007'),
        heard('9', '0180 01 0000 FFFF'),
        heard('7', '0180 00'), // a question
        { ...heard('8', '0180 01 0001'), direction: 'outbound' as const },
    ];
    const routers = replies.flatMap(message => ParseRouterReply(message) ?? []).reduce(AddRouterReply, {});
    // Integer-like keys come first and ascending, whatever the order of arrival. Router 9 stays
    // with no networks, since 0 and FFFF are filtered out.
    expect(Object.values(routers).map(({ key, networks }) => [key, networks])).toEqual([
        ['5', [7]],
        ['9', []],
        ['12', [1, 2, 3]],
        ['12|20|0A', [7]],
    ]);
    // Network 7 is claimed by 5 and by the router behind 12, which counts under the local address
    // 12.
    expect(NetworksReached(routers).at(-1)).toEqual({ network: 7, routers: ['5', '12'] });
});

it('asks on BACnet/IP and MS/TP only', () => {
    expect(['BACnetIP', 'BACnetMSTP', 'BACnetSC', null].map(BroadcastKeyFor)).toEqual([
        '/IP/255.255.255.255:47808/0/',
        '/MSTP/255/0/',
        undefined,
        undefined,
    ]);
});
