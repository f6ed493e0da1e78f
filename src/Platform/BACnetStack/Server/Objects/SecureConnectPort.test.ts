/*
 * Runs a server over a stub transport and checks the encoded properties of a secure connect port.
 * It goes from refused calls to an accepted one, so the order of the steps matters.
 */
import { expect, it } from 'vitest';
import type { Transport } from '../../Engine/Contracts';
import { createServer } from '../index';
import { properties } from '../Model/PropertyNumbers';

it('shows peers the hub that we are connected to, our address there and the files of our certificates', () => {
    // Kept in a variable so that the test can change the state later, behind the server's back.
    const hubConnector = { macAddress: Uint8Array.of(1, 2, 3, 4, 5, 6), state: 0 as 0 | 1 | 2 };
    const transport = { hubConnector, now: () => 0, elapsed: () => 0, log: () => {} } as Partial<Transport> as Transport;
    const { functions, hosted } = createServer(transport);
    const read = (property: number, index?: number) => {
        const value = hosted.value(99, 56, 57, property, index);
        return value && Buffer.from(value).toString('hex');
    };
    const { issuerCertificateFiles: issuers, operationalCertificateFile, certificateSigningRequestFile } = properties;
    const bind = (area: Buffer, count: number) =>
        functions.SetBACnetSCCertificateFileObjects(99, 57, true, 7, true, 8, area, count);
    // Two little-endian numbers of four octets, 9 and 10.
    const files = Buffer.from('090000000a000000', 'hex');

    functions.AddDevice(99);
    expect([bind(files, 2), functions.ActivateNetworkPortPendingChanges(99, 57)]).toEqual([false, false]);
    functions.AddNetworkPortObject(99, 57, 11, 2, 0, 0, 4194303);
    // A count of 1 calls for four octets, but the area has eight; the refusal must leave the
    // property without a value.
    expect([bind(files, 1), read(issuers)]).toEqual([false, undefined]);
    expect([bind(files, 2), functions.ActivateNetworkPortPendingChanges(99, 57)]).toEqual([true, true]);
    expect([operationalCertificateFile, certificateSigningRequestFile, issuers].map(property => read(property))).toEqual([
        'c402800007',
        'c402800008',
        'c402800009c40280000a',
    ]);
    // Index 0 gives the number of elements, here Unsigned 2; index 2 gives the second file.
    expect([read(issuers, 0), read(issuers, 2)]).toEqual(['2102', 'c40280000a']);
    expect(read(properties.macAddress)).toBe('6506010203040506');
    const states = ([0, 1, 2] as const).map(state => {
        // The new state must show at the next read, without any call to the server.
        hubConnector.state = state;
        return read(properties.scHubConnectorState);
    });
    expect(states).toEqual(['9100', '9101', '9102']);
    // The three files, by their numbers 509, 511 and 4194306.
    const listed = Buffer.from(hosted.value(99, 56, 57, properties.propertyList)!).toString('hex');
    // In 9201fd, 92 is an ENUMERATED of two octets and 01fd is 509.
    expect(listed).toMatch(/9201fd9201ff93400002$/);
});
