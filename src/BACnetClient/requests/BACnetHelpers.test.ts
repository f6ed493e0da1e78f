import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { ConsoleLogOutput, SetUpLogger } from '../../Common/Host/Logger';
import { CreateDefaultNpdu } from '../../Common/RequestEnvelope';
import { CreateBACnetHelpers } from './BACnetHelpers';
import {
    ConnectionBufferToConnectionString,
    ConnectionStringToConnectionBuffer,
    GetDestinationAddressBuffer,
} from './Connections';
import { BufferToString, HexStringToBuffer, StringToBuffer } from './Octets';
import { dumpError } from './Refusals';

const { GetConnectionBuffer, EnvelopeToStackParams, NetworkKeyToBACnetStackParams } = CreateBACnetHelpers();

const [IP, MSTP, SC] = [0, 1, 2];
const HUB = 'wss://192.0.2.20:443/hub;2';
const octets = (hex: string) => Uint8Array.from(Buffer.from(hex, 'hex'));

let errors: string[] = [];
// The logger is shared by the whole process. It gets a fresh list before each test and its console
// output back afterwards, or lines of one test would show up in the next.
beforeEach(() => {
    errors = [];
    SetUpLogger({ write: ({ line }) => void errors.push(line), close: () => Promise.resolve() });
});
afterEach(() => SetUpLogger(ConsoleLogOutput));

describe('connections', () => {
    // A BACnet/IP connection is four octets of address and two of port, high octet first: 47809 is
    // BAC1. A missing or empty port becomes 47808. The way back gives the normal form, so '01'
    // returns as '1'. For BACnet/SC the octets are the UTF-8 text itself, é taking two.
    it.each([
        [IP, '192.0.2.10:47809', 'C000020ABAC1', '192.0.2.10:47809'],
        [IP, '10.0.0.5', '0A000005BAC0', '10.0.0.5:47808'],
        [IP, '10.0.0.5:', '0A000005BAC0', '10.0.0.5:47808'],
        [IP, '10.0.0.5:65535', '0A000005FFFF', '10.0.0.5:65535'],
        [MSTP, '01', '01', '1'],
        [MSTP, '255', 'FF', '255'],
        [SC, 'a;é', '613BC3A9', 'a;é'],
    ])('of type %i: %s is %s and back', (type, text, hex, back) => {
        expect(GetConnectionBuffer(type, text)).toEqual(octets(hex));
        expect(ConnectionBufferToConnectionString(type, octets(hex))).toBe(back);
        expect(errors).toEqual([]);
    });

    // Covers the values just outside the ranges, such as 256 and 65536, and texts that a lenient
    // parser would accept: an empty octet is not read as 0, and an MS/TP address is decimal, so FF
    // is refused.
    it.each([
        [IP, ':47808', 'Invalid IP address. ipAddress='],
        [IP, '10.0.0:47808', 'Invalid IP address format. ipAddress=10.0.0, count=3'],
        [IP, '10.0.0.256', 'Invalid IP address octets. ipAddress=10.0.0.256'],
        [IP, '10.0..1', 'Invalid IP address octets. ipAddress=10.0..1'],
        [IP, '10.0.0.5:65536', 'Invalid port number. port=65536'],
        [IP, '10.0.0.5:-1', 'Invalid port number. port=-1'],
        [MSTP, '256', 'Invalid MSTP address. mstpAddress=256'],
        [MSTP, 'FF', 'Invalid MSTP address. mstpAddress=FF'],
        [7, 'x', 'Unknown network type. networkType=7'],
    ])('of type %i: %s is refused', (type, text, reason) => {
        expect(GetConnectionBuffer(type, text)).toBe(false);
        // Exactly one line per refusal: the first failed check ends the conversion.
        expect(errors).toEqual([expect.stringContaining(`[BACnetHelper] GetConnectionBuffer: ${reason}`)]);
    });

    it('of the wrong length are refused', () => {
        expect(ConnectionBufferToConnectionString(IP, new Uint8Array(7))).toBe(false);
        expect(ConnectionBufferToConnectionString(MSTP, new Uint8Array(2))).toBe(false);
        // No octets are a valid, empty text for BACnet/SC. Callers must compare with false, as
        // both results are falsy.
        expect(ConnectionBufferToConnectionString(SC, new Uint8Array())).toBe('');
    });

    it('are written into the area of a receive callback, for BACnet/IP alone', () => {
        const write = ConnectionStringToConnectionBuffer;
        // Two octets longer than a BACnet/IP connection needs. Only the first six are written, and
        // the rest stay as they were.
        const area = new Uint8Array(8);
        expect(write(IP, '192.0.2.10:47808', area)).toBe(true);
        expect(area).toEqual(octets('C000020ABAC00000'));
        // Refused for a port above 65535, for a network type other than BACnet/IP, and for an area
        // of five octets where six are needed.
        expect([write(IP, '192.0.2.10:70000', area), write(MSTP, '1', area), write(IP, '10.0.0.5', new Uint8Array(5))]).toEqual(
            Array(3).fill(false),
        );
    });
});

describe('the connected hub', () => {
    // Answers to the one adapter name only, and may lack the method, as an adapter that knows no
    // hub would.
    const registryWith = (GetHubConnectionString?: () => Uint8Array | null) => ({
        getNetworkAdapter: (name: string) => (name === 'BACnetSC' ? { GetHubConnectionString } : undefined),
    });
    const hub = new TextEncoder().encode(HUB);
    const key = '/SC/(existing%20SC%20connection)/0/02AB34CD56EF/801/';

    it('takes the place of a placeholder', () => {
        const { GetConnectionBuffer, ResolveScNetworkKey } = CreateBACnetHelpers(registryWith(() => hub));
        // The placeholder is recognised in two wordings, with and without "SC". In a network key
        // the hub's address is put in percent-encoded, since its slashes would otherwise split the
        // key into more parts.
        expect(GetConnectionBuffer(SC, '(existing connection)')).toEqual(hub);
        expect(ResolveScNetworkKey(key)).toBe(`/SC/${encodeURIComponent(HUB)}/0/02AB34CD56EF/801/`);
    });

    it.each([
        ['without a registry', undefined],
        ['without the adapter', { getNetworkAdapter: () => undefined }],
        ['with an adapter that knows no hub', registryWith()],
        ['while no hub is connected', registryWith(() => null)],
        [
            'when the adapter fails',
            registryWith(() => {
                // The exception must not get through to whoever resolves a key: the key comes back
                // as it was.
                throw new Error('closed');
            }),
        ],
    ])('leaves the placeholder %s', (_, registry) => {
        const { ResolveScNetworkKey } = CreateBACnetHelpers(registry);
        expect(ResolveScNetworkKey(key)).toBe(key);
    });

    it('changes no other key', () => {
        const { ResolveScNetworkKey } = CreateBACnetHelpers(registryWith(() => hub));
        // None of these is a placeholder on BACnet/SC: the first differs by its capital letter, a
        // lone % cannot be percent-decoded, the third belongs to another network type, and the
        // last two are no texts.
        for (const other of ['/SC/(Existing%20connection)/0', '/SC/%/0', '/IP/(existing%20connection)/0', 12, undefined]) {
            expect(ResolveScNetworkKey(other)).toBe(other);
        }
    });
});

describe('the addressing record', () => {
    const connection = { networkType: 0, connectionString: '192.0.2.10:47808', connectionStringBuffer: octets('C000020ABAC0') };
    // Missing parts are false and not 0, because 0 is a valid instance number.
    const none = { destinationAddressBuffer: octets(''), deviceInstance: false, objectInstance: false, objectType: false };

    // A key that ends with the device means its device object, so 1200 is both instances and the
    // type is 8. Network 65535 is the global broadcast: the octets of the address stay empty
    // although its text is kept.
    it.each([
        ['/IP/192.0.2.10:47808/0/', { ...connection, ...none, destinationNetwork: 0, destinationAddress: '0' }],
        [
            '/IP/192.0.2.10:47808/0//1200',
            {
                ...connection,
                ...none,
                destinationNetwork: 0,
                destinationAddress: '',
                deviceInstance: 1200,
                objectInstance: 1200,
                objectType: 8,
            },
        ],
        [
            '/IP/192.0.2.10:47808/1000/0a0b',
            {
                ...connection,
                ...none,
                destinationNetwork: 1000,
                destinationAddress: '0a0b',
                destinationAddressBuffer: octets('0A0B'),
            },
        ],
        ['/IP/192.0.2.10:47808/65535/0a0b', { ...connection, ...none, destinationNetwork: 65535, destinationAddress: '0a0b' }],
    ])('of %s', (key, record) => expect(NetworkKeyToBACnetStackParams(key)).toEqual(record));

    it('names a node on a BACnet/SC hub by its address, on any network', () => {
        expect(NetworkKeyToBACnetStackParams('/SC/hub/0/02AB34CD56EF')).toMatchObject({
            destinationAddressBuffer: octets('02AB34CD56EF'),
        });
        // Without a node address the octets are empty, and the 801 after it is the device
        // instance.
        expect(NetworkKeyToBACnetStackParams('/SC/hub/0//801')).toMatchObject({ destinationAddressBuffer: octets('') });
    });

    it('is refused for an address that would reach other devices', () => {
        // ZZ is not hexadecimal and 20I is not a number. Read leniently, the first would leave an
        // empty address, which is a broadcast on network 201, and the second would turn into
        // network 20.
        const keys = ['/IP/192.0.2.10:47808/201/ZZ', '/IP/192.0.2.10:47808/20I/05'];
        expect(keys.map(NetworkKeyToBACnetStackParams)).toEqual([false, false]);
        expect(errors).toEqual(
            keys.map(key => expect.stringContaining(`networkKey is incomplete. networkKey: ${key}`) as string),
        );
        // The text is refused as a whole. Node's own hex decoding would stop at the Z and return
        // the octet 05.
        expect(GetDestinationAddressBuffer(IP, '05Z')).toBe(false);
    });

    it('follows from an envelope', () => {
        const destination = { mode: 'address', networkType: 'IP', connectionString: '192.0.2.10:47808', hopCount: 255 } as const;
        const envelope = {
            destination,
            npdu: CreateDefaultNpdu(),
            meta: { requestId: '', origin: 'user', reference: '', priority: 50 },
        } as const;
        expect(EnvelopeToStackParams(envelope, 8, 12)).toMatchObject({ ...connection, deviceInstance: 12 });
        // A network number without a station address yields no record.
        expect(EnvelopeToStackParams({ ...envelope, destination: { ...destination, dnet: 5 } })).toBe(false);
    });
});

it('turns texts to octets whole', () => {
    expect(StringToBuffer('°')).toEqual(octets('C2B0'));
    // The length is an upper limit: 2 cuts three octets down to AB, and 9 reads no further than
    // the two that exist.
    expect([BufferToString(octets('414243'), 2), BufferToString(octets('4142'), 9)]).toEqual(['AB', 'AB']);
    expect(HexStringToBuffer('0a0B')).toEqual(octets('0A0B'));
    // An odd number of digits leaves half an octet, which Node's hex decoding would silently drop.
    expect(HexStringToBuffer('0a0')).toBe(false);
});

it('logs a caught failure with its stack', () => {
    // A fixed stack makes the second logged line predictable.
    const failure = Object.assign(new Error('no route'), { stack: 'at Send' });
    // Four values give three lines: the error gives two, the text one, and the empty text and
    // undefined none.
    for (const caught of [failure, 'plain text', '', undefined]) dumpError(caught);
    expect(errors.map(line => line.split('[BACnetHelper] ')[1])).toEqual([
        'Error Message: no route',
        'Error Stacktrace: at Send',
        'plain text',
    ]);
});
