/*
 * Plays the user of a test client that renews the certificate of one BACnet/SC controller. Actions
 * are pushed under a request id, the client runs on, and the outcome is looked up by that id. No
 * state of the procedure is kept here: it is read anew from the progress messages sent so far. A
 * START must therefore have brought a message before PROVIDE or CANCEL, which take their procedure
 * id from the latest one.
 */
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { ScCertificateProgressMessage } from '../../src/Common/Records/ScCertificates';
import { ContentOf, type CertificateAuthority, type DeviceDescription } from '../site';
import { StartTestClient } from '.';

type Client = Awaited<ReturnType<typeof StartTestClient>>;

/** A client beside a controller with a BACnet/SC port, and its user's hands. What authorities sign for it lies in `folder`. */
export const VisitController = async (description: DeviceDescription, folder: string) =>
    HandsOnController(await StartTestClient([description]), description.instance, folder);

export function HandsOnController(client: Client, instance: number, folder: string) {
    const at = (name: string) => join(folder, name);
    const networkKey = client.keyOf(instance);
    const device = client.site.device(instance);
    const messages = () => client.sent(Names.EVENT_BROKER_SC_CERTIFICATE_PROGRESS);
    const last = () => messages().at(-1) as ScCertificateProgressMessage;
    let asked = 0;

    /** The reason of a refusal. */
    async function ask(kind: 'START' | 'PROVIDE' | 'CANCEL', fields: object = {}) {
        const action = {
            START: Names.EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE,
            PROVIDE: Names.EVENT_BACNET_CLIENT_PROVIDE_SC_CERTIFICATE_SIGNATURE,
            CANCEL: Names.EVENT_BACNET_CLIENT_CANCEL_SC_CERTIFICATE_PROCEDURE,
        }[kind];
        const requestId = `request-${instance}-${++asked}`;
        const usual = { targetNetworkPortInstance: 1, reinitializedStateOfDevice: 7, password: 'geheim' };
        // The caller's fields come after the usual ones and so replace them, but not the request
        // id, without which the outcome couldn't be found.
        client.push(action, {
            ...{ networkKey, ...(kind === 'START' ? usual : { procedureId: last().procedureId }) },
            ...fields,
            _meta: { requestId },
        });
        await client.run(5);
        return client.outcomeOf(requestId).results[0]?.reason;
    }
    const contentOf = (instance: number) => (ContentOf(device.object(`file ${instance}`)) as Buffer).toString();
    /** Up to the signature: answers the message that asks for it. */
    async function request(generateNewKeyPair = false) {
        await ask('START', { procedure: 'replaceOperational', generateNewKeyPair });
        while (last().status === 'running') await client.run(100);
        const asked = last();
        // Without a signing request in the message this writes an empty file.
        writeFileSync(at('replace.csr'), Buffer.from(asked.csrBase64 ?? '', 'base64'));
        return asked;
    }
    /** With a certificate for the device's present key, and those of the authorities between in the same file. */
    async function replace(authority: CertificateAuthority, ...chain: CertificateAuthority[]) {
        const asked = await request();
        authority.sign(at('replace.csr'), at('replace.pem'));
        // The signature for the device stands first and the chain follows in the order given:
        // replace(a, b, c) yields what a signed, then the certificates of b and c.
        for (const { certificate } of chain) appendFileSync(at('replace.pem'), readFileSync(certificate));
        const refusal = await ask('PROVIDE', { signedCertificatePath: at('replace.pem') });
        return { asked, refusal, status: last().status };
    }
    return { client, device, ask, last, messages, contentOf, request, replace };
}
