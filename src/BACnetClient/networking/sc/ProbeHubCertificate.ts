/*
 * Makes a bare TLS connection to a hub to read the certificate chain it presents, then drops it.
 * Handshake, error or timer, whichever is first, settles the promise; the latter two give an empty
 * string.
 */
import { isIP } from 'node:net';
import { connect } from 'node:tls';
import { ParseHubHostPort } from '../../../Common/Host/BacnetScRoute';
import { ChainOf } from './Credentials';
import { bindingTowards, type BacnetScRuntimeConfig } from './HubConfiguration';

const HUB_CERTIFICATE_PROBE_TIMEOUT_MS = 3000;

/** The certificates that a hub shows, trusted or not; '' when it shows none in time. Sends nothing but the handshake. */
export function ProbeHubCertificate(hubUri: string, { credentials, localAddress }: BacnetScRuntimeConfig): Promise<string> {
    const hub = ParseHubHostPort(hubUri);
    if (!hub) return Promise.resolve('');
    return new Promise(resolve => {
        // Verification is off so that even an untrusted chain completes the handshake and can be
        // read. TLS server names can't be IP addresses, hence the empty one.
        const socket = connect({
            ...hub,
            ...bindingTowards(hubUri, localAddress),
            servername: isIP(hub.host) ? '' : hub.host,
            secureContext: credentials.secureContext,
            rejectUnauthorized: false,
        });
        const end = (chain: string) => {
            clearTimeout(timer);
            socket.destroy();
            resolve(chain);
        };
        const timer = setTimeout(() => end(''), HUB_CERTIFICATE_PROBE_TIMEOUT_MS);
        socket.once('secureConnect', () => end(ChainOf(socket.getPeerCertificate(true))));
        // Stays attached, since an error event without a listener would throw.
        socket.on('error', () => end(''));
    });
}
