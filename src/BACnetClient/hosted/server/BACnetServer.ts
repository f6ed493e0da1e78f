/*
 * Connects the object tables of the hosted devices with the BACnet stack. `StartDB` registers the
 * callbacks, loads the configuration into the one shared table and adds the Brindor device if it
 * has an instance; otherwise `ApplyBrindorIdentity` adds it later. From then on the stack gets and
 * sets property values through the callbacks, which find the objects by device instance in the
 * store. Store and stack must therefore agree on the instances, and the methods that change one
 * also update the other. A stored write marks the configuration as changed and notifies
 * subscribers.
 */
import type { HostedDeviceSummary } from '../../../Common/Records/BrindorState';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import { ObjectsOf, type ObjectDatabase } from '../objects/ObjectDatabase';
import type { BACnetStack, Clock, DatabaseDiagnostics } from '../../contracts';
import type { AdapterLookup } from '../../networking/ip/AdapterResolver';
import type { DeviceStore } from '../store/DeviceStore';
import { ConfigureSegmentation, EnableOptionalServices } from './DeviceSetUp';
import { CreateGetter, DATATYPES } from './Getters';
import { AddHostedDeviceObjects, EnableLocalTime, NotifyValueChanged, ValidateObjectDatabase } from './HostedObjects';
import { GuardNativeCallback, type HostedProperty } from './HostedProperty';
import { NetworkPortObjects } from './NetworkPortObjects';
import { log } from './ServerLog';
import type { ServedSources } from './ServedValues';
import { CreateSetters } from './Setters';

export interface ServerOptions {
    stack: BACnetStack;
    store: DeviceStore;
    clock: Pick<Clock, 'now'>;
    configuration: BrindorConfiguration;
    getAdapter: AdapterLookup;
    clocks: Pick<ServedSources, 'ClockOffsetMs'>;
    /**
     * Getters use `FileSize`, while `Truncate` goes to the setters.
     */
    files: Pick<ServedSources, 'FileSize'> & { Truncate(device: number, file: number): boolean };
    /** The Brindor device has entered the stack. */
    added(): void;
}

/** Serves the hosted devices' tables to the stack, and keeps the Brindor device in the stack as it is configured. */
export class BACnetServer {
    /** The Brindor device's objects: one table for the whole run, which the configuration fills and saves. */
    readonly database: ObjectDatabase = {};
    readonly ports: NetworkPortObjects;

    private readonly store: DeviceStore;

    constructor(private readonly options: ServerOptions) {
        // The ports get the same table object that the configuration fills, so what they change in
        // it is served and saved without copying. Replacing the table would cut that link.
        this.store = options.store;
        this.ports = new NetworkPortObjects(options.stack, this.store, this.database, options.getAdapter);
    }

    StartDB(): void {
        // The callbacks come first, since the stack asks them for values as soon as it holds a
        // device. The instance is known only after the load.
        this.registerCallbacks();
        this.LoadDatabase();
        const instance = this.options.configuration.BrindorInstance();
        // The test is for null and not for a falsy value, because 0 is a valid device instance.
        if (instance === null)
            log.info('The Brindor device has no instance yet. It is added once one is chosen on the Connect page.');
        else this.ConfigureSimulatedDevice(instance);
    }

    /** Makes the stack match the configured identity. Answers why it could not; the stack is then as it was. */
    ApplyBrindorIdentity(): string | undefined {
        const { stack, configuration } = this.options;
        const instance = configuration.BrindorInstance();
        if (instance === null) return 'The Brindor device has no instance.';
        // The store tells which instance the stack runs now. If that is 7 and the configuration
        // says 8, the stack is renumbered and the new instance registered; if there is none, the
        // device is built from scratch.
        const running = this.store.Brindor()?.instance;
        if (running === undefined) return this.ConfigureSimulatedDevice(instance);
        if (running !== instance) {
            if (!stack.UpdateDeviceInstance(running, instance)) {
                log.error(`UpdateDeviceInstance failed. from: ${running}, to: ${instance}`);
                return `The BACnet stack could not change the device instance from ${running} to ${instance}.`;
            }
            // The segmentation settings are given by instance, so they are made again under the
            // new one.
            ConfigureSegmentation(stack, instance);
            log.info(`The Brindor device is now instance ${instance} (was ${running}).`);
        }
        // This also runs when the instance is unchanged, so that a new device name reaches the
        // store.
        this.register(instance);
        return undefined;
    }

    /** The store follows the stack, whose callbacks ask for the objects by the new instance. */
    Renumber(instance: number, newInstance: number): boolean {
        const device = this.store.Get(instance);
        // The store is touched only after the stack has agreed, so a refusal leaves both on the
        // old number. An unknown instance is answered with false without asking the stack.
        if (!device || !this.options.stack.UpdateDeviceInstance(instance, newInstance)) return false;
        this.store.Unregister(instance);
        this.store.Register({ ...device, instance: newInstance });
        return true;
    }

    GetHostedDevices(): HostedDeviceSummary[] {
        return this.store.List();
    }

    GetLocalDeviceInstances(): number[] {
        return this.store.Instances();
    }

    GetDatabaseDiagnostics(): DatabaseDiagnostics {
        const objects = ObjectsOf(this.database);
        // With equal counts the type that comes first stays, since only a larger count replaces
        // it. An empty table gives a count of 0.
        const largest = Object.entries(this.database)
            .map(([objectType, instances]) => ({ objectType, count: Object.keys(instances).length }))
            .reduce((most, type) => (type.count > most.count ? type : most), { objectType: '', count: 0 });
        return {
            objectTypeCount: Object.keys(this.database).length,
            objectInstanceCount: objects.length,
            objectPropertyCount: objects.reduce((sum, { entry }) => sum + Object.keys(entry).length, 0),
            largestObjectTypeByInstances: largest.objectType,
            largestObjectTypeInstanceCount: largest.count,
        };
    }

    private registerCallbacks(): void {
        const { stack, clock, configuration, clocks, files } = this.options;
        const { store } = this;
        const sources: ServedSources = { clock, store, ClockOffsetMs: clocks.ClockOffsetMs, FileSize: files.FileSize };
        // Runs after a setter has stored a value. The id tells the configuration whose objects
        // changed; the Brindor device is registered without one. The notification is deferred, so
        // that it goes out only after the write has returned to the stack.
        const stored = (at: HostedProperty, changed: readonly string[]) => {
            configuration.MarkObjectsChanged(store.Get(at.deviceInstance)?.id);
            NotifyValueChanged(stack, at, changed, { deferred: true });
        };
        const setterFor = CreateSetters(store, stored, files.Truncate);
        for (const datatype of DATATYPES) {
            const name = `GetProperty${datatype}` as const;
            // The method name is put together from the datatype, so each entry of DATATYPES needs
            // a matching register method on the stack. The guard keeps an exception from passing
            // into native code.
            stack[`RegisterCallback${name}`](GuardNativeCallback(name, CreateGetter(datatype, sources)));
        }
        // Null has a setter but no getter here: a peer writes it to give up a priority slot.
        for (const datatype of [...DATATYPES, 'Null'] as const) {
            const name = `SetProperty${datatype}` as const;
            stack[`RegisterCallback${name}`](GuardNativeCallback(name, setterFor(datatype)));
        }
    }

    private LoadDatabase(): void {
        // Load fills the given table in place. Validation comes after the port defaults, so it
        // sees the table as both steps leave it. A failed validation is only logged, and the start
        // goes on.
        const { status, filePath, error } = this.options.configuration.Load({ brindorObjects: this.database });
        log.info(`Brindor configuration: ${status}. File: ${filePath}${error ? `, problem: ${error}` : ''}`);
        this.ports.LoadDefaults();
        if (!ValidateObjectDatabase(this.database, 'Brindor device')) {
            log.error("The Brindor device's objects are not valid. Fix or reset brindor.json and restart the application.");
        }
    }

    /** Answers why the stack refused the device. A half-built one never stays in it. */
    private ConfigureSimulatedDevice(instance: number): string | undefined {
        const { stack, added } = this.options;
        // A refusal here needs no undoing, because nothing has been registered yet.
        if (!stack.AddDevice(instance)) {
            log.error(`Failed to add device. object-instance: ${instance}`);
            return `The BACnet stack could not add the device with instance ${instance}.`;
        }
        try {
            // Registration comes before the other steps, since callbacks that the stack makes
            // meanwhile look up the instance in the store. The ports come last, and include those
            // whose link connected before the device existed.
            this.register(instance);
            ConfigureSegmentation(stack, instance);
            EnableLocalTime(stack, instance);
            AddHostedDeviceObjects(stack, instance, this.database);
            EnableOptionalServices(stack, instance);
            this.ports.AddActivatedPorts(instance);
        } catch (error) {
            // Both sides are undone before the error goes on to the caller. Only a refused
            // `AddDevice` is answered with a text; a failure in a later step is thrown.
            this.store.Unregister(instance);
            stack.RemoveDevice(instance);
            throw error;
        }
        added();
        return undefined;
    }

    private register(instance: number): void {
        const { name } = this.options.configuration.Current().brindor;
        this.store.Register({ instance, role: 'brindor', name, objects: this.database });
    }
}
