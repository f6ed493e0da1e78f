/*
 * Serves what a network port shows of its BACnet/SC connection, and takes the system's calls that
 * configure it. The address and connection state are read from the transport; the certificate
 * files come from certificateFiles on the port object. SetBACnetSCCertificateFileObjects fills
 * that field and enables the matching properties, and the held readers encode it when asked, so
 * the two halves share nothing but the port.
 */
import { HIGHEST_INSTANCE, enumerated, objectIdentifier, octetString } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { octetsOf } from '../../Engine/AddressGroups';
import type { Transport } from '../../Engine/Contracts';
import { enableProperty } from '../Model/Creation';
import { FILE, findObject, isObjectIdentifier, isWhole, NETWORK_PORT, type HostedObject } from '../Model/Device';
import type { HostedDevices } from '../Model/HostedDevices';
import { properties } from '../Model/PropertyNumbers';
import { always, type Held } from '../Properties/Held';

/** The File objects that hold a port's certificates, by the property that names them. */
export type CertificateFiles = Readonly<Record<number, readonly number[]>>;

const { operationalCertificateFile, certificateSigningRequestFile, issuerCertificateFiles } = properties;
/**
 * Undefined until files have been set; a property set without files gives an empty list.
 */
const identifiersOf = ({ certificateFiles }: HostedObject, property: number) =>
    certificateFiles?.[property]?.map(instance => encode(objectIdentifier, { type: FILE, instance }));
/**
 * For a property with a single file: undefined, thus no value, when the list is empty or was never
 * set.
 */
const oneFile = (property: number) => always(port => identifiersOf(port, property)?.[0]);

/** What the layer itself serves of the port to a BACnet/SC hub (clause 12.56). */
export function heldBySecureConnectPort({ hubConnector }: Transport): Held {
    // The closures hold the connector object, not its fields, so each read sees its current
    // address and state. The transport must therefore update that object rather than replace it.
    return new Map([
        [properties.macAddress, always(() => encode(octetString, hubConnector.macAddress))],
        [properties.scHubConnectorState, always(() => encode(enumerated, hubConnector.state))],
        [operationalCertificateFile, oneFile(operationalCertificateFile)],
        [certificateSigningRequestFile, oneFile(certificateSigningRequestFile)],
        [issuerCertificateFiles, always(port => identifiersOf(port, issuerCertificateFiles))],
    ]);
}

/** Little-endian, as in every area that the system fills. */
function instancesIn(area: Uint8Array, count: number): number[] | undefined {
    // The length must match exactly: two instances need eight octets. An area that gives no octets
    // fails the same comparison.
    if (!isWhole(count, HIGHEST_INSTANCE) || octetsOf(area)?.length !== count * 4) return undefined;
    // A view on the same memory; byteOffset matters because the area may be part of a larger
    // buffer. The numbers are read out at once, so none depends on the area afterwards.
    const numbers = Buffer.from(area.buffer, area.byteOffset, area.length);
    return Array.from({ length: count }, (_, index) => numbers.readUInt32LE(index * 4));
}

/** The system's calls for that port. */
export function secureConnectPortFunctions(devices: HostedDevices) {
    const find = (device: number, instance: number) => {
        // Undefined alike for an unknown device, an impossible instance and a port that doesn't
        // exist, so callers need a single test.
        const hosted = devices.get(device);
        return hosted && isObjectIdentifier(NETWORK_PORT, instance)
            ? findObject(hosted, { type: NETWORK_PORT, instance })
            : undefined;
    };
    return {
        /** We have no direct connections: nothing else can be configured. */
        SetBACnetSCDirectConnectConfig: (device: number, port: number, initiates: boolean, accepts: boolean): boolean =>
            find(device, port) !== undefined && initiates === false && accepts === false,

        SetBACnetSCCertificateFileObjects(
            device: number,
            instance: number,
            hasOperational: boolean,
            operational: number,
            hasSigningRequest: boolean,
            signingRequest: number,
            issuers: Uint8Array,
            issuerCount: number,
        ): boolean {
            const port = find(device, instance);
            const issuerFiles = instancesIn(issuers, issuerCount);
            if (!port || !issuerFiles) return false;
            // Without its flag, a file number is ignored and the property gets an empty list.
            const files: CertificateFiles = {
                [operationalCertificateFile]: hasOperational ? [operational] : [],
                [certificateSigningRequestFile]: hasSigningRequest ? [signingRequest] : [],
                [issuerCertificateFiles]: issuerFiles,
            };
            // All files are checked before anything is stored, so one bad number leaves the former
            // set whole. Only the identifier's form is tested, not whether the File object exists.
            if (
                !Object.values(files)
                    .flat()
                    .every(file => isObjectIdentifier(FILE, file))
            )
                return false;
            port.certificateFiles = files;
            // Object.entries gives the property numbers as strings, hence Number. An empty list
            // passes false, so a later call without issuers doesn't leave that property enabled.
            for (const [property, { length }] of Object.entries(files)) enableProperty(port, Number(property), length > 0);
            return true;
        },

        /** Our ports apply everything at once. */
        ActivateNetworkPortPendingChanges: (device: number, port: number): boolean => find(device, port) !== undefined,
    };
}
