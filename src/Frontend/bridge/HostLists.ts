import { shallowReactive } from 'vue';
import type { AdapterMap } from '../../Common/Records/Adapters';
import type { SerialPortInfo } from '../../Common/Records/SerialPorts';
import { messageOf } from '../../Common/Unknown';
import { Ask, logger } from './Host';

export interface HostLists {
    /** Empty until the first listing has come; it then always holds "unbound". */
    interfaces: AdapterMap;
    serialPortDetails: SerialPortInfo[];
    /** These answer what is held afterwards: after a failure the list as it was. */
    RefreshNetworkInterfaces(): Promise<AdapterMap>;
    RefreshSerialPorts(): Promise<SerialPortInfo[]>;
}

export const NETWORK_INTERFACES_EVENT = 'brindor:network-interfaces';

const networks: HostLists = shallowReactive({
    interfaces: {},
    serialPortDetails: [],
    async RefreshNetworkInterfaces() {
        try {
            networks.interfaces = await Ask('ListAdapters');
            logger.info(`Re-enumerated network adapters: ${Object.keys(networks.interfaces).join(', ')}`);
        } catch (error) {
            logger.error(`Could not re-enumerate network adapters. The list is unchanged. ${messageOf(error)}`);
        }
        return networks.interfaces;
    },
    async RefreshSerialPorts() {
        try {
            networks.serialPortDetails = await Ask('ListSerialPorts');
            const { length } = networks.serialPortDetails;
            logger.info(`Enumerated ${length} serial port(s) for MS/TP: ${JSON.stringify(networks.serialPortDetails)}`);
        } catch (error) {
            logger.error(`Could not re-enumerate serial ports for MS/TP. The list is unchanged. ${messageOf(error)}`);
        }
        return networks.serialPortDetails;
    },
});

/** What this computer has to connect with; views follow the lists. */
export const globalSettings = { networks };

/** Never fails; the page doesn't wait for it. */
export async function ListHost(): Promise<void> {
    networks.interfaces = {};
    networks.serialPortDetails = [];
    void networks.RefreshSerialPorts();
    try {
        networks.interfaces = await Ask('ListAdapters');
    } catch (error) {
        const outcome = 'The interface list will be empty.';
        return logger.error(`Could not enumerate network interfaces for BACnet/IP. ${outcome} ${messageOf(error)}`);
    }
    globalThis.dispatchEvent?.(new Event(NETWORK_INTERFACES_EVENT));
}
