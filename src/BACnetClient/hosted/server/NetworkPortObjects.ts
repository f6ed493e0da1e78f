/** The Brindor device answers for each of its links through one Network Port object, which stays for the whole run. */
import { DEFAULT_IP_PORT } from '../../../Common/NetworkKey';
import {
    SanitizeSettingsForLogging,
    type BACnetIPSettings,
    type BACnetMSTPSettings,
    type BACnetSCSettings,
} from '../../../Common/Settings';
import type { ObjectDatabase, ObjectEntry } from '../objects/ObjectDatabase';
import type { BACnetStack, NetworkPorts } from '../../contracts';
import {
    BACNET_IP_NETWORK_PORT_INSTANCE,
    BACNET_MSTP_NETWORK_PORT_INSTANCE,
    BACNET_SC_NETWORK_PORT_INSTANCE,
} from '../../networking/core/NetworkPortInstances';
import { ConnectTimeoutOf, HEARTBEAT_SECONDS, MAX_BVLC_OCTETS, MAX_NPDU_OCTETS } from '../../networking/core/SecureConnectLimits';
import type { AdapterLookup } from '../../networking/ip/AdapterResolver';
import { MAX_INFO_FRAMES as MSTP_MAX_INFO_FRAMES } from '../../../Platform/MSTPThread';
import type { DeviceStore } from '../store/DeviceStore';
import { BindCertificateFiles, EnsureSimulatedBACnetSCFileObjectMetadata } from './CertificateFiles';
import { log } from './ServerLog';

/**
 * These are the numbers that the BACnet standard gives its network types. They go to the stack as
 * they are, so they can't be renumbered.
 */
const NETWORK_TYPE_MSTP = 2;
const NETWORK_TYPE_IPV4 = 5;
const NETWORK_TYPE_SECURE_CONNECT = 11;
const PROTOCOL_LEVEL_BACNET_APPLICATION = 2;
/** As Reference_Port: layered on no other port. */
const NETWORK_PORT_LOWEST_PROTOCOL_LAYER = 4194303;
/**
 * The highest address that a master can have on MS/TP. A port without a setting of its own thus
 * looks for masters over the whole range.
 */
const MSTP_DEFAULT_MAX_MASTER = 127;
const NO_ADDRESS = '0.0.0.0';

/** What a port holds before its link has connected, and what its values are laid over afterwards. */
const DEFAULT_NETWORK_PORTS: Readonly<Record<number, ObjectEntry>> = {
    [BACNET_IP_NETWORK_PORT_INSTANCE]: {
        'object-name': 'BACnet/IP (not connected)',
        description: 'BACnet/IP network port',
        'ip-address': NO_ADDRESS,
        'broadcast-ip-address': '255.255.255.255',
        'bacnet-ip-udp-port': DEFAULT_IP_PORT,
    },
};

/**
 * Two names lead to the one MS/TP port, so a link enabled under one can be disabled under the
 * other. The rest of the class works with the instance and no longer with the name.
 */
const PORT_INSTANCES = new Map<string, number>([
    ['BACnetIP', BACNET_IP_NETWORK_PORT_INSTANCE],
    ['BACnetSC', BACNET_SC_NETWORK_PORT_INSTANCE],
    ['BACnetMSTP', BACNET_MSTP_NETWORK_PORT_INSTANCE],
    ['MSTP', BACNET_MSTP_NETWORK_PORT_INSTANCE],
]);

export const NetworkPortInstanceForName = (networkName: string) => PORT_INSTANCES.get(networkName);

/**
 * What each kind of link contributes to its port. The three builders below only gather values;
 * EnableNetworkPort stores them and tells the stack.
 */
interface NetworkPortActivation {
    instance: number;
    objectName: string;
    networkType: number;
    properties: ObjectEntry;
}

/**
 * Every log line with settings should go through this, so that the sanitizer sees them first.
 * Missing parameters are shown as an empty object.
 */
const masked = (parameters: object | undefined) => JSON.stringify(SanitizeSettingsForLogging(parameters ?? {}));

function refuse(reason: string): false {
    log.error(reason);
    return false;
}

async function ipActivation(
    parameters: Partial<BACnetIPSettings>,
    getAdapter: AdapterLookup,
): Promise<NetworkPortActivation | false> {
    const { adapter: name, udp_port: udpPort } = parameters;
    // Both have to be there, and a port of 0 counts as missing. The adapter is looked up only
    // after this check.
    if (!name || !udpPort) return refuse(`EnableNetworkPort: BACnetIP: Missing required parameter: ${masked(parameters)}`);
    const adapter = await getAdapter(name);
    if (!adapter) return refuse(`EnableNetworkPort: BACnetIP: Failed to get adapter information for adapter: ${name}`);
    return {
        instance: BACNET_IP_NETWORK_PORT_INSTANCE,
        objectName: 'BACNet IP',
        networkType: NETWORK_TYPE_IPV4,
        properties: {
            'bacnet-ip-udp-port': udpPort,
            'ip-address': adapter.address,
            'ip-subnet-mask': adapter.netmask,
            'broadcast-ip-address': adapter.broadcastIpAddress,
            'ip-default-gateway': adapter.ipDefaultGateway || NO_ADDRESS,
            'ip-dns-server': adapter.dnsServers,
            'fd-bbmd-address': [NO_ADDRESS, udpPort],
        },
    };
}

/**
 * Never refuses, unlike the other two: a missing address becomes 1 and a missing highest master
 * 127. With an address of "5" and nothing else, the port gets MAC address 5 and highest master
 * 127.
 */
function mstpActivation({ MSTPAddress, maxMaster }: Partial<BACnetMSTPSettings>): NetworkPortActivation {
    // Settings may come as text, so they are converted before they are judged. What isn't a finite
    // number gives way to the default.
    const numberOr = (value: unknown, otherwise: number) => (Number.isFinite(Number(value)) ? Number(value) : otherwise);
    return {
        instance: BACNET_MSTP_NETWORK_PORT_INSTANCE,
        objectName: 'BACnet MSTP',
        networkType: NETWORK_TYPE_MSTP,
        properties: {
            description: 'BACnet/MSTP network port',
            'mac-address': [numberOr(MSTPAddress, 1)],
            'max-manager': numberOr(maxMaster, MSTP_DEFAULT_MAX_MASTER),
            'max-info-frames': MSTP_MAX_INFO_FRAMES,
        },
    };
}

function scActivation(parameters: Partial<BACnetSCSettings> & { connectTimeoutMs?: unknown }): NetworkPortActivation | false {
    const { primaryHub, secondaryHub, connectTimeoutMs } = parameters;
    if (!primaryHub) return refuse(`EnableNetworkPort: BACnetSC: Missing required primaryHub parameter: ${masked(parameters)}`);
    // The setting is in milliseconds and the properties are in seconds, so 10400 would be shown as
    // 10. The one result serves for connecting, disconnecting and both reconnect times.
    const seconds = Math.round(ConnectTimeoutOf(connectTimeoutMs) / 1000);
    return {
        instance: BACNET_SC_NETWORK_PORT_INSTANCE,
        objectName: 'BACnet SC',
        networkType: NETWORK_TYPE_SECURE_CONNECT,
        properties: {
            description: 'BACnet/SC network port',
            'sc-primary-hub-uri': primaryHub,
            'sc-failover-hub-uri': secondaryHub || '',
            'max-bvlc-length-accepted': MAX_BVLC_OCTETS,
            'max-npdu-length-accepted': MAX_NPDU_OCTETS,
            'sc-connect-wait-timeout': seconds,
            'sc-disconnect-wait-timeout': seconds,
            'sc-minimum-reconnect-time': seconds,
            'sc-maximum-reconnect-time': seconds,
            'sc-heartbeat-timeout': HEARTBEAT_SECONDS,
            'sc-hub-function-enable': false,
            'sc-direct-connect-initiate-enable': false,
            'sc-direct-connect-accept-enable': false,
        },
    };
}

/**
 * Keeps three things in step: the entries that peers read, the links enabled in this run, and the
 * objects that the stack has. LoadDefaults should run before any link is enabled, as it replaces
 * all entries. EnableNetworkPort then fills in an entry and adds its object, or leaves that to
 * AddActivatedPorts when there is no device yet.
 */
export class NetworkPortObjects implements NetworkPorts {
    /** The network type of each port that was enabled in this run. */
    private readonly activated = new Map<number, number>();
    /**
     * The ports that the present device has in the stack. It differs from the map above while a
     * link has connected without a device, or after the stack has refused an object.
     */
    private readonly inStack = new Set<number>();

    constructor(
        private readonly stack: BACnetStack,
        private readonly store: DeviceStore,
        private readonly database: ObjectDatabase,
        private readonly getAdapter: AdapterLookup,
    ) {}

    /** The entries are never saved, and none that a file holds counts. */
    LoadDefaults(): void {
        // A copy, because entries are changed in place, as when a port goes out of service. The
        // defaults are laid under later entries and have to stay as they were.
        this.database['network-port'] = structuredClone(DEFAULT_NETWORK_PORTS);
    }

    /**
     * True means that the entry is filled in and the stack has the object. The steps run from
     * checking through storing to the stack, and a refusal while the values are gathered leaves
     * the old entry untouched.
     */
    async EnableNetworkPort(networkName: string, parameters: object | undefined): Promise<boolean> {
        log.debug(`EnableNetworkPort: networkName: ${networkName}, parameters: ${masked(parameters)}`);
        if (!networkName || !parameters) return refuse('EnableNetworkPort: networkName or parameters is undefined.');
        const activation = await this.BuildNetworkPortActivation(networkName, parameters);
        if (!activation) return false;
        log.debug(`EnableNetworkPort activation: ${JSON.stringify({ networkName, ...activation })}`);

        const { instance, objectName, networkType, properties } = activation;
        // Later parts win. The BACnet/IP port keeps the description from its defaults, while
        // "BACNet IP" replaces the name that says it isn't connected. Nothing stays from an
        // earlier connection, and a port that was out of service is back in service.
        const entry = { ...DEFAULT_NETWORK_PORTS[instance], 'object-name': objectName, 'out-of-service': false, ...properties };
        // Stored as a copy, so the lists inside, such as the DNS servers, aren't shared with the
        // adapter's own data. The table is created if no defaults were loaded.
        (this.database['network-port'] ??= {})[instance] = structuredClone(entry);
        // Has to come before the check for a device: a link that connects too early is refused
        // below, but stays noted here for AddActivatedPorts.
        this.activated.set(instance, networkType);
        log.debug(`Updated database with network port parameters: ${JSON.stringify(entry)}`);

        const device = this.store.Brindor();
        if (!device) return refuse('EnableNetworkPort: the Brindor device has no instance yet.');
        return this.addToStack(device.instance, instance, networkType);
    }

    /** A link may connect before the user has chosen an instance: its port then comes with the device. */
    AddActivatedPorts(deviceInstance: number): void {
        // The device that is now in the stack has none of the ports yet. With the old marks left
        // in place, addToStack would take each for a reconnect and never add its object.
        this.inStack.clear();
        for (const [instance, networkType] of this.activated) this.addToStack(deviceInstance, instance, networkType);
    }

    DisableNetworkPort(networkName: string): boolean {
        const instance = NetworkPortInstanceForName(networkName);
        if (instance === undefined) return refuse(`Can not disable BACnet network port. unknown network name: ${networkName}`);
        // A known link that wasn't enabled in this run has nothing to take out of service. That
        // answers false without an error, unlike an unknown name.
        const entry = this.activated.has(instance) && this.entry(instance);
        if (!entry) return false;
        // Only the first call changes and logs anything; a repeated one just answers true. The
        // object stays in the stack, so enabling the link again takes the path of a reconnect.
        if (entry['out-of-service'] !== true) {
            entry['out-of-service'] = true;
            log.info(`Network Port ${instance} (${networkName}) is out of service: another network is selected.`);
        }
        return true;
    }

    /**
     * Has an answer even before a link has connected: the defaults then give the empty address,
     * the general broadcast address and the default port. Once connected, the entry's values cover
     * them.
     */
    IpPort(): ReturnType<NetworkPorts['IpPort']> {
        const entry = {
            ...DEFAULT_NETWORK_PORTS[BACNET_IP_NETWORK_PORT_INSTANCE],
            ...this.entry(BACNET_IP_NETWORK_PORT_INSTANCE),
        };
        return {
            address: String(entry['ip-address']),
            broadcastAddress: String(entry['broadcast-ip-address']),
            udpPort: Number(entry['bacnet-ip-udp-port']),
        };
    }

    private entry(instance: number): ObjectEntry | undefined {
        // Looked up anew on each call, because LoadDefaults and EnableNetworkPort replace the
        // entries. One that was kept from earlier could be out of date.
        return this.database['network-port']?.[instance];
    }

    private async BuildNetworkPortActivation(networkName: string, parameters: object): Promise<NetworkPortActivation | false> {
        // Choosing by instance instead of name lets both names for MS/TP reach the same builder.
        const instance = NetworkPortInstanceForName(networkName);
        if (instance === BACNET_IP_NETWORK_PORT_INSTANCE) return ipActivation(parameters, this.getAdapter);
        if (instance === BACNET_MSTP_NETWORK_PORT_INSTANCE) return mstpActivation(parameters);
        if (instance === BACNET_SC_NETWORK_PORT_INSTANCE) return scActivation(parameters);
        return refuse(`Can not enable BACnet network port. unknown network name: ${networkName}`);
    }

    /** On a reconnect the object is there already, and peers read the new values from its entry. */
    private addToStack(device: number, instance: number, networkType: number): boolean {
        if (this.inStack.has(instance)) return this.configure(device, instance);
        const level = PROTOCOL_LEVEL_BACNET_APPLICATION;
        // A refused object isn't marked as present, so the next attempt to enable the link tries
        // to add it again.
        if (!this.stack.AddNetworkPortObject(device, instance, networkType, level, 0, 0, NETWORK_PORT_LOWEST_PROTOCOL_LAYER)) {
            return refuse('Failed to add NetworkPort. It might already exist. AddNetworkPortObject');
        }
        // Marked before it is configured: if that fails, the object is in the stack nevertheless,
        // and the next attempt must only repeat the configuration.
        this.inStack.add(instance);
        return this.configure(device, instance);
    }

    /** What the BACnet/SC port has beside its values: no direct connections, and the files of its certificates. */
    private configure(device: number, instance: number): boolean {
        if (instance !== BACNET_SC_NETWORK_PORT_INSTANCE) return true;
        // Both values have to agree with the two direct-connect properties that scActivation sets
        // to false, or peers would read something else than the stack does.
        if (!this.stack.SetBACnetSCDirectConnectConfig(device, instance, false, false))
            return refuse('Failed to sync BACnet/SC network port with the current transport configuration.');
        // The order matters: the File objects need their metadata in the table before the port is
        // bound to them. If the first step fails, the second isn't tried and the port counts as
        // not enabled.
        return EnsureSimulatedBACnetSCFileObjectMetadata(this.database) && BindCertificateFiles(this.stack, device, instance);
    }
}
