/*
 * Runs `RequestService` against a local https service that plays prepared answers, and checks both
 * what the caller gets and what reached the service. Each test opens its own service, so the
 * recorded requests are its own. The last table needs no network.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { OpenServices } from '../../../test/program/OpenServices';
import type { PlayedAnswer } from '../../../test/program/Services';
import { CertificateAuthority } from '../../../test/site/CertificateAuthority';
import { IsUnnamedService, RequestService, type RequestOptions } from '.';

it('hands over what was sent and what was answered', async () => {
    const services = await OpenServices();
    services.answer('/feedback', ({ body }) => ({ status: 201, body: `${body.toString()}!`, delayMs: 20 }));
    const answer = await RequestService(`${services.address}/feedback?to=us`, {
        method: 'POST',
        headers: { 'X-Name': 'Brindor' },
        body: 'Größe',
    });
    expect(answer).toEqual({ status: 201, text: 'Größe!' });
    // Counted in UTF-8 octets: "Größe" has 5 characters, but ö and ß take two octets each, which
    // makes 7.
    expect(services.requests[0]).toMatchObject({
        method: 'POST',
        path: '/feedback?to=us',
        headers: { 'x-name': 'Brindor', 'content-length': '7' },
    });
});

it('takes an answer that never ends, a redirect and a lost connection for what they are', async () => {
    const services = await OpenServices();
    const ask = (answer: PlayedAnswer, limits?: RequestOptions) => {
        services.answer('/', answer);
        return RequestService(services.address, limits);
    };
    await expect(ask({ silent: true }, { idleTimeoutMs: 300 })).rejects.toMatchObject({ code: 'timeout' });
    // Dripping keeps resetting the idle limit, still 10 s here, so only the total limit can end
    // this one.
    await expect(ask({ goesOn: 'dripping' }, { totalTimeoutMs: 600 })).rejects.toMatchObject({ code: 'timeout' });
    await expect(ask({ goesOn: 'pouring' })).rejects.toMatchObject({ code: 'malformed' });
    // Three octets come where 100 were announced: the cut text must fail, not pass as a short
    // answer.
    await expect(ask({ headers: { 'Content-Length': '100' }, body: 'cut' })).rejects.toMatchObject({ code: 'network' });
    expect(await ask({ status: 302, headers: { Location: `${services.address}/other` } })).toMatchObject({ status: 302 });
    expect(services.requestsTo('/other')).toEqual([]);
    services.goAway();
    await expect(ask({})).rejects.toMatchObject({ code: 'network', message: expect.stringContaining('ECONNREFUSED') });
});

it('trusts no certificate that is expired, for another host or of a stranger, even where Node is told to', async () => {
    const services = await OpenServices();
    // This turns off Node's default check for the whole process, so the test passes only because
    // the request sets `rejectUnauthorized` itself.
    process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
    onTestFinished(() => void delete process.env.NODE_TLS_REJECT_UNAUTHORIZED);
    const stranger = mkdtempSync(join(tmpdir(), 'stranger-'));
    onTestFinished(() => rmSync(stranger, { recursive: true }));
    for (const identity of [
        services.authority.issue('localhost', { from: -3, to: -1 }),
        services.authority.issue('elsewhere'),
        new CertificateAuthority(stranger).issue('localhost'),
    ]) {
        services.show(identity);
        await expect(RequestService(services.address)).rejects.toMatchObject({ code: 'network' });
    }
    // The handshake fails before any HTTP is sent, so no request may have been recorded.
    expect(services.requests).toEqual([]);
});

it('ends at once when it is cancelled, and never asks a service that the build does not name', async () => {
    const services = await OpenServices();
    services.answer('/', { silent: true });
    const cancel = new AbortController();
    const asking = RequestService(services.address, { signal: cancel.signal });
    // By then the request is under way, so this takes the abort listener, not the check made
    // before connecting.
    setTimeout(() => cancel.abort(), 50);
    await expect(asking).rejects.toMatchObject({ code: 'network', message: 'the request was cancelled' });
    await expect(RequestService('https://updates.quorvane.invalid/feedback')).rejects.toMatchObject({
        code: 'unnamed',
        message: 'this build names no such service',
    });
    await expect(RequestService(services.address.replace('https', 'http'))).rejects.toMatchObject({ code: 'network' });
});

// The second host becomes "updates.invalid.", whose last dot the pattern allows. A mailto address
// has no host, so its path is tested, without the query. "notinvalid" lacks a dot or @ before the
// ending, and text that can't be parsed gives false.
it.each([
    ['https://updates.quorvane.invalid', true],
    ['https://UPDATES.INVALID.:8443/a', true],
    ['mailto:support@quorvane.invalid?subject=x', true],
    ['https://quorvane.example/invalid', false],
    ['https://notinvalid', false],
    ['no address', false],
])('%s names no service: %s', (address, isUnnamed) => expect(IsUnnamedService(address)).toBe(isUnnamed));
