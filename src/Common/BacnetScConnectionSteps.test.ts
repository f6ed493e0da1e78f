/*
 * Feeds error texts and what is known of an attempt to the classifier, and checks the step, the
 * summary and the remedy that come back. Nothing connects to a hub. Since the rules are tried in
 * order, the rows also guard that order: the same text leads to different steps depending on how
 * far the attempt had come. Expected texts are fragments, so wording around them may change
 * freely.
 */
import { expect, test } from 'vitest';
import {
    DISMISSED_AGAIN,
    classifyBacnetScFailure,
    describeBacnetScFailure,
    type BacnetScFailureContext,
    type BacnetScStepKey,
} from './BacnetScConnectionSteps';

/**
 * The numeric address keeps a timeout from being taken for an unresolved name, and the CA keeps
 * untrusted chains from being answered with a missing CA file.
 */
const hub = { hubHost: '10.0.0.5', hubPort: 4443, hasTrustedCa: true };
/**
 * The step given is the last one that succeeded, so the failure is usually expected on the one
 * after it.
 */
const reached = (reachedStep: BacnetScStepKey): BacnetScFailureContext => ({ ...hub, reachedStep });

/** The texts are those of Node's and the WebSocket library's own errors. */
test.each<[string, BacnetScFailureContext, BacnetScStepKey, string]>([
    ['getaddrinfo ENOTFOUND ssl-hub.example', reached('ready'), 'resolve', 'could not be resolved'],
    ['websocket connect timed out after 10000ms', { hubHost: 'hub.example' }, 'resolve', 'could not be resolved'],
    ['connect ECONNREFUSED 10.0.0.5:4443', reached('resolve'), 'tcp', 'Nothing answered on port 4443 at 10.0.0.5.'],
    ['websocket connect timed out after 10000ms', reached('resolve'), 'tcp', 'No reply from 10.0.0.5.'],
    ['websocket connect timed out after 10000ms', reached('tcp'), 'tls', 'accepted the connection, and then nothing came'],
    ['read ECONNRESET', reached('resolve'), 'tcp', 'closed before TLS'],
    ['Client network socket disconnected before secure TLS connection was established', hub, 'tls', 'secure (TLS) handshake'],
    ['socket hang up', reached('tls'), 'tls', 'secure (TLS) handshake'],
    ['unable to get issuer certificate', hub, 'tls', 'its root CA is missing'],
    ['unable to get local issuer certificate', hub, 'tls', 'not issued by the CA'],
    ['self-signed certificate in certificate chain', hub, 'tls', 'not issued by the CA'],
    ['certificate has expired', hub, 'tls', 'has expired'],
    ['certificate is not yet valid', hub, 'tls', 'not valid yet'],
    ["Hostname/IP does not match certificate's altnames: IP: 10.0.0.5", {}, 'tls', 'no issuer (CA) certificate'],
    ['self-signed certificate', {}, 'tls', 'no issuer (CA) certificate'],
    ['ssl/tls alert certificate required: SSL alert number 116', reached('tls'), 'tls', 'validating certificates'],
    ['tlsv1 alert unknown ca: SSL alert number 48', reached('tls'), 'tls', 'did not accept your certificate'],
    ['socket hang up', { ...reached('tls'), ownCertificate: 'expired' }, 'tls', 'Your certificate has expired'],
    [
        'alert bad certificate: SSL alert number 42',
        { ...reached('tcp'), ownCertificate: 'not valid yet' },
        'tls',
        'Your certificate is not',
    ],
    ['sslv3 alert certificate expired: SSL alert number 45', reached('tls'), 'tls', 'Your certificate has expired'],
    ['alert certificate required: SSL alert number 116', { ...reached('tls'), ownCertificate: 'missing' }, 'tls', 'has none'],
    ['closed, status 1006', { ...reached('upgrade'), ownCertificate: 'expired' }, 'connectAccept', 'instead of accepting it'],
    ['certificate has expired', { ...hub, hasExpiredCa: true }, 'tls', 'The issuer (CA) certificate in your configuration'],
    ['tlsv1 alert protocol version: SSL alert number 70', reached('tcp'), 'tls', 'no TLS version in common'],
    ['packet length too long', hub, 'tls', 'not with TLS'],
    ['Server sent no subprotocol', reached('tls'), 'upgrade', 'refused the WebSocket subprotocol'],
    ['closed', { closeCode: 1002 }, 'upgrade', 'refused the WebSocket subprotocol'],
    ['Unexpected server response: 503', { ...reached('tls'), httpStatusCode: 503 }, 'upgrade', 'with HTTP 503 instead of 101'],
    ['websocket connect timed out after 10000ms', reached('upgrade'), 'connectRequest', 'after the Open the secure channel'],
    ['closed, status 1000', reached('connectRequest'), 'connectAccept', 'instead of accepting it'],
    ['ConnectRequest was rejected', { refusalCode: 151 }, 'connectAccept', 'the same ID as this Brindor'],
    ['ConnectRequest was rejected', { refusalCode: 0 }, 'connectAccept', 'refused to let the Brindor join'],
    [`${DISMISSED_AGAIN}: closed`, reached('connectAccept'), 'connectAccept', 'probably using the same ID'],
    ['timed out', reached('connectAccept'), 'connectAccept', 'has ended since'],
    ['anything else', reached('resolve'), 'tcp', 'failed before the BACnet/SC session'],
    ['', { closeCode: 1002 }, 'tcp', 'failed before the BACnet/SC session'],
])('%s with %o stops at %s', (raw, context, step, summary) => {
    // One timeout text shows the effect of the context: after "resolve" it stops at "tcp", after
    // "tcp" at "tls", and after "upgrade" at "connectRequest". The last row has an empty text,
    // which gives the unknown failure even though its close code would fit a rule.
    expect(classifyBacnetScFailure(raw, context)).toMatchObject({ step, summary: expect.stringContaining(summary) });
});

// The last column is a context in which the same text must not bring up the cause; left out, it is
// an empty one.
test.each<[string, string, BacnetScFailureContext, names: string, notHere?: BacnetScFailureContext]>([
    ['a dropped port', 'timed out', reached('resolve'), 'A firewall that drops port 4443'],
    ['a proxy', 'self-signed certificate in certificate chain', hub, 'If it was a proxy', {}],
    ['a full hub', 'response', { httpStatusCode: 503 }, 'may also be full', { httpStatusCode: 404 }],
    ['a full hub', 'closed, status 1000', reached('connectRequest'), 'may also be full', reached('connectAccept')],
    ['a full hub', 'socket hang up', reached('tls'), 'may also be full', reached('resolve')],
])('names %s as what may be behind "%s"', (_, raw, context, name, notHere = {}) => {
    // A cause is named in the remedy and not in the summary, because it is a possibility and not a
    // finding.
    expect(classifyBacnetScFailure(raw, context).remedy).toContain(name);
    // Without a port the timeout's remedy speaks of port 443, so "port 4443" isn't found. For the
    // full hub, HTTP 404 lacks the hint that 503 gets, since it lies below 500.
    expect(classifyBacnetScFailure(raw, notHere).remedy).not.toContain(name);
});

test('blames no firewall where there is no way into the network of the hub', () => {
    // This error has its own rule with the plain remedy; the one for timeouts and unreachable
    // hosts adds the sentence about a firewall.
    const { summary, remedy } = classifyBacnetScFailure('connect ENETUNREACH 10.0.0.5:4443', hub);
    // The matcher inside the array checks the remedy for what it must not hold, while the summary
    // is compared exactly.
    expect([summary, remedy]).toEqual(['No reply from 10.0.0.5.', expect.not.stringContaining('firewall')]);
});

test('the headline names the step, and the remedy the adapter that was used', () => {
    // No step was reached and the host is an address, so the timeout lands on "tcp", the third of
    // the seven steps.
    const timeout = classifyBacnetScFailure('timed out', { ...hub, adapterName: 'Wi-Fi', localAddress: '192.168.1.20' });
    // The pattern begins with "^" to hold the order: headline first, then the summary, then the
    // remedy with adapter and address joined by a comma.
    expect(describeBacnetScFailure(timeout, 'wss://10.0.0.5:4443/')).toMatch(
        /^Failed at step 3 of 7 \(Reach the hub's port\) connecting to wss:\/\/10\.0\.0\.5:4443\/\. No reply from .*\(this attempt used: Wi-Fi, 192\.168\.1\.20\)\./,
    );
    // Without a name and an address the remedy still has to say something about the adapter.
    expect(classifyBacnetScFailure('timed out', hub).remedy).toContain('(this attempt used: the adapter this computer chose)');
});
