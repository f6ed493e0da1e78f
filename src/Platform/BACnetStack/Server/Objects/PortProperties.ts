import { boolean, characterString, enumerated, octetString, real, unsigned } from '../../Codec/Primitives';
import { textOf, utf8 } from '../../Codec/CharacterSets';
import { encode } from '../../Codec/Type';
import { broadcastOf } from '../../Engine/BipAddress';
import type { IpNode, Transport } from '../../Engine/Contracts';
import { linkLimits } from '../../Engine/Outgoing';
import { hostNPort } from '../../Types/Common';
import type { HeldProperty, HostedObject, PropertySource } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { always, fixed, otherwise, type Held } from '../Properties/Held';
import { heldBySecureConnectPort } from './SecureConnectPort';

/** BACnetNetworkType. */
export const networkTypes = { mstp: 2, ipv4: 5, virtual: 7, secureConnect: 11 } as const;

/** What a port of the type has beside the properties that every Network Port needs (clause 12.56). */
const propertiesByNetworkType: Readonly<Record<number, readonly number[]>> = {
    [networkTypes.mstp]: [properties.macAddress, properties.maxManager, properties.maxInfoFrames],
    [networkTypes.ipv4]: [
        properties.macAddress,
        properties.bacnetIpMode,
        properties.ipAddress,
        properties.bacnetIpUdpPort,
        properties.ipSubnetMask,
        properties.ipDefaultGateway,
        properties.ipDnsServer,
        properties.fdBbmdAddress,
    ],
    [networkTypes.secureConnect]: [
        properties.macAddress,
        properties.maxBvlcLengthAccepted,
        properties.maxNpduLengthAccepted,
        properties.scPrimaryHubUri,
        properties.scFailoverHubUri,
        properties.scHubConnectorState,
        properties.scMinimumReconnectTime,
        properties.scMaximumReconnectTime,
        properties.scConnectWaitTimeout,
        properties.scDisconnectWaitTimeout,
        properties.scHeartbeatTimeout,
        properties.scHubFunctionEnable,
        properties.scDirectConnectInitiateEnable,
        properties.scDirectConnectAcceptEnable,
    ],
};

export function portProperties(networkType: number): readonly number[] {
    return [properties.description, properties.referencePort, ...(propertiesByNetworkType[networkType] ?? [])];
}

/** The B/IP address of a port: its IP address and UDP port (clause J.1.2). */
function ipMacAddress(port: HostedObject, { callbacks }: PropertySource): Uint8Array | undefined {
    const address = callbacks.get('OctetString', port, properties.ipAddress);
    const udpPort = callbacks.get('UnsignedInteger', port, properties.bacnetIpUdpPort);
    if (address?.length !== 4 || udpPort === undefined || udpPort > 0xffff) return undefined;
    return Uint8Array.of(...address, udpPort >> 8, udpPort & 0xff);
}

export function ipNodeOf(port: HostedObject, source: PropertySource): IpNode | undefined {
    const address = ipMacAddress(port, source);
    const mask = source.callbacks.get('OctetString', port, properties.ipSubnetMask);
    return address && mask?.length === 4 ? { address, mask } : undefined;
}

/** A port that is bound to all adapters has the address 0.0.0.0. */
export const isBound = ({ address }: IpNode) => address[0] !== 0;

/** With a longer mask a subnet has one or two nodes and no broadcast address: the last one is a node's (RFC 3021). */
const LONGEST_MASK_WITH_BROADCAST = 252;

/** The link's own broadcast address, or else that of any link, with the UDP port of its devices. */
export function ipBroadcastAddress(port: HostedObject, source: PropertySource): Uint8Array | undefined {
    const node = ipNodeOf(port, source);
    // The broadcasts of one that isn't bound go to whatever link they leave by.
    const hasOwn = node && isBound(node) && node.mask[3]! <= LONGEST_MASK_WITH_BROADCAST;
    return node && broadcastOf(node.address, hasOwn ? node.mask : new Uint8Array(4));
}

/** The system's table holds the host's text as the first element and the UDP port as the second. */
function bbmdAddress(port: HostedObject, { callbacks }: PropertySource): Uint8Array | undefined {
    const host = callbacks.get('CharacterString', port, properties.fdBbmdAddress, 1);
    const udpPort = callbacks.get('UnsignedInteger', port, properties.fdBbmdAddress, 2);
    if (!host || udpPort === undefined) return undefined;
    const name = textOf(host);
    const octets = /^\d+(\.\d+){3}$/.test(name) ? name.split('.').map(Number) : [];
    const isAddress = octets.length === 4 && octets.every(octet => octet < 256);
    return encode(hostNPort, {
        host: isAddress ? { ipAddress: Uint8Array.from(octets) } : { name: utf8(name) },
        port: udpPort,
    });
}

const IP_MODE_NORMAL = 0;
const NO_FAULT = 0;

interface PortConfiguration {
    networkType: number;
    protocolLevel: number;
    networkNumber: number;
    networkNumberQuality: number;
    referencePort: number;
}

export function heldByPort(configuration: PortConfiguration, transport: Transport): Held {
    const { networkType, protocolLevel, networkNumber, networkNumberQuality, referencePort } = configuration;
    return new Map<number, HeldProperty>([
        [properties.description, otherwise(fixed(characterString, utf8('')))],
        [properties.networkType, always(fixed(enumerated, networkType))],
        [properties.protocolLevel, always(fixed(enumerated, protocolLevel))],
        [properties.referencePort, always(fixed(unsigned, referencePort))],
        [properties.networkNumber, otherwise(fixed(unsigned, networkNumber))],
        [properties.networkNumberQuality, otherwise(fixed(enumerated, networkNumberQuality))],
        // The system applies what it stores at once.
        [properties.changesPending, always(fixed(boolean, false))],
        [properties.reliability, otherwise(fixed(enumerated, NO_FAULT))],
        [properties.outOfService, otherwise(fixed(boolean, false))],
        [properties.apduLength, otherwise(fixed(unsigned, linkLimits[networkType === networkTypes.mstp ? 58 : 56].apdu))],
        // 0: unknown (clause 12.56).
        [properties.linkSpeed, otherwise(fixed(real, 0))],
        [
            properties.macAddress,
            otherwise((port, source) => {
                const address = networkType === networkTypes.ipv4 ? ipMacAddress(port, source) : port.device.behind?.address;
                return address && encode(octetString, address);
            }),
        ],
        [properties.bacnetIpMode, otherwise(fixed(enumerated, IP_MODE_NORMAL))],
        [properties.fdBbmdAddress, always(bbmdAddress)],
        ...(networkType === networkTypes.secureConnect ? heldBySecureConnectPort(transport) : []),
    ]);
}
