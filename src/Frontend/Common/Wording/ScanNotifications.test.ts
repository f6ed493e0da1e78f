/*
 * Checks which notification a finished scan gets. Each row changes a few fields of an outcome in
 * which nobody answered on IP, and gives the expected type and heading and, where it matters, a
 * pattern for the advice. The bridge is faked anew before each row.
 */
import { beforeEach, expect, it } from 'vitest';
import { FakeBridge } from '../../bridge/testing';
import { BuildDiscoveryFinishedNotification, type ScanOutcome } from './ScanNotifications';

// The void drops what FakeBridge returns, as Vitest would run a returned function as cleanup.
beforeEach(() => void FakeBridge());

// Several rows fix which finding wins: a clipped device is the heading by itself, but with an
// incomplete one it only adds the MTU advice. Virtual devices count in the first total, 12 + 1 =
// 13.
it.each<[Partial<ScanOutcome>, string, string, RegExp?]>([
    [{ found: 12, foundVirtual: 1 }, 'success', 'Scan finished: 13 devices answered'],
    [{}, 'warning', 'Scan finished: no device answered', /firewall/],
    [
        { asksOneAddress: true },
        'warning',
        'Scan finished: no device answered',
        /^Check the scan's address.*number alone.*adapter/,
    ],
    [{ askedOn: ['MSTP'] }, 'warning', 'Scan finished: no device answered', /baud rate/],
    [{ askedOn: ['SC'] }, 'success', 'Scan finished'],
    [{ foundVirtual: 2 }, 'info', 'Scan finished: only virtual devices answered', /firewall/],
    [{ asksForUs: true }, 'info', 'Scan finished: it asked for this Brindor alone', /all instances/],
    [{ asksForUs: true, found: 1 }, 'success', 'Scan finished: 1 device answered'],
    [{ found: 9, clipped: 2 }, 'warning', 'Scan finished: long answers of 2 devices get lost', /MTU/],
    [
        { clipped: 1, incomplete: ['/IP/10.0.0.9:47808/0//7'] },
        'warning',
        "Scan finished: 1 device didn't answer every read",
        /MTU/,
    ],
    [
        { found: 1, unheard: 1 },
        'info',
        "Scan finished: 1 device answered, but its I-Am didn't arrive",
        /firewall.*UDP port.*subnet masks.*BBMD/,
    ],
    [{ found: 2, silent: ['/IP/10.0.0.9:47808/0//7'] }, 'warning', "Scan finished: 1 device didn't answer"],
    [
        { found: 1, tooLong: ['/IP/10.0.0.9:47808/0//7'] },
        'warning',
        'Scan finished: 1 device with more than the 10000 objects that are read',
        /^Of an Object_List that doesn't come whole, the first 10000 entries are read; another scan reads no further\.$/,
    ],
])('%j ends as %s: %s', (seen, type, heading, advice = /^/) => {
    const none = { silent: [], incomplete: [], outdated: [], cutShort: [], tooLong: [], refusing: [] };
    const outcome = {
        ...none,
        cancelled: false,
        sendFailures: [],
        askedOn: ['IP'],
        asksForUs: false,
        found: 0,
        foundVirtual: 0,
        unheard: 0,
        clipped: 0,
    };
    // The row's fields come last, so they replace the defaults.
    const told = BuildDiscoveryFinishedNotification({ ...outcome, ...seen } as ScanOutcome);
    expect(told).toMatchObject({ type, heading });
    // Without a pattern the row takes /^/, which matches any text, so its advice goes unchecked.
    expect(told.advice ?? '').toMatch(advice);
});
