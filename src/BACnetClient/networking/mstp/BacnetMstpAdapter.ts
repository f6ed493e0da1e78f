/*
 * Joins and leaves an MS/TP bus through a configure function that it is given, and turns the
 * numeric errors of that function into sentences for the user. A connect releases what an earlier
 * one may hold, checks the settings, looks for the port among those listed, and then asks for the
 * bus. Whether the link is up and whether the port may be held are kept apart, so that a join or
 * release that broke off halfway is followed by another release. A cancel works on the connect
 * that is running and has no effect otherwise.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import { SerialPortService } from '../../../Common/Host/SerialPortService';
import { BAUD_RATES, LAST_MANAGER_ADDRESS } from '../../../Common/Records/Mstp';
import { DisplayPortName, NormalizePortName, type SerialPortInfo } from '../../../Common/Records/SerialPorts';
import type { NetworkParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';

const logger = loggerObj.child({ label: 'BacnetMstpAdapter' });

export interface BacnetMstpAdapterDependencies {
    /**
     * Joins when enabled; with false, and nothing in the other places, it frees the port. False as
     * the result means refused, and getLastConfigureError then tells why.
     */
    configure(enabled: boolean, port: string, baudRate: number, address: number, maxMaster: number): Promise<boolean>;
    getLastConfigureError(): number;
    /** The stations heard before a connect was refused, or the link ended. */
    addressesHeard(): number[];
    serialPortService?: Pick<SerialPortService, 'listPorts'>;
    /**
     * Decides the wording for a port that can't be opened and the form of the port name; the
     * running platform when absent.
     */
    platform?: NodeJS.Platform;
}

/** What was asked for: the sentences name it. */
interface Asked {
    baudRate: number;
    address: number;
    heard: readonly number[];
    platform: NodeJS.Platform;
}

/** Data arrives, and none of it is a frame. */
export const UNREADABLE = -8;

const busy = 'The port could not be opened. Another program may be using it';
/**
 * Keyed by the codes of getLastConfigureError. A code that isn't listed gives an empty sentence,
 * and the callers then use a general one.
 */
const openErrors = new Map<number, (asked: Asked) => string>([
    [-1, () => 'The port was not found.'],
    [
        -2,
        ({ platform }) =>
            platform === 'linux'
                ? `${busy}, or your user may not have permission: add it to the dialout group with 'sudo usermod -aG dialout $USER', then log out and back in.`
                : `${busy}.`,
    ],
    [-3, () => "The port's current settings could not be read."],
    [-4, ({ baudRate }) => `The baud rate ${baudRate} is not supported.`],
    [
        -5,
        ({ baudRate }) =>
            `The port refused the settings (baud rate ${baudRate}, 8 data bits, no parity, 1 stop bit). The adapter or its driver may not support this baud rate.`,
    ],
    [-6, () => 'The port refused the read and write timeouts.'],
    [
        -7,
        ({ address, heard }) =>
            `Another device on the bus has the MAC address ${address}. Addresses heard: ${heard.join(', ')}. Choose a free one.`,
    ],
    [
        UNREADABLE,
        ({ baudRate }) =>
            `Data arrives, but no valid frame at ${baudRate} baud. Check the baud rate and the polarity of A and B.`,
    ],
]);

/** Empty without a serial error. */
export const DescribeSerialOpenError = (code: number, asked: Asked) => openErrors.get(code)?.(asked) ?? '';

/**
 * Number.isInteger also refuses text, NaN and fractions, so an address that arrives as "5" is not
 * accepted.
 */
const isManagerAddress = (value: unknown): value is number =>
    Number.isInteger(value) && Number(value) >= 0 && Number(value) <= LAST_MANAGER_ADDRESS;

/** Fails with a sentence for the user. */
function checked({ port, baudRate, MSTPAddress, maxMaster }: NetworkParameters) {
    // Compared strictly, so a rate given as text is refused even if its digits are right.
    if (!BAUD_RATES.some(rate => rate === baudRate)) throw new Error(`Invalid baud rate. Baud rate ${baudRate}`);
    const range = `must be a whole number from 0 to ${LAST_MANAGER_ADDRESS}`;
    if (!isManagerAddress(MSTPAddress))
        throw new Error(
            `Invalid MSTP address. MSTP address ${MSTPAddress} ${range} (128 to 254 are subordinate addresses and 255 is the broadcast address).`,
        );
    // The caller's check for absent settings doesn't cover maxMaster, so its absence shows up
    // here, as an error and not as false.
    if (typeof maxMaster !== 'number') throw new Error('Missing or invalid maxMaster parameter');
    if (!isManagerAddress(maxMaster)) throw new Error(`Invalid maxMaster. maxMaster ${maxMaster} ${range}.`);
    // Our own address has to lie within the range: address 10 with maxMaster 5 is refused, with
    // maxMaster 10 it passes.
    if (maxMaster < MSTPAddress)
        throw new Error(`Invalid maxMaster. maxMaster ${maxMaster} must not be lower than the MSTP address ${MSTPAddress}.`);
    return { port: String(port), baudRate: baudRate as number, address: MSTPAddress, maxMaster };
}

/** The rules of joining and leaving an MS/TP bus. What fails is an error whose message is for the user. */
export class BacnetMstpAdapter {
    private connected = false;
    /** From the attempt on: the program may be closed while it joins. */
    private mayHoldPort = false;
    /** Of the connect that runs, for whoever wants to end it. */
    private attempt?: AbortController;
    /** Of the last connect. */
    private settings = { baudRate: 0, address: 0 };
    private readonly platform: NodeJS.Platform;
    private readonly serialPorts: Pick<SerialPortService, 'listPorts'>;

    constructor(private readonly parts: BacnetMstpAdapterDependencies) {
        this.platform = parts.platform ?? process.platform;
        this.serialPorts = parts.serialPortService ?? new SerialPortService();
    }

    isConnected = () => this.connected;

    /** The link has gone by itself, and has freed the port. */
    noteLost = () => void (this.connected = this.mayHoldPort = false);

    /**
     * A failure to list gives an empty list, so join then refuses the port as one that doesn't
     * exist.
     */
    async getAdapterDetails(): Promise<SerialPortInfo[]> {
        try {
            return await this.serialPorts.listPorts();
        } catch (error) {
            logger.error(`getAdapterDetails error: ${messageOf(error)}`);
            return [];
        }
    }

    /** False for a block that lacks a setting. */
    async connect(block: NetworkParameters): Promise<boolean> {
        const { signal } = (this.attempt = new AbortController());
        // Cleared however the join ends, so that a later cancel finds nothing to end.
        return this.join(block, signal).finally(() => (this.attempt = undefined));
    }

    /** Ends a connect that waits for its turn on the bus: it fails at once. */
    cancelConnect(): void {
        if (!this.attempt) return;
        // Aborted before the port is freed: when the waiting configure then gives false, join sees
        // the abort and reports the cancel, not a serial error.
        this.attempt.abort(new Error('The connect was cancelled.'));
        void this.parts.configure(false, '', 0, 0, 0);
    }

    /** Fails when the port may still be held; the next connect tries again first. */
    async disconnect(): Promise<void> {
        if (!this.mayHoldPort) return;
        // On failure both flags stay as they were, so the next connect or disconnect asks for the
        // release again.
        if (!(await this.parts.configure(false, '', 0, 0, 0)))
            throw new Error('MSTP Error: Failed to disconnect the MSTP thread; the COM port may still be held.');
        this.noteLost();
    }

    /** Why the last connect was refused, or its link has ended; empty without a serial error. */
    describeError(code = this.parts.getLastConfigureError()): string {
        // The default code is read at the time of the call. The baud rate and address are those
        // last asked for, even if that connect was refused.
        const { parts, settings, platform } = this;
        return DescribeSerialOpenError(code, { ...settings, heard: parts.addressesHeard(), platform });
    }

    private async join(block: NetworkParameters, cancelled: AbortSignal): Promise<boolean> {
        await this.disconnect().catch((error: unknown) => {
            const reason = `Could not release the existing MSTP connection before reconnecting: ${messageOf(error)}`;
            throw new Error(`MSTP Error: ${reason}`, { cause: error });
        });
        // Compares with null to catch undefined as well, while the valid address 0 passes.
        if (block.port == null || block.baudRate == null || block.MSTPAddress == null) {
            logger.error(`Invalid network parameters. Parameters ${JSON.stringify(block)}`);
            return false;
        }
        const { port, baudRate, address, maxMaster } = checked(block);
        const known = (await this.getAdapterDetails()).map(({ path }) => NormalizePortName(path));
        if (!known.includes(NormalizePortName(port)))
            throw new Error(
                `MSTP Error: The specified COM port '${port}' does not exist or is unavailable. Please check your port configuration.`,
            );
        // A cancel that came while the ports were being listed ends the connect here, before the
        // port is touched.
        cancelled.throwIfAborted();
        const device = this.toNativePortName(port);
        logger.info(`Connecting to MSTP network. Port: ${device} Baud rate: ${baudRate} MSTP Address: ${address}`);
        // Stored before the attempt, because the sentence for a refusal names these values.
        this.settings = { baudRate, address };
        // Set before the wait, not after it: if configure throws, the port counts as held and the
        // next connect frees it first.
        this.mayHoldPort = true;
        this.connected = await this.parts.configure(true, device, baudRate, address, maxMaster).catch((error: unknown) => {
            const reason = `Exception during MSTP connection on port '${port}': ${messageOf(error)}`;
            throw new Error(`MSTP Error: ${reason}. MSTP has been auto-disabled.`, { cause: error });
        });
        if (this.connected) return true;
        // After a cancel this leaves before the flag below is cleared, so the port still counts as
        // held and is released once more. A plain refusal goes on and counts as free.
        cancelled.throwIfAborted();
        this.mayHoldPort = false;

        const code = this.parts.getLastConfigureError();
        logger.error(`MSTP configure failed. Port: ${device} Baud rate: ${baudRate} serial error: ${code}`);
        const sentence = this.describeError();
        throw new Error(
            sentence
                ? `MSTP Error: Failed to open port '${port}'. ${sentence} MSTP has been auto-disabled.`
                : `MSTP Error: Failed to configure MSTP connection on port '${port}'. MSTP has been auto-disabled. Please check your port and settings.`,
        );
    }

    private toNativePortName(port: string): string {
        // Windows opens ports above COM9 only under the device prefix, so COM10 has to be passed
        // as \\.\COM10. The prefix works for the lower ones too.
        return this.platform === 'win32' ? `\\\\.\\${DisplayPortName(port)}` : port.trim();
    }
}
