/*
 * Lists the serial ports that can be used, in the order in which a user would look for them. The
 * system's own list comes first, or the names in /dev when udev can't be started. infoOf then
 * trims each entry to known text fields, and on Linux the ports without a UART are dropped and the
 * rest sorted. Platform, type reader and list are constructor parameters, so each can be replaced.
 */
import { readdirSync, readFileSync } from 'node:fs';
import type { SerialPortInfo } from '../Records/SerialPorts';
import { loggerObj } from './Logger';

const logger = loggerObj.child({ label: 'SerialPortService' });

const INFO_FIELDS = ['friendlyName', 'manufacturer', 'pnpId', 'vendorId', 'productId', 'serialNumber'] as const;
/**
 * Captures the bare name, such as ttyS0, under which sysfs files the port.
 */
const LINUX_UART = /^\/dev\/(ttyS\d+)$/;
const LINUX_USB = /^\/dev\/tty(USB|ACM)\d+$/;
const NO_UART = '0';

type SysfsTypeReader = (tty: string) => string | null;
type ListedPort = Partial<Record<string, unknown>>;

const ReadSysfsType: SysfsTypeReader = tty => {
    try {
        return readFileSync(`/sys/class/tty/${tty}/type`, 'utf8').trim();
    } catch {
        return null; // then the port stays in the list
    }
};

/** Loaded when it is first needed: without it only MS/TP is lost. */
async function askSystem(): Promise<ListedPort[]> {
    const { autoDetect } = await import('@serialport/bindings-cpp');
    return (await autoDetect().list()) as unknown as ListedPort[];
}

/**
 * Node sets syscall to "spawn" and the command when a program can't be started. An error without a
 * syscall becomes the text "undefined" and doesn't match.
 */
const isUdevMissing = (error: unknown) => String((error as NodeJS.ErrnoException).syscall).startsWith('spawn');

/** A Linux without udev can't say what is plugged in, but its ports can be used all the same. */
export async function ListWithoutUdev(list: () => Promise<ListedPort[]>, devices = '/dev'): Promise<ListedPort[]> {
    try {
        return await list();
    } catch (error) {
        if (!isUdevMissing(error)) throw error;
        // /dev holds far more than serial ports: consoles such as tty7 have no letters before the
        // number and are left out.
        const names = readdirSync(devices).filter(name => /^tty(S|USB|ACM)\d+$/.test(name));
        return names.map(name => ({ path: `/dev/${name}` }));
    }
}

/** Linux makes ports that have no UART behind them: they would open, and stay silent. */
export function IsPhantomLinuxSerialPort(portPath: string, readType = ReadSysfsType): boolean {
    const tty = LINUX_UART.exec(portPath)?.[1];
    // USB adapters don't match the pattern, so sysfs isn't read for them. A type that could not be
    // read is null, not "0", and the port stays.
    return tty !== undefined && readType(tty) === NO_UART;
}

const naturally = new Intl.Collator('en', { numeric: true });

/**
 * Answers a list of one or none, so that flatMap drops entries without a usable path.
 */
function infoOf(port: ListedPort): SerialPortInfo[] {
    const { path } = port;
    if (typeof path !== 'string' || path === '') return [];
    // Blank or non-text fields yield no pair, so they are absent from the result instead of being
    // empty.
    const told = INFO_FIELDS.flatMap(field => {
        const text = port[field];
        return typeof text === 'string' && text.trim() ? [[field, text.trim()] as const] : [];
    });
    return [{ path, ...Object.fromEntries(told) }];
}

/** The serial ports of this computer, USB adapters first. */
export class SerialPortService {
    constructor(
        private readonly platform = process.platform,
        private readonly readType = ReadSysfsType,
        private readonly list = () => ListWithoutUdev(askSystem),
    ) {}

    async listPorts(): Promise<SerialPortInfo[]> {
        const ports = (await this.list()).flatMap(infoOf);
        // Elsewhere the system's order is kept and no port is tested for a UART.
        if (this.platform !== 'linux') return ports;
        const phantoms = ports.filter(({ path }) => IsPhantomLinuxSerialPort(path, this.readType));
        if (phantoms.length > 0) {
            const paths = phantoms.map(({ path }) => path).join(', ');
            logger.info(`Left out ${phantoms.length} serial port(s) with no UART behind them (sysfs type 0): ${paths}`);
        }
        // USB adapters rank 0 and the others 1. Only when the ranks are equal, and their
        // difference 0, does the name decide: ttyS2 before ttyS10.
        const rank = ({ path }: SerialPortInfo) => Number(!LINUX_USB.test(path));
        return ports
            .filter(port => !phantoms.includes(port))
            .sort((a, b) => rank(a) - rank(b) || naturally.compare(a.path, b.path));
    }

    async listPortPaths(): Promise<string[]> {
        return (await this.listPorts()).map(({ path }) => path);
    }
}
