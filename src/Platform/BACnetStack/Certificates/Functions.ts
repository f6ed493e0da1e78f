/*
 * Turns the flat argument lists of the certificate calls into checked targets and steps, and hands
 * these to the engine's procedures. A call that starts one checks its certificates and passes its
 * remaining arguments to one shared function, which writes the new id into the caller's buffer.
 * With that id the caller provides a signed certificate or cancels. Progress and signing requests
 * come back through callbacks registered with the engine's links.
 */
import { addressGroups, octetsOf } from '../Engine/AddressGroups';
import type { Engine } from '../Engine/Engine';
import { isObjectIdentifier, NETWORK_PORT } from '../Server/Model/Device';
import { changeIssuer, MAX_FILE_OCTETS, replaceOperational, type Steps, type Target } from './Steps';

const ID_LENGTH = 4;
const finalStates = [1, 7];
const kinds = { addIssuer: 1, replaceOperational: 2, removeIssuer: 3 } as const;

/** The octets of a certificate file. */
function certificateIn(octets: unknown, count: unknown): Uint8Array | undefined {
    const certificate = octetsOf(octets, count);
    // The copy lets the caller reuse its buffer while the procedure still runs. Empty or too large
    // contents give undefined.
    return certificate && certificate.length > 0 && certificate.length <= MAX_FILE_OCTETS
        ? Uint8Array.from(certificate)
        : undefined;
}

/** The system's calls for the certificate procedures. Those that start one end with the same arguments. */
export function certificateFunctions(engine: Engine) {
    const { links, procedures } = engine;
    // Checks all arguments before anything starts, so a false leaves the id buffer unwritten. The
    // steps come as a function because they need the target, which is built from checked values.
    function start(
        kind: number,
        area: unknown,
        port: unknown,
        common: readonly unknown[],
        steps: (target: Target) => Steps,
    ): boolean {
        // The order must follow Common: three values are taken here, and the other seven form the
        // address.
        const [finalState, password, passwordLength, ...address] = common;
        const to = addressGroups.A6.read(address);
        const secret = octetsOf(password, passwordLength);
        const isRight = finalStates.includes(finalState as number) && isObjectIdentifier(NETWORK_PORT, port);
        if (octetsOf(area)?.length !== ID_LENGTH || !to || !secret || !isRight) return false;
        const target = { port: port as number, finalState: finalState as number, password: Uint8Array.from(secret) };
        const id = procedures.start(kind, to, steps(target));
        // There is no id when the procedures refuse, for instance while an earlier one for the
        // same controller still runs.
        if (id === undefined) return false;
        const { buffer, byteOffset } = area as Uint8Array;
        // Written at the view's own offset, as the area may lie within a larger buffer. The order
        // is little-endian: id 258 becomes 2, 1, 0, 0.
        new DataView(buffer, byteOffset).setUint32(0, id, true);
        return true;
    }
    // The port in here belongs to the address. It is not the one that the calls take separately
    // and check against NETWORK_PORT.
    type Common = [
        finalState: number,
        password: Uint8Array,
        passwordLength: number,
        connection: Uint8Array,
        connectionLength: number,
        port: number,
        network: number,
        address: Uint8Array,
        addressLength: number,
        characterSet: number,
    ];

    return {
        SCCertificateAddIssuer(
            id: Uint8Array,
            port: number,
            current: Uint8Array,
            currentLength: number,
            added: Uint8Array,
            addedLength: number,
            ...common: Common
        ): boolean {
            const [known, fresh] = [certificateIn(current, currentLength), certificateIn(added, addedLength)];
            if (!known || !fresh) return false;
            return start(kinds.addIssuer, id, port, common, target => changeIssuer(target, known, fresh));
        },

        // A number such as 1 is refused, not taken for true. The clock goes in as a function, so
        // the steps can read it whenever they run.
        SCCertificateReplaceOperational: (id: Uint8Array, port: number, generatesKeyPair: boolean, ...common: Common): boolean =>
            typeof generatesKeyPair === 'boolean' &&
            start(kinds.replaceOperational, id, port, common, target =>
                replaceOperational(target, generatesKeyPair, () => engine.elapsed()),
            ),

        SCCertificateRemoveIssuer(
            id: Uint8Array,
            port: number,
            current: Uint8Array,
            currentLength: number,
            ...common: Common
        ): boolean {
            const known = certificateIn(current, currentLength);
            // The certificate given is that of the issuer that stays; the other issuer's file is
            // the one emptied.
            return known !== undefined && start(kinds.removeIssuer, id, port, common, target => changeIssuer(target, known));
        },

        SCCertificateProvideSignedCertificate(id: number, certificate: Uint8Array, length: number): boolean {
            const signed = certificateIn(certificate, length);
            return signed !== undefined && procedures.sign(id, signed);
        },

        SCCertificateCancel: (id: number): boolean => procedures.cancel(id),

        RegisterHookSCCertificateProcedure: (callback: unknown) => links.register('certificateProgress', callback),
        RegisterCallbackSCCertificateSignRequest: (callback: unknown) => links.register('certificateSignRequest', callback),
        RegisterCallbackSCCertificateIssuerChange: (callback: unknown) => links.register('certificateIssuerChange', callback),
    };
}
