/*
 * Carries changes to virtual devices between the configuration and the BACnet stack, in both
 * directions. Edits made here are passed on to the stack for devices that run, and are dropped
 * quietly for those that don't, as the stack has nothing of them. Create and delete requests from
 * peers arrive as stack callbacks, which change the configuration first and answer whether that
 * was accepted. Work that has to wait until the stack has finished with a callback is put off with
 * setImmediate or a timer. Restart and restore replace the state of a whole device.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { IntrinsicReporting as IntrinsicSetting, Structure } from '../../../Common/Records/ObjectStructures';
import { messageOf, traceOf } from '../../../Common/Unknown';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import type { BACnetStack, Clock } from '../../contracts';
import * as IntrinsicReporting from '../objects/IntrinsicReporting';
import { DEVICE_OBJECT_TYPE, ObjectTypeName, ObjectTypeNumber, PropertyNumber } from '../objects/Names';
import { ObjectsOf, type ObjectDatabase, type ObjectEntry } from '../objects/ObjectDatabase';
import type { ObjectChange } from '../../config/ObjectOptions';
import { IsWritableByPeer } from '../objects/ObjectState';
import { IsStackObjectType } from '../objects/ObjectTypes';
import {
    AddHostedDeviceObjects,
    NotifyValueChanged,
    RebuildStackObject,
    UpdateStackObjectInPlace,
} from '../server/HostedObjects';
import { LocalClock } from '../server/LocalTime';
import type { VirtualNetwork, VirtualNetworkOptions } from './VirtualNetwork';
import type { VirtualNetworkManager } from './VirtualNetworkManager';
import type { RestartReason } from './VirtualDeviceServices';

const log = loggerObj.child({ label: 'VirtualNetworkManager' });

/** BACnetRestartReason. */
const RESTART_REASONS: Record<RestartReason, number> = { coldstart: 1, warmstart: 2 };
export const RESTART_ANNOUNCE_DELAY_MS = 1000;

interface RunningObjectsOptions extends Pick<VirtualNetworkOptions, 'stack' | 'store' | 'configuration'> {
    network: Pick<VirtualNetwork, 'AnnounceDevices'>;
    clock: Pick<Clock, 'now'>;
    /**
     * InstanceInStack answers undefined for a device that isn't running; the methods below then do
     * nothing.
     */
    manager: Pick<VirtualNetworkManager, 'InstanceInStack' | 'RunningDevice'>;
    restartSimulations(instance: number): number;
}

/**
 * The device object has to stay when all others are removed, so it is taken out of the list first.
 */
const withoutDevice = ({ device: _own, ...objects }: ObjectDatabase): ObjectDatabase => objects;

/** Keeps the objects that the stack holds of the running virtual devices in line with the configuration. */
export class RunningObjects {
    /** Objects that a peer has begun to create, by device, type and instance. */
    private readonly pendingCreates = new Map<string, ObjectEntry>();

    constructor(private readonly options: RunningObjectsOptions) {}

    RegisterWithStack(stack: BACnetStack): void {
        // The callbacks are arrow functions held in fields, so they keep their object when the
        // stack calls them.
        stack.RegisterCallbackCreateObject(this.guarded('Create', this.OnCreateObject));
        stack.RegisterCallbackDeleteObject(this.guarded('Delete', this.OnDeleteObject));
    }

    AddObjectToRunningDevice(
        device: VirtualDeviceConfiguration,
        objectType: string,
        objectInstance: number,
        properties: ObjectEntry,
    ): void {
        const instance = this.options.manager.InstanceInStack(device);
        if (instance !== undefined)
            AddHostedDeviceObjects(this.options.stack, instance, { [objectType]: { [objectInstance]: properties } });
    }

    RemoveObjectFromRunningDevice(device: VirtualDeviceConfiguration, objectType: string, objectInstance: number): void {
        const instance = this.options.manager.InstanceInStack(device);
        // Either there is nothing to remove or the removal worked. Only a removal that the stack
        // refuses gets as far as the warning.
        if (instance === undefined || this.options.stack.RemoveObject(instance, ObjectTypeNumber(objectType)!, objectInstance))
            return;
        log.warn(`RemoveObject failed. device: ${instance}, ${objectType} ${objectInstance}`);
    }

    /** Values need no call: the stack asks for them. It has to hear what is there, what peers may do, and what has moved. */
    UpdateObjectOnRunningDevice(
        device: VirtualDeviceConfiguration,
        objectType: string,
        objectInstance: number,
        { properties, change }: { properties: ObjectEntry; change: ObjectChange },
    ): void {
        const { stack, manager } = this.options;
        const instance = manager.InstanceInStack(device);
        if (instance === undefined) return;
        const at = { deviceInstance: instance, objectType, objectInstance };
        const text = `${objectType} ${objectInstance} on virtual device ${instance}`;
        // Goes first, because it may end in a rebuild, which makes the steps below unnecessary.
        if (change.structureChanged && IsStackObjectType(objectType)) {
            const structure = properties.BrindorOptions?.Structure as Structure | undefined;
            if (!UpdateStackObjectInPlace(stack, at, change.structureBefore, structure)) {
                // The stack couldn't take the new structure as it stands. The rebuild is given all
                // properties, so nothing is left to tell one by one, and the method ends here.
                RebuildStackObject(stack, at, properties, change.structureBefore);
                return log.info(`Rebuilt ${text} with its new settings.`);
            }
            log.info(`Updated ${text} in place with its new settings.`);
        }

        const type = ObjectTypeNumber(objectType)!;
        // Object types without an algorithm for intrinsic reporting are passed over, even if their
        // setting has changed. A setting that was removed is handed on as null.
        if (change.intrinsicChanged && IntrinsicReporting.AlgorithmFor(objectType)) {
            const setting = properties.BrindorOptions?.Intrinsic as IntrinsicSetting | undefined;
            IntrinsicReporting.Apply(stack, instance, type, objectType, objectInstance, setting ?? null);
            // The new setting is judged now, not when the value next moves.
            NotifyValueChanged(stack, at, ['present-value']);
        }
        // Makes the same stack call for a list of property names. A name without a number, or a
        // call that fails, is logged, and the remaining names are still dealt with.
        const tell = (
            call: 'SetPropertyEnabled' | 'SetPropertyWritable',
            names: readonly string[],
            isSet: (name: string) => boolean,
        ) => {
            for (const name of names) {
                const property = PropertyNumber(name);
                if (property === undefined || !stack[call](instance, type, objectInstance, property, isSet(name)))
                    log.warn(`${call}(${name}, ${isSet(name)}) failed. ${text}.`);
            }
        };
        tell('SetPropertyEnabled', change.added, () => true);
        tell('SetPropertyEnabled', change.removed, () => false);
        tell('SetPropertyWritable', change.writableChanged, name => IsWritableByPeer(properties, name));
        const changed = [...change.added, ...change.changed];
        // With its slots, an object also loses the value that they commanded.
        const commands = ['relinquish-default', 'priority-array'].some(name => [...changed, ...change.removed].includes(name));
        // A new relinquish-default can move the present value without anybody writing it. If it
        // goes from 20 to 22 while no priority slot is in use, changed holds only
        // relinquish-default, yet present-value is now 22 and has to be reported as well. Removed
        // properties count for this test, but aren't reported themselves.
        NotifyValueChanged(stack, at, commands ? [...changed, 'present-value'] : changed);
        log.debug(`Updated ${text}: ${JSON.stringify(change)}`);
    }

    /** For settings that were changed from outside the editor. */
    RebuildNotificationClasses(device: VirtualDeviceConfiguration): void {
        // Notification classes are rebuilt whole, since no record of what changed is at hand here.
        this.rebuild(device, 'notification-class');
    }

    /** The objects that can name the device itself, by the instance that it had before it was renumbered. */
    RebuildOwnLists(device: VirtualDeviceConfiguration): void {
        this.rebuild(device, 'notification-class');
        this.rebuild(device, 'group');
    }

    /**
     * Rebuilds each object of one type from the configuration. A type of which the device has none
     * is simply an empty round.
     */
    private rebuild(device: VirtualDeviceConfiguration, objectType: string): void {
        const instance = this.options.manager.InstanceInStack(device);
        if (instance === undefined) return;
        for (const [objectInstance, entry] of Object.entries(device.objects[objectType] ?? {})) {
            const at = { deviceInstance: instance, objectType, objectInstance: Number(objectInstance) };
            RebuildStackObject(this.options.stack, at, entry);
        }
    }

    /** Inside the stack's callback: the simulations begin anew, and the device makes itself known once it has answered. */
    RestartDevice = (instance: number, reason: RestartReason): void => {
        const { stack, clock, manager, restartSimulations, configuration, network } = this.options;
        const device = manager.RunningDevice(instance);
        // A device has its own object under the type "device"; the first entry is taken whatever
        // its instance. If the device doesn't run there is none, and nothing is restarted.
        const [entry] = Object.values(device?.objects.device ?? {});
        if (!entry) return;
        // A warm start, for example, stores 2 as the reason, along with the present local time.
        const told = {
            'last-restart-reason': RESTART_REASONS[reason],
            'time-of-device-restart': LocalClock(new Date(clock.now())),
        };
        // Written into the configured entry itself, from which the stack later gets the values.
        // The simulations start over only after that.
        Object.assign(entry, told);
        configuration.MarkObjectsChanged(device?.id);
        const count = restartSimulations(instance);
        log.info(`Virtual device ${instance} restarted (${reason}): ${count} simulation${count === 1 ? '' : 's'} started over.`);
        // Put off until the stack has left the callback that we are in. The device may not have
        // had these two properties before, so they are enabled now.
        setImmediate(() => {
            for (const name of Object.keys(told))
                stack.SetPropertyEnabled(instance, DEVICE_OBJECT_TYPE, instance, PropertyNumber(name)!, true);
        });
        // The timer is unreferenced, so a pending announcement doesn't keep the process from
        // ending.
        setTimeout(() => network.AnnounceDevices([instance]), RESTART_ANNOUNCE_DELAY_MS).unref();
    };

    /** Takes the place of all objects but the device's own, or changes nothing and answers why. */
    RestoreDevice = (instance: number, image: unknown): string | undefined => {
        const { stack, configuration, manager } = this.options;
        const device = manager.RunningDevice(instance);
        if (!device) return 'The device is not running.';
        // The configuration judges the image before the stack is touched: if it refuses, the
        // running objects are still as they were.
        const restored = configuration.virtualDevices.RestoreVirtualDeviceObjects(device.id, image);
        if (!restored.ok) return restored.error;
        const { before, after } = restored.value;
        // The old objects go before the new ones come, since both sets may hold the same type and
        // instance.
        this.removeAll(instance, before);
        const failed = AddHostedDeviceObjects(stack, instance, after);
        if (failed.length > 0) {
            // Some of the new objects may have been built and others not. All are removed, then
            // the configuration gets its old objects back, and the stack is filled from it again.
            // The order matters: device.objects holds the old set only after PutObjectsBack.
            this.removeAll(instance, after);
            configuration.virtualDevices.PutObjectsBack(device, before);
            AddHostedDeviceObjects(stack, instance, device.objects);
            return `${failed.join(', ')} could not be built`;
        }
        log.info(`Virtual device ${instance} restored: ${ObjectsOf(after).length} objects.`);
        return undefined;
    };

    /**
     * Results are ignored on purpose of the undo above, where some of these objects may never have
     * been built.
     */
    private removeAll(instance: number, objects: ObjectDatabase): void {
        for (const { objectType, instance: objectInstance } of ObjectsOf(withoutDevice(objects)))
            this.options.stack.RemoveObject(instance, ObjectTypeNumber(objectType)!, Number(objectInstance));
    }

    /**
     * Turns an exception into the answer false, so that the stack sees a refusal and the error is
     * logged with its trace.
     */
    private guarded(what: string, callback: (device: number, type: number, instance: number) => boolean) {
        return (device: number, type: number, instance: number): boolean => {
            try {
                return callback(device, type, instance);
            } catch (error) {
                log.error(`${what} Object callback failed: ${traceOf(error)}`);
                return false;
            }
        };
    }

    /** The stack makes a bare object, and writes the peer's initial values; the rest follows once it is done. */
    private readonly OnCreateObject = (instance: number, type: number, objectInstance: number): boolean => {
        const { configuration, store, manager } = this.options;
        const device = manager.RunningDevice(instance);
        if (!device) return false;
        const objectType = ObjectTypeName(type);
        // The configuration decides whether the object may exist. If it refuses, the stack is told
        // no, and nothing is left pending.
        const added = configuration.virtualObjects.AddObjectToVirtualDevice(device.id, { objectType, objectInstance });
        if (!added.ok) {
            log.warn(`Create Object refused on virtual device ${instance}: ${added.error}`);
            return false;
        }
        const { properties } = added.value;
        const key = [instance, objectType, objectInstance].join('/');
        // Noted before returning, because the stack may call the delete callback for this object
        // before the setImmediate below runs.
        this.pendingCreates.set(key, properties);
        store.beingCreated.add(properties);
        // Compares the entry itself, not just the key. If the object was deleted and created again
        // meanwhile, the key is the same but the entry is another, and only the later call
        // completes it.
        setImmediate(() => {
            // The stack may have taken it back.
            if (this.pendingCreates.get(key) !== properties) return;
            this.endCreate(key);
            this.complete({ deviceInstance: instance, objectType, objectInstance }, properties);
        });
        log.info(`Create Object: ${objectType} ${objectInstance} on virtual device ${instance}.`);
        return true;
    };

    /**
     * Gives the stack's bare object its full settings. It runs from setImmediate, where no caller
     * could catch an exception, so a failure is logged and the object stays as far as it got.
     */
    private complete(at: Parameters<typeof RebuildStackObject>[1], properties: ObjectEntry): void {
        const { stack } = this.options;
        const { deviceInstance, objectType, objectInstance } = at;
        try {
            if (IsStackObjectType(objectType)) RebuildStackObject(stack, at, properties);
            else AddHostedDeviceObjects(stack, deviceInstance, { [objectType]: { [objectInstance]: properties } });
        } catch (error) {
            log.error(`${objectType} ${objectInstance} on virtual device ${deviceInstance} is incomplete: ${messageOf(error)}`);
        }
    }

    /**
     * Clears both marks of an unfinished creation together. Answers true if there was one, which
     * is how a deletion learns that it is a rollback.
     */
    private endCreate(key: string): boolean {
        const entry = this.pendingCreates.get(key);
        if (entry) this.options.store.beingCreated.delete(entry);
        return this.pendingCreates.delete(key);
    }

    private readonly OnDeleteObject = (instance: number, type: number, objectInstance: number): boolean => {
        const { configuration, manager } = this.options;
        const device = manager.RunningDevice(instance);
        if (!device) return false;
        const objectType = ObjectTypeName(type);
        // Has to be found out before the removal, which is told of it. A deletion that comes while
        // the creation is still pending is the stack taking back its own object, not a peer's
        // request.
        const rollback = this.endCreate([instance, objectType, objectInstance].join('/'));
        const removed = configuration.virtualObjects.RemoveObjectFromVirtualDevice(device.id, objectType, objectInstance, {
            rollback,
        });
        const text = `${objectType} ${objectInstance} on virtual device ${instance}`;
        if (!removed.ok) log.warn(`Delete Object refused on virtual device ${instance}: ${removed.error}`);
        else if (rollback) log.info(`Create Object of ${text} was rolled back by the stack; removed from the configuration.`);
        else log.info(`Delete Object: ${text}.`);
        // The stack learns whether the configuration has let the object go.
        return removed.ok;
    };
}
