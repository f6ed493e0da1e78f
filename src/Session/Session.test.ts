/*
 * Runs feedback, session telemetry and the machine identifier against played services that note
 * each request. A test sets the answer for a path, calls the real function, and then checks both
 * its outcome and what was sent. Environment variables stubbed within a test steer addresses,
 * secrets and limits between its steps, so the order of those steps matters, above all in the test
 * of the queue.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { beforeEach, expect, it, vi } from 'vitest';
import { OpenServices } from '../../test/program/OpenServices';
import { isSigned, type NotedRequest, type PlayedAnswer } from '../../test/program/Services';
import { appPaths } from '../Common/Host/Paths';
import { ResolveTelemetrySessionDirectory } from '../Platform/CloudClient';
import { SubmitFeedback } from './Feedback';
import { GetMachineIdentifier } from './MachineIdentifier';
import { ResolveTelemetryConfiguration, SendSession } from './SessionTelemetry';

beforeEach(() => {
    // A random folder name gives each test a profile path of its own.
    vi.stubEnv('USERPROFILE', join(appPaths.PATH_DOCUMENTS_DIR, String(Math.random())));
});

const RETRY = 'Feedback submission failed. Please retry or email support@quorvane.invalid.';

it('sends feedback as it was typed, signed, with what helps to understand it', async () => {
    const services = await OpenServices();
    services.answer('/feedback', { body: { ok: true } });
    // The outer spaces must be trimmed, while markup, quotes and the blank line inside must arrive
    // unchanged.
    const comments = '  <b>Größe</b> & "more"\n\nnext line ';
    const typed = { rating: 'up', comments, needsResponse: true, email: ' me@example.org ', source: 'close', appVersion: '1.2' };
    expect(await SubmitFeedback({ ...typed, diagnostics: { windows: 2 } })).toEqual({ ok: true, status: 200 });
    // No comments, source or version, and a rating that isn't known: this one brings out the
    // defaults.
    await SubmitFeedback({ rating: 'sideways', email: 'me@example.org' });
    const [whole, empty] = services.requests as [NotedRequest, NotedRequest];
    expect([isSigned(whole), isSigned(whole, '00'.repeat(32))]).toEqual([true, false]);
    const sent = JSON.parse(whole.body.toString()) as { message: string };
    expect(sent).toMatchObject({ appName: 'quorvane-bacnet-brindor', appVersion: '1.2' });
    expect(sent).toMatchObject({ sessionId: expect.stringMatching(/^close-\d+$/) as unknown });
    // Splitting at this heading leaves the readable part for an exact comparison, and the JSON,
    // which differs between computers, for a partial one.
    const [text, diagnostics] = sent.message.split('\nDiagnostics (renderer + main):\n');
    expect(text).toBe(`Quorvane BACnet Brindor Feedback
Name: Quorvane BACnet Brindor v1.2 user
Email: me@example.org
Subject: Quorvane BACnet Brindor feedback (close)
Source: close
App Version: 1.2
Rating: up
Needs Response: Yes

Comments:
<b>Größe</b> & "more"

next line
`);
    expect(JSON.parse(diagnostics!)).toMatchObject({
        rendererDiagnostics: { windows: 2 },
        mainDiagnostics: { arch: process.arch },
    });
    expect((JSON.parse(empty.body.toString()) as typeof sent).message).toMatch(
        /^.*\nName: .* vunknown user\nEmail: support@quorvane.invalid\n.*\(unknown\)\n.*\n.*\nRating: none\nNeeds Response: No\n\nComments:\n\(none\)/,
    );
});

it('says in one plain sentence why feedback was not taken', async () => {
    const services = await OpenServices();
    // Each pair holds a played answer and the error expected for it. Markup and line breaks are
    // taken out, a text of 9000 characters is cut to 500, and a web page or a redirect leaves just
    // the retry sentence.
    const refusals: [PlayedAnswer, string][] = [
        [{ status: 429, body: { ok: false, error: 'Too <img src=x onerror=alert(1)>\n many' } }, 'Too many'],
        [{ status: 400, body: { ok: true, error: 'x'.repeat(9_000) } }, 'x'.repeat(500)],
        [{ body: '<html>Welcome to our Wi-Fi</html>' }, RETRY],
        [{ status: 302, headers: { Location: '/elsewhere' }, body: { ok: true } }, RETRY],
    ];
    for (const [answer, error] of refusals) {
        services.answer('/feedback', answer);
        // The web page comes with status 200 and still counts as rejected, so the status alone
        // doesn't decide.
        const status = answer.status ?? 200;
        expect(await SubmitFeedback({})).toEqual({ ok: false, status, error, code: 'SUBMIT_REJECTED' });
    }
    // The redirect must not have been followed.
    expect(services.requestsTo('/elsewhere')).toEqual([]);
    // These errors are thrown rather than answered, hence the other code, the missing status and
    // the reason behind the retry sentence.
    const unnamed = { ok: false, error: `${RETRY} Error: this build names no such service`, code: 'SUBMIT_FAILED' };
    vi.stubEnv('FEEDBACK_HMAC_SECRET', '');
    expect(await SubmitFeedback({})).toEqual(unnamed);
    vi.stubEnv('FEEDBACK_URL', '');
    expect(await SubmitFeedback({})).toEqual(unnamed);
});

/**
 * Three properties of two objects, and a key without a property part that must be passed over. The
 * third entry belongs to the first object again and must be merged into it, so the count is 2 and
 * not 3.
 */
const DEVICES = {
    '/IP/10.0.0.5:47808/0//8/7/-propertyIdentifier:70': { CharacterString: { _value: 'Model' } },
    '/IP/10.0.0.6:47808/0//8/8/-propertyIdentifier:70': { CharacterString: { _value: 'Other' } },
    '/IP/10.0.0.5:47808/0//8/7/-propertyIdentifier:120': { Unsigned: { _value: 5 } },
    nothing: 1,
};

/**
 * Lists whatever lies in the queue folder, including files that aren't records.
 */
const waiting = () => readdirSync(ResolveTelemetrySessionDirectory(ResolveTelemetryConfiguration().name));

it('sends the values of the devices without their addresses', async () => {
    const services = await OpenServices();
    services.answer('/telemetry', { body: { ok: true } });
    expect(await SendSession(DEVICES)).toBe(true);
    const [request] = services.requests as [NotedRequest];
    expect([isSigned(request), request.headers['content-encoding'], waiting()]).toEqual([true, 'gzip', []]);
    const text = gunzipSync(request.body).toString();
    // Searched in the unpacked text, since compressed bytes wouldn't show an address even if it
    // were there.
    expect(text).not.toContain('10.0.0');
    expect(JSON.parse(text)).toEqual({
        event: 'session_close',
        fingerprint: expect.stringMatching(/^[\da-f]{64}$/) as unknown,
        platform: `${process.platform} ${process.arch}`,
        osRelease: expect.any(String) as unknown,
        osVersion: expect.any(String) as unknown,
        sentDate: expect.stringMatching(/^\d{4}-.*Z$/) as unknown,
        startupDate: expect.stringMatching(/^\d{4}-.*Z$/) as unknown,
        deviceCount: 2,
        devices: [
            { 70: { CharacterString: { _value: 'Model' } }, 120: { Unsigned: { _value: 5 } } },
            { 70: { CharacterString: { _value: 'Other' } } },
        ],
    });
});

it('keeps the latest record that no service took, and none that one refused or that no service could get', async () => {
    const services = await OpenServices();
    const folder = ResolveTelemetrySessionDirectory(ResolveTelemetryConfiguration().name);
    mkdirSync(folder, { recursive: true });
    // A file that is no record must outlast each purge; the last check of this test looks for it.
    writeFileSync(join(folder, 'notes.txt'), 'not ours');
    const waitingAfter = async (answer: PlayedAnswer) => {
        services.answer('/telemetry', answer);
        // Only the accepting answers of this test have an object as their body, so that tells when
        // true is due.
        expect(await SendSession({})).toBe(typeof answer.body === 'object');
        return waiting().filter(name => name.endsWith('.json.gz')).length;
    };
    // Each send purges the earlier record before it queues its own, so the count stays at 1
    // through the next failures. The 400 is a refusal, and its record is dropped.
    expect(await waitingAfter({ status: 503 })).toBe(1);
    // Shortens the wait for the silent service from the default of 10 seconds.
    vi.stubEnv('TELEMETRY_TIMEOUT_MS', '300');
    expect(await waitingAfter({ silent: true })).toBe(1);
    vi.stubEnv('TELEMETRY_TIMEOUT_MS', undefined);
    expect(await waitingAfter({ body: '<html>Welcome to our Wi-Fi</html>' })).toBe(1);
    expect(await waitingAfter({ status: 400 })).toBe(0);

    vi.stubEnv('TELEMETRY_PURGE_QUEUED_ON_SEND', 'FALSE');
    vi.stubEnv('TELEMETRY_MAX_QUEUED_FILES', '2');
    // With the purge off records pile up to the limit of 2, so the third failure still leaves 2.
    for (const kept of [1, 2, 2]) expect(await waitingAfter({ status: 503 })).toBe(kept);
    const before = services.requests.length;
    vi.stubEnv('TELEMETRY_MAX_QUEUED_FILES', '0'); // means 20
    expect(await waitingAfter({ body: { ok: true } })).toBe(0);
    // Two waiting records and the new one make three requests.
    expect(services.requests.length - before).toBe(3);

    vi.stubEnv('TELEMETRY_AUTO_SEND_INTERVAL', '100');
    expect(await waitingAfter({ status: 503 })).toBe(1);
    services.answer('/telemetry', { body: { ok: true } });
    // The interval sends the waiting record without another SendSession; the one name left is
    // notes.txt.
    await vi.waitUntil(() => waiting().length === 1);

    vi.stubEnv('TELEMETRY_HMAC_SECRET', '');
    // Nothing may be queued here: when the client refuses its configuration, SendSession returns
    // before it builds a record.
    expect(await waitingAfter({ status: 503 })).toBe(0);
    expect(waiting()).toEqual(['notes.txt']);
});

it('knows the computer again without telling its name', async () => {
    // Stands in for the system's own id, so the test doesn't depend on the computer.
    const machine = async () => 'the id';
    const first = await GetMachineIdentifier('a', machine);
    expect(first).toMatch(/^[\da-f]{64}$/);
    expect(await GetMachineIdentifier('a', machine)).toBe(first);
    expect(await GetMachineIdentifier('b', machine)).not.toBe(first);
});
