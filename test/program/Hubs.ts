import { CertificateAuthority, HubWire, PlayedHub, type HubCertificates, type Identity } from '../site';
import type { Namespace } from './Namespace';

/** Above the site's stations. */
const HOSTS = ['10.47.31.1', '10.47.31.2'];
const PORT = 4443;

/** Two hubs of BACnet/SC on a test's network, with the certificates that lead a program to them. */
export class Hubs {
    readonly wire: HubWire;

    private constructor(
        readonly authority: CertificateAuthority,
        /** Of both hubs. */
        readonly certificates: HubCertificates,
        /** Of the program. */
        readonly identity: Identity,
        readonly primary: PlayedHub,
        readonly failover: PlayedHub,
    ) {
        this.wire = new HubWire([primary, failover]);
    }

    static async open({ listen }: Namespace, folder: string): Promise<Hubs> {
        const authority = new CertificateAuthority(folder);
        const certificates = { ...authority.issue('Hub'), authority: authority.certificate };
        const opening = HOSTS.map(host => new PlayedHub({ host, port: PORT, listen }, certificates).start());
        const [primary, failover] = await Promise.all(opening);
        return new Hubs(authority, certificates, authority.issue('Brindor'), primary!, failover!);
    }

    /** The program's, for a connection at its start. */
    get settings() {
        const BACnetSC = {
            enabled: true,
            primaryHub: this.primary.uri,
            secondaryHub: this.failover.uri,
            caCertificateFile: this.authority.certificate,
            clientCertificateFile: this.identity.certificate,
            clientPrivateKeyFile: this.identity.key,
        };
        return { BACnetIP: { enabled: false }, BACnetSC };
    }

    close(): void {
        for (const hub of [this.primary, this.failover]) hub.die();
    }
}
