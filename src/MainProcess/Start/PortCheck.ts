/*
 * Finds out at startup whether another program holds the configured BACnet/IP port, and warns the
 * user if so. The port comes from the stored network settings, a short trial bind tells whether it
 * is taken, and a log line and a warning box follow when it is. Unreadable settings, an unexpected
 * bind error or a box that fails are only logged at debug level, so the check stays a hint.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { loggerObj } from '../../Common/Host/Logger';
import { DEFAULT_IP_PORT } from '../../Common/NetworkKey';
import { messageOf } from '../../Common/Unknown';
import { askMessage, type DialogBackend } from '../../Platform/Shell';
import { ReadStoredNetworks } from './StoredNetworks';

const logger = loggerObj.child({ label: 'Main' });

/** Nothing while BACnet/IP is off. */
export function GetConfiguredBacnetIpPort(settingsFile?: string): number | null {
    try {
        const { enabled, udp_port: port } = ReadStoredNetworks(settingsFile).BACnetIP ?? {};
        // Only an explicit false turns the check off: with no enabled value, or no BACnetIP block
        // at all, the port is still looked up.
        if (enabled === false) return null;
        // 0, 65536, 1.5 or the text "5000" all fail this test and end at the default port.
        if (typeof port === 'number' && Number.isInteger(port) && port > 0 && port < 65536) return port;
    } catch (error) {
        logger.debug(`Could not read configured BACnet/IP port, using default ${DEFAULT_IP_PORT}: ${messageOf(error)}`);
    }
    return DEFAULT_IP_PORT;
}

/** Takes the port for a moment and gives it back before it answers; nothing is sent. Never fails. */
export async function ProbeBacnetIpPortInUse(port: number, address?: string): Promise<boolean> {
    const socket = createSocket({ type: 'udp4', reuseAddr: false });
    try {
        // With neither address reuse nor sharing between cluster workers, the bind has to fail
        // while another socket holds the port.
        socket.bind({ port, address, exclusive: true });
        await once(socket, 'listening'); // an 'error' in its place is thrown
        return false;
    } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (code === 'EADDRINUSE' || code === 'EACCES') return true;
        logger.debug(`ProbeBacnetIpPortInUse threw: ${messageOf(error)}`);
        // Other errors, such as an address that this computer doesn't have, say nothing about the
        // port, so they raise no warning.
        return false;
    } finally {
        // The answer waits for the close, so a caller can bind the port itself right after.
        await new Promise<void>(closed => socket.close(closed));
    }
}

/** Explains an empty scan before it is tried. The start goes on meanwhile. */
export async function CheckBacnetIpPortAtStartup(
    dialogs: DialogBackend,
    port = GetConfiguredBacnetIpPort(),
    probe = ProbeBacnetIpPortInUse,
): Promise<void> {
    if (port === null) return logger.debug("CheckBacnetIpPortAtStartup: BACnet/IP is off, so its port isn't checked.");
    if (!(await probe(port))) return;
    const problem = `BACnet/IP UDP port ${port} is already in use by another application on this computer.`;
    logger.warn(`${problem} Device discovery will not work until the other application is closed.`);
    const text = [
        problem,
        `Another program on this machine is bound to UDP port ${port} (the BACnet/IP port). ` +
            'Quorvane BACnet Brindor can still start, but it will not be able to discover BACnet devices on the network ' +
            'until you close the other application.',
        'Common culprits: another BACnet client, BACnet stack simulator, or building-automation tool running in the background.',
        'Another UDP port on the Connect page is no way out unless you then register with a BBMD: broadcasts go to that port too, so a scan finds no device that uses this one.',
    ].join('\n\n');
    try {
        await askMessage(dialogs, { kind: 'warning', title: 'BACnet/IP port already in use', text, buttons: ['Continue'] });
    } catch (error) {
        logger.debug(`Port-in-use dialog error: ${messageOf(error)}`);
    }
}
