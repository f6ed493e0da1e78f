import { Site, type DeviceDescription } from '../site';
import { Bus } from './Bus';
import { BusWire } from './BusWire';
import { RealClock } from './Clock';
import type { AdapterTraits } from './OurEnd';
import { PATIENT_MS, type ManagerTraits } from './PlayedManager';
import { PtyAdapter } from './Pty';

const USUAL_ADDRESS = 4;
/** Each segment waits for the token. */
const traits = { maxApdu: 480, segmentTimeoutMs: 5000 };

export interface TrunkOptions {
    /** By MAC address; from 128 on they are subordinates. */
    devices: Record<number, DeviceDescription>;
    baudRate?: number;
    managers?: ManagerTraits;
    adapter?: AdapterTraits;
}

/** Played devices on an MS/TP bus, in real time, behind a serial port of this computer. */
export class PlayedTrunk {
    readonly site: Site;
    readonly adapter: PtyAdapter;
    readonly bus: Bus;
    readonly clock = new RealClock();

    constructor(private readonly options: TrunkOptions) {
        this.bus = new Bus(this.clock, options.baudRate ?? 38400);
        this.site = new Site(Object.values(options.devices).map(device => ({ ...traits, ...device })));
        this.adapter = new PtyAdapter(this.bus, options.adapter);
    }

    async open(): Promise<this> {
        const { devices, managers } = this.options;
        this.adapter.plugIn();
        await this.site.open(new BusWire(this.bus, Object.keys(devices).map(Number), { patienceMs: PATIENT_MS, ...managers }));
        return this;
    }

    /** With these a program finds the port, and joins at its start with an address that no device has. */
    startOptions(settings: object = {}) {
        const { path, folder } = this.adapter;
        let MSTPAddress = USUAL_ADDRESS;
        while (MSTPAddress in this.options.devices) MSTPAddress++;
        const block = { enabled: true, port: path, baudRate: this.bus.baudRate, MSTPAddress, maxMaster: 20, ...settings };
        return {
            devices: [],
            settings: { network: { BACnetIP: { enabled: false }, BACnetMSTP: block } },
            environment: { PATH: `${folder}:${process.env.PATH}` },
        };
    }

    async close(): Promise<void> {
        this.site.close();
        this.adapter.remove();
    }
}
