/*
 * Lists the services from the message tables, together with fixed link and feature names, as a
 * small XML text and copies it into the caller's area. The text is built anew on each call.
 */
import { confirmedServices, unconfirmedServices } from '../Messages/Services';
import { PROTOCOL_REVISION } from '../Version';

/** Known to the decoder alone. */
const decodedOnly: readonly string[] = ['vtOpen', 'vtClose', 'vtData'];
const links = { bacnetIp: true, mstp: true, bacnetSc: true };
const features = ['BACNET_IP', 'BACNET_MSTP', 'BACNET_SC', 'TEST_TOOL'];

/** What this build can do, for reports and support. */
function capabilityDocument(): string {
    const services = [...Object.keys(confirmedServices), ...Object.keys(unconfirmedServices)];
    // A service added to the tables counts as true here unless decodedOnly names it too.
    const capabilities = { ...Object.fromEntries(services.map(name => [name, !decodedOnly.includes(name)])), ...links };
    return [
        `<stack protocolRevision="${PROTOCOL_REVISION}" isTestToolBuild="true">`,
        ...Object.entries(capabilities).map(([name, has]) => `  <capability name="${name}">${has}</capability>`),
        ...features.map(name => `  <macro>${name}</macro>`),
        '</stack>',
        '',
    ].join('\n');
}

/** Octets written into the area; 0 when they don't fit. */
export function writeInformation(area: unknown, size: unknown): number {
    const document = Buffer.from(capabilityDocument());
    // The negated comparison also turns a NaN size into 0, which a plain "greater than" would let
    // through.
    if (!(area instanceof Uint8Array) || typeof size !== 'number' || !(document.length <= Math.min(size, area.length))) return 0;
    area.set(document);
    return document.length;
}
