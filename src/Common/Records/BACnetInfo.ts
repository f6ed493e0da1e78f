import type { AdapterMap } from './Adapters';
import type { BrindorState } from './BrindorState';
import type { NetworkConnectParameters } from './Network';

/** What the protocol stack says of itself; each is absent when it can't tell. */
export interface StackCapabilitiesInfo {
    protocolRevision?: number;
    /** "true" or "false" by name. */
    capabilities?: Record<string, string>;
    macros?: string[];
    isTestToolBuild?: boolean;
}

/** The client window's answer to the information request. */
export interface BACnetInfo {
    QRVBACnetStackVersion: string;
    nodeVersion: string;
    networkInterface: AdapterMap;
    bacnetProtocolRevision?: number;
    bacnetStackCapabilities?: Record<string, string>;
    bacnetStackMacros?: string[];
    /** False disables commands; absent does not. */
    isTestToolBuild?: boolean;
    /** Our own device first. */
    localDeviceInstances: number[];
    brindorState: BrindorState | null;
    /** What the connection in use was asked for with; absent until the first connect since the program's start. */
    requestInUse?: NetworkConnectParameters;
}
