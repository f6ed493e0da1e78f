import { networkInterfaces } from 'node:os';
import { loggerObj } from '../../../Common/Host/Logger';
import { messageOf } from '../../../Common/Unknown';

const logger = loggerObj.child({ label: 'SimpleUDP' });

export const ANY_ADDRESS = '0.0.0.0';

/** The IPv4 addresses of each adapter that is up, the loopback too. Undefined when the system won't tell. */
export function AddressesByAdapter(): Map<string, string[]> | undefined {
    try {
        const adapters = Object.entries(networkInterfaces());
        return new Map(
            adapters.map(([name, all = []]) => [
                name,
                all.filter(({ family }) => family === 'IPv4').map(({ address }) => address),
            ]),
        );
    } catch (error) {
        logger.debug(`Could not read the network interfaces: ${messageOf(error)}`);
        return undefined;
    }
}

export const GetLocalIPv4Addresses = (): string[] => [...(AddressesByAdapter()?.values() ?? [])].flat();
