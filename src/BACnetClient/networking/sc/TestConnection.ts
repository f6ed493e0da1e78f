/*
 * Tries out BACnet/SC settings by dialling the primary hub and reports how far that came. The
 * settings are first built into a runtime config, then dialled once, or twice after a reset TLS
 * handshake. The outcome is written into a ladder of steps, from which the answer takes its steps
 * and certificates. A failed dial is classified into a headline, a summary and a remedy.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { IsTlsHandshakeReset } from '../../../Common/BacnetScConnectionSteps';
import { loggerObj } from '../../../Common/Host/Logger';
import type { NetworkParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import type { ScTestResult } from '../types/NetworkAdapterContract';
import { classifyDial, ConnectionLadder } from './ConnectionLadder';
import { buildRuntimeConfig, type BacnetScRuntimeConfig } from './HubConfiguration';
import { BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL, HubSocket } from './HubSocket';
import { ProbeHubCertificate } from './ProbeHubCertificate';

const logger = loggerObj.child({ label: 'BacnetScAdapter' });

const TEST_CONNECTION_RETRY_DELAY_MS = 1500;

interface Dial {
    /**
     * Already closing when handed over, but its progress and shown certificates can still be read.
     */
    socket: HubSocket;
    /** '' when the hub has opened the WebSocket. */
    raw: string;
}

/** Dials as a connect would, and hangs up as soon as the WebSocket is open. */
function dialOnce(config: BacnetScRuntimeConfig): Promise<Dial> {
    const { connectTimeoutMs, primaryHub } = config;
    return new Promise(resolve => {
        // Reached from open, ended or the timer, whichever comes first. Closing silences the
        // socket's further events, and nobody waits for it: HubSocket terminates a slow close by
        // itself.
        const end = (raw: string) => {
            clearTimeout(timer);
            void socket.close();
            resolve({ socket, raw });
        };
        // The timer and the socket refer to each other through `end`. That works because HubSocket
        // reports nothing before its constructor has returned.
        const timer = setTimeout(() => end(`timed out after ${connectTimeoutMs}ms`), connectTimeoutMs);
        const socket = new HubSocket(primaryHub, config, {
            passed: () => undefined,
            message: () => undefined,
            open: () => end(''),
            ended: end,
        });
    });
}

async function dial(config: BacnetScRuntimeConfig): Promise<Dial & { isSecond: boolean }> {
    const first = await dialOnce(config);
    // Only a reset handshake earns a second dial, and that one's outcome stands. With a timeout of
    // 10000 ms the two take at most about 10000 + 1500 + 10000 = 21500 ms.
    if (!IsTlsHandshakeReset(first.raw)) return { ...first, isSecond: false };
    const delay = TEST_CONNECTION_RETRY_DELAY_MS;
    logger.info(`BACnet/SC test connection: the hub reset the TLS handshake (${first.raw}); trying once more in ${delay} ms.`);
    await pause(delay);
    return { ...(await dialOnce(config)), isSecond: true };
}

/**
 * With checking off, the open WebSocket proves nothing about the hub's certificate, so the text
 * says that instead.
 */
function successText({ credentials }: BacnetScRuntimeConfig, isSecond: boolean): string {
    return [
        credentials.rejectUnauthorized
            ? "The hub answered and both sides accepted each other's certificates."
            : "The hub answered and accepted this Brindor's certificate. The hub's own certificate was not checked (Check the hub's certificate is off).",
        'Choose Connect (Apply and reconnect when the Brindor is already connected) to join.',
        ...(isSecond ? ['The hub reset the first attempt during the secure (TLS) handshake; the second attempt passed.'] : []),
    ].join(' ');
}

/** How far a connect with these settings would come, up to the open WebSocket. Joins nothing, and disturbs no connection. */
export async function TestConnection(
    parameters: NetworkParameters,
    deviceUuid: string,
    /** To the same hub with the same certificate. */
    isConnectedWith: (config: BacnetScRuntimeConfig) => boolean,
): Promise<ScTestResult> {
    // Has no callback, unlike the ladder in LinkReport: changes here reach the user only through
    // the answer.
    const ladder = new ConnectionLadder();
    // Reads the ladder at the moment of the call, so its steps must be set before.
    const answer = (ok: boolean, message: string, hubUri: string): ScTestResult => {
        const { steps, certificates } = ladder;
        return { ok, steps, certificates, message, hubUri };
    };
    let config: BacnetScRuntimeConfig;
    try {
        config = await buildRuntimeConfig(parameters, deviceUuid);
    } catch (error) {
        // Nothing has been dialled yet, so the answer carries no hub URI.
        ladder.setStep('ready', 'failed', messageOf(error));
        return answer(false, messageOf(error), '');
    }
    const { primaryHub: hubUri, credentials } = config;
    ladder.setStep('ready', 'ok', `configuration read, UUID ${deviceUuid}`);
    ladder.summarizeConfigured(credentials);
    // The trust problem is looked up when a message is made, by which time the hub's certificate
    // has been summarized too.
    const withNote = (message: string) => (ladder.trustProblem ? `${message} Note: ${ladder.trustProblem}` : message);

    const { socket, raw, isSecond } = await dial(config);
    // The chain is empty when the TLS handshake did not complete.
    ladder.summarizeHub(socket.shown.ofHub, credentials);
    if (!raw) {
        ladder.setStepsThrough('upgrade', `subprotocol ${BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL}`);
        for (const step of ['connectRequest', 'connectAccept'] as const)
            ladder.setStep(step, 'skipped', 'Not tested — a test connection stops after the WebSocket upgrade.');
        return answer(true, withNote(successText(config, isSecond)), hubUri);
    }
    // The progress is that of the last dial: after a second try, what the first one reached no
    // longer counts.
    const context = { ...socket.progress, alreadyConnected: isConnectedWith(config) };
    const { headline, ...failure } = classifyDial(raw, hubUri, config, context);
    // When we turn the hub's certificate down, the handshake never completes and the dial has no
    // chain to show. The probe accepts any certificate, so the user can still see it, at the cost
    // of up to 3 seconds more.
    if (failure.step === 'tls' && !ladder.hubCertificate)
        ladder.summarizeHub(await ProbeHubCertificate(hubUri, config), credentials);
    ladder.fail(failure, raw);
    return { ...answer(false, withNote(headline), hubUri), raw, summary: failure.summary, remedy: failure.remedy };
}
