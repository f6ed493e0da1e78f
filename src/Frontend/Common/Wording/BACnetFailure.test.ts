/*
 * Checks what the user reads about failed BACnet requests: headings, details as HTML and Markdown,
 * advice, and the names under which background failures share a notification. Replies are built by
 * Frames and decoded into packets, while timeouts are written by hand with `_synthetic`. The
 * constants at the top serve several tests, which copy them with a changed field and leave the
 * originals alone. Many texts are compared word for word, so a new wording has to be entered here
 * too.
 */
import { expect, test } from 'vitest';
import { Decode, Frames } from '../../../../test/Packets';
import { TableEntries } from '../../../Common/DatatypeTables';
import type { TimeoutNotice } from '../../../Common/Records/Replies';
import type { Task, TaskOrigin, TaskParameters } from '../../../Common/Tasks';
import { BackgroundTimeoutNotificationName } from './BackgroundTimeouts';
import { ExplainFailure, FormatBACnetErrorDescription, FormatBACnetErrorMarkdown } from './BACnetFailureDetails';
import { FormatBACnetErrorHeading, FormatNetworkKeyDisplay, type FailureNotice } from './BACnetFailureHeading';
import { TranslateAbortReason, TranslateError, TranslateRejectReason } from './GetErrorTranslation';
import { ShouldShowEmptyHubHint } from './ScanNotifications';
import { DescribeScCertificateFailure } from './SCCertificateFailure';

/**
 * Layer, connection, network, address, device: the address is empty on the local network 0, hence
 * the two slashes before 7.
 */
const DEVICE = '/IP/10.0.0.5:47808/0//7';
/**
 * The hub's URL has slashes of its own, which would split the key if they weren't encoded.
 */
const ON_HUB = `/SC/${encodeURIComponent('wss://hub.example:4443')}/0//12`;
/**
 * The value carries `<b>` to try the HTML and `|` to try the Markdown table, where a bare pipe
 * would end the cell.
 */
const element = { objectType: 1, objectInstance: 3, propertyIdentifier: 85, dataType: 7, value: '<b>|', priority: 8 };
const request = (origin: TaskOrigin = 'user', properties = [element]): Task => ({
    action: 'bacnetClient:SendWriteProperty',
    parameters: { networkKey: `${DEVICE}/1/3`, properties, _meta: { origin } },
});
const reply = (frame: Uint8Array): FailureNotice => ({ payload: { BACnetPacket: Decode(frame) }, requestData: request() });
const refused = reply(Frames.Error('addListElement', { error: { errorClass: 2, errorCode: 40 }, firstFailedElementNumber: 0 }));

// Invoke ID 0 must be shown and not pass for a missing one. The age 3.21 is rounded to 3.2s, and
// of three properties two are named before the ellipsis. The undelivered case is `_synthetic:
// 'timeout'` too, but its outcome decides the heading, and its age is left out.
test.each<[FailureNotice, string]>([
    [refused, 'Device: 7 - Error - WriteProperty (1:3.85) [InvokeID: 7] - Property/Write Access Denied'],
    [
        reply(Frames.Reject(9, { invokeId: 0 })),
        'Device: 7 - Reject - WriteProperty (1:3.85) [InvokeID: 0] - Unrecognized Service',
    ],
    [reply(Frames.Abort(4)), 'Device: 7 - Abort - WriteProperty (1:3.85) [InvokeID: 7] - segmentationNotSupported'],
    [
        {
            _synthetic: 'timeout',
            _timeoutAgeSeconds: 3.21,
            _timeoutInvokeId: 0,
            requestData: request('user', [element, element, element]),
        },
        'Device: 7 - Timeout - WriteProperty (3 properties: 1:3.85, 1:3.85, …) [InvokeID: 0] (3.2s)',
    ],
    [
        { _synthetic: 'timeout', outcome: 'undelivered', _timeoutAgeSeconds: 1, requestData: request() },
        'Device: 7 - Not delivered - WriteProperty (1:3.85)',
    ],
    [{}, 'BACnet Error - Unknown request'],
])('heading %#, with details that let no markup through', (notice, heading) => {
    expect(FormatBACnetErrorHeading(notice)).toBe(heading);
    expect(FormatBACnetErrorDescription(notice)).not.toContain('<b>');
});

test('a device that is silent on BACnet/SC may be at the other hub', () => {
    // The key stands on the notice itself, without request data: RequestNetworkKey falls back to
    // it.
    const explained = (networkKey: string) => ExplainFailure({ _synthetic: 'timeout', networkKey } as FailureNotice);
    // Network 20, address 05: this device sits behind a router and not at the hub, so a second hub
    // is no advice for it.
    const behindRouter = ON_HUB.replace('/0//', '/20/05/');
    expect([ON_HUB, DEVICE, behindRouter].map(key => explained(key).includes('a second hub'))).toEqual([true, false, false]);
});

test('the details of a complex error, as they are copied', () => {
    const lines = FormatBACnetErrorMarkdown(refused).split('\n');
    expect(lines).toContain('- ***Error Code***: writeAccessDenied (40)');
    expect(lines).toContain('- ***First Failed Element Number***: 0');
    expect(lines).toContain('- ***NetworkKey***: IP (10.0.0.5) Device: 7');
    // The table closes the text, so its last row is the last line. The pipe gets a backslash,
    // `<b>` stays as it is in Markdown, and N/A appears because the element doesn't set
    // usePropertyArrayIndex.
    expect(lines.at(-1)).toBe('| Analog Output (1) | 3 | Present Value (85) | N/A | Character String (7) | <b>\\| | 8 |');
});

test('a refused write at the priority that devices keep for themselves says so, and no other', () => {
    const toldAt = (priority: number) => {
        // The reply stays the same and the priority alone changes, so the sentence must depend on
        // the request parameters that TranslateError is given.
        const notice = { ...refused, requestData: request('user', [{ ...element, priority }]) };
        return FormatBACnetErrorMarkdown(notice).includes('Nobody can write at priority 6');
    };
    expect([toldAt(6), toldAt(8)]).toEqual([true, false]);
});

test('every reason and code of the standard has a sentence', () => {
    // Two empty names give the sentence for the unknown. A name that gets the same one has no
    // sentence of its own.
    const fallback = TranslateError('', '');
    const lacking = (table: string, translate: (name: string) => string) =>
        TableEntries(table).filter(({ name }) => translate(name) === fallback);
    // The classes are tried with 'constructor', which is no error code, so that the class has to
    // supply the sentence.
    expect([
        ...lacking('BACnetRejectReason', TranslateRejectReason),
        ...lacking('BACnetAbortReason', TranslateAbortReason),
        ...lacking('BACnetErrorCode', code => TranslateError('', code)),
        ...lacking('BACnetErrorClass', errorClass => TranslateError(errorClass, 'constructor')),
    ]).toEqual([]);
});

test.each<[TaskOrigin, string, string | null]>([
    ['monitor', 'bacnetTimeout', `background-timeout:${DEVICE}`],
    ['monitor', 'bacnetReject', null],
    ['remoteFollowSource', 'bacnetReject', `background-failure:${DEVICE}`],
    ['user', 'bacnetTimeout', null],
])('a failure of origin %s and kind %s is grouped under %s', (origin, kind, name) => {
    expect(BackgroundTimeoutNotificationName({ requestData: request(origin) }, kind)).toBe(name);
});

test('the renewals of a subscription, which go on while its device is away, share one notification, unless they never left', () => {
    const parameters: TaskParameters = { networkKey: `${DEVICE}/1/3`, _meta: { origin: 'system', reference: 'cov-renew' } };
    const requestData: Task = { action: 'bacnetClient:SendSubscribeCOV', parameters };
    // With 'noTurn' the request was not sent, so even a renewal gets no shared name.
    const nameOf = (outcome: TimeoutNotice['outcome']) =>
        BackgroundTimeoutNotificationName({ requestData, _synthetic: 'timeout', outcome }, 'bacnetTimeout');
    expect([nameOf('unanswered'), nameOf('noTurn')]).toEqual([`renewal-timeout:${DEVICE}`, null]);
});

test('BACnet/SC: the hub by its host, an empty hub, a failed certificate step', () => {
    expect(FormatNetworkKeyDisplay(ON_HUB)).toBe('SC (hub.example) Device: 12');
    expect([[12], []].map(own => ShouldShowEmptyHubHint('BACnetSC', [DEVICE, ON_HUB], own))).toEqual([true, false]);
    // Class 65536 makes the text speak of a rejection, so code 9 is read as a reject reason, the
    // same number as in Frames.Reject(9) above.
    const failure = { step: 8, stepName: 'Restart', errorClass: '65536', errorCode: 9, doubt: 'If it stays away, look.' };
    expect(DescribeScCertificateFailure(failure)).toBe(
        `The device holds the change, and takes it up when it restarts, or gets Reinitialize Device with "Activate changes". If it stays away, look. Restart (ReinitializeDevice) failed: the device rejected it: unrecognized-service (9). The device doesn't support this service.`,
    );
    expect(DescribeScCertificateFailure({})).toBe('no reason given.');
});

test.each([
    ['replaceOperational', 6, 65538, 'may be empty now'],
    ['replaceOperational', 6, 2, ''], // the device has refused
    ['removeIssuer', 6, 65538, ''],
    ['addIssuer', 7, 2, 'is incomplete'],
])('%s, failed in step %i with class %i: the certificate file on the device %s', (procedure, step, errorClass, left) => {
    const text = DescribeScCertificateFailure({ procedure, step, errorClass });
    // Takes the words between "on the device" and the colon; a text without that sentence gives
    // the empty string.
    expect(/The certificate file on the device ([^:]*):/.exec(text)?.[1] ?? '').toBe(left);
});
