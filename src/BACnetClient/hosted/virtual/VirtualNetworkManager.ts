/*
 * Brings configured virtual devices into the stack, keeps them in step with the configuration and
 * takes them off again. A start makes sure of the network, adds the device to the stack, registers
 * it in the store, sets up its services and objects, and then hands its instance to claim. The
 * store decides what counts as running, and it is searched by the configuration's id because the
 * instance in use may differ from the configured one. Instances given up by a removal or a
 * renumbering collect in a set that start and Renumber consult first.
 */
import { BACnetEnumerations } from '../../../Common/Host/BACnetEnumerations';
import { loggerObj } from '../../../Common/Host/Logger';
import { messageOf, traceOf } from '../../../Common/Unknown';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import { CREATABLE_OBJECT_TYPES } from '../objects/DeviceTemplates';
import { NameIn, ObjectTypeNumber } from '../objects/Names';
import type { ObjectDatabase } from '../objects/ObjectDatabase';
import { CONFIGURATION_FILE_INSTANCE, VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE } from '../../../Common/Records/ObjectsOfEveryDevice';
import { ConfigureSegmentation, OptionalServiceIds } from '../server/DeviceSetUp';
import { AddHostedDeviceObjects, EnableLocalTime } from '../server/HostedObjects';
import { BACKUP_FAILURE_TIMEOUT } from './HeldLists';
import type { VirtualNetwork, VirtualNetworkOptions } from './VirtualNetwork';

const log = loggerObj.child({ label: 'VirtualNetworkManager' });

/** Nothing of ours could answer them, and You-Are would change the instance behind the configuration's back. */
const SERVICES_LEFT_OUT = [
    'vt-open',
    'vt-close',
    'vt-data',
    'confirmed-private-transfer',
    'unconfirmed-private-transfer',
    'auth-request',
    'who-am-i',
    'you-are',
];
const BACKUP_PREPARATION_SECONDS = 1;
/**
 * Applies when the device's own object holds no timeout.
 */
const BACKUP_FAILURE_TIMEOUT_SECONDS = 300;
const FILE_ACCESS_STREAM = 1;

export type VirtualDeviceStatus = 'running' | 'stopped' | 'restart-required';

interface ManagerOptions extends Pick<VirtualNetworkOptions, 'stack' | 'store' | 'configuration'> {
    network: VirtualNetwork;
    /** A device has left the network, or its instance. */
    forget(instance: number): void;
    /** It is announced once nobody else on the network has answered to its instance. */
    claim(instances: readonly number[]): void;
}

/** Puts the configured virtual devices on the network and takes them off. The configuration has always changed before. */
export class VirtualNetworkManager {
    /** They stay out of use until the program starts again, so that peers don't take one device for another. */
    private readonly retiredInstances = new Set<number>();

    constructor(private readonly options: ManagerOptions) {}

    /**
     * The empty array makes flatMap drop every hosted device of another role, such as the Brindor
     * device itself.
     */
    runningInstances = (): number[] =>
        this.options.store.All().flatMap(({ role, instance }) => (role === 'virtual' ? instance : []));

    /**
     * Goes from the instance in the stack to the stored id and from there to the configuration.
     * Undefined when nothing is hosted under that instance, or when what is hosted has no id.
     */
    RunningDevice = (instance: number): VirtualDeviceConfiguration | undefined => {
        const { store, configuration } = this.options;
        const hosted = store.Get(instance);
        return hosted?.id === undefined ? undefined : configuration.virtualDevices.FindVirtualDevice(hosted.id);
    };

    /** By which the stack knows the device: it may have been renumbered for this run. */
    InstanceInStack = ({ id }: VirtualDeviceConfiguration): number | undefined => this.options.store.WithId(id)?.instance;

    Status(device: VirtualDeviceConfiguration): VirtualDeviceStatus {
        if (this.InstanceInStack(device) !== undefined) return 'running';
        // A disabled device is just stopped, even if its instance is retired, since nothing waits
        // for a restart.
        return device.enabled && this.retiredInstances.has(device.instance) ? 'restart-required' : 'stopped';
    }

    /** All that are enabled. Answers the problems. */
    StartAll(): string[] {
        const started: number[] = [];
        // A device that fails adds its problem to the answer and the loop goes on, so one bad
        // entry doesn't keep the others off the network. Disabled devices and those already
        // running are passed over.
        const problems = this.options.configuration.virtualDevices.List().flatMap(device => {
            if (!device.enabled || this.InstanceInStack(device) !== undefined) return [];
            const problem = this.start(device);
            if (problem === undefined) started.push(device.instance);
            else log.error(`Virtual device ${device.instance} did not start: ${problem}`);
            return problem === undefined ? [] : `${device.name}: ${problem}`;
        });
        // Claimed together after the loop, which is why start itself claims nothing.
        this.options.claim(started);
        return problems;
    }

    /** Answers why it doesn't run. */
    StartDevice(device: VirtualDeviceConfiguration): string | undefined {
        // Already running counts as success, and the instance isn't claimed a second time.
        if (this.InstanceInStack(device) !== undefined) return undefined;
        const problem = this.start(device);
        if (problem === undefined) this.options.claim([device.instance]);
        return problem;
    }

    StopDevice(device: VirtualDeviceConfiguration): void {
        // The configuration may already hold a new instance, so the one to remove is asked of the
        // store.
        const instance = this.InstanceInStack(device);
        if (instance === undefined) return;
        this.takeOff(instance);
        log.info(`Virtual device ${instance} is off the network.`);
    }

    /** Follows the configured instance. Answers why the stack didn't. */
    RenumberDevice(device: VirtualDeviceConfiguration): string | undefined {
        const running = this.InstanceInStack(device);
        if (running === undefined || running === device.instance) return undefined;
        return this.Renumber(running, device.instance);
    }

    /**
     * Moves a running device to another instance without rebuilding its objects. The stack goes
     * first: if it refuses, the store, the retired set and the claims are still as before. After a
     * move from 7001 to 7005, going back to 7001 is refused, because that number is now retired.
     */
    Renumber(previous: number, instance: number): string | undefined {
        const { stack, store, claim, forget } = this.options;
        const hosted = store.Get(previous);
        if (this.retiredInstances.has(instance)) return `Instance ${instance} can't be reused until the Brindor restarts.`;
        if (!hosted || !stack.UpdateDeviceInstance(previous, instance))
            return `The BACnet stack could not renumber the device from ${previous} to ${instance}.`;
        // The entry is kept under its new instance with its other fields unchanged, so looking it
        // up by id still finds it.
        store.Unregister(previous);
        store.Register({ ...hosted, instance });
        forget(previous);
        this.retiredInstances.add(previous);
        // The one step of setUp that is repeated under the new instance.
        ConfigureSegmentation(stack, instance);
        claim([instance]);
        return undefined;
    }

    /**
     * Updates the store's entry of a running device. One that is stopped needs nothing, as start
     * reads the name from the configuration.
     */
    RenameDevice(device: VirtualDeviceConfiguration): void {
        const hosted = this.options.store.WithId(device.id);
        if (hosted) hosted.name = device.name;
    }

    /**
     * Answers undefined on success and otherwise the reason as text for the user. The callers
     * claim the instance afterwards.
     */
    private start(device: VirtualDeviceConfiguration): string | undefined {
        const { stack, store, network, configuration } = this.options;
        const { instance, name, id, objects } = device;
        if (this.retiredInstances.has(instance)) {
            return `Instance ${instance} was taken off the network earlier. The BACnet stack can't reuse it until the Brindor restarts: restart the Brindor, or give the device another instance.`;
        }
        // The first device to start also creates the network. A string is the reason why there is
        // none.
        const networkNumber = network.EnsureNetwork();
        if (typeof networkNumber === 'string') return networkNumber;
        // A refusal here comes before the device is registered, so there is nothing to undo and
        // the instance isn't retired: it can be tried again.
        if (!stack.AddDeviceToVirtualNetwork(instance, networkNumber))
            return `The BACnet stack refused virtual device ${instance}.`;
        // From here on the stack has the device, so an error must take it off again. That retires
        // the instance, hence the advice in the message to restart or choose another.
        try {
            // Before its objects are built: alarms are judged by the values that they start with.
            store.Register({ instance, role: 'virtual', name, objects, networkNumber, id });
            this.setUp(instance, objects);
        } catch (error) {
            log.error(`Virtual device ${instance} failed while starting; taking it off the network: ${traceOf(error)}`);
            this.takeOff(instance);
            return `Virtual device ${instance} could not be started: ${messageOf(error)}. Restart the Brindor, or give the device another instance.`;
        }
        log.info(
            `Virtual device ${instance} ("${configuration.virtualDevices.FindVirtualDevice(id)?.name ?? name}") is on virtual network ${networkNumber}.`,
        );
        return undefined;
    }

    private setUp(instance: number, objects: ObjectDatabase): void {
        const { stack } = this.options;
        ConfigureSegmentation(stack, instance);
        this.EnableServices(instance);
        EnableLocalTime(stack, instance);
        const port = [OBJECT_TYPE.NETWORK_PORT, VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE] as const;
        stack.SetPropertyEnabled(instance, ...port, PROPERTY.DESCRIPTION, true);
        AddHostedDeviceObjects(stack, instance, objects);
        this.EnableBackupAndRestore(instance, objects);
        for (const objectType of Object.keys(CREATABLE_OBJECT_TYPES)) {
            // A type without a number in the enumeration is passed over rather than ending the
            // start.
            const type = ObjectTypeNumber(objectType);
            if (type !== undefined) stack.SetObjectTypeCreatable(instance, type, true);
        }
    }

    /** Each that the stack implements, so that peers can try it. */
    private EnableServices(instance: number): void {
        const table = BACnetEnumerations.GetEnumerationObjectByName('BACnetServicesSupported') || {};
        // The table maps service numbers to names, and its keys are text, so they are turned back
        // into numbers.
        const named = Object.entries(table).flatMap(([service, name]) =>
            SERVICES_LEFT_OUT.includes(name) ? [] : Number(service),
        );
        // The set removes services that both lists contain, as each should be enabled and counted
        // once. The names left out are filtered from the table's list, not from the optional ones.
        const services = [...new Set([...OptionalServiceIds(), ...named])];
        // A refusal doesn't stop the start. With 40 services and 3 refused, the debug line reports
        // 37 enabled and names the three.
        const refused = services.filter(service => !this.options.stack.SetServiceEnabled(instance, service, true));
        const names = refused.map(service => NameIn('BACnetServicesSupported', service) || service).join(', ');
        const text = `Virtual device ${instance}: ${services.length - refused.length} services enabled`;
        log.debug(names ? `${text}; the stack doesn't implement ${names}.` : `${text}.`);
    }

    private EnableBackupAndRestore(instance: number, objects: ObjectDatabase): void {
        const { stack } = this.options;
        const soon = BACKUP_PREPARATION_SECONDS;
        // Takes the first device entry whatever its key, so a device that runs under another
        // instance than the configured one still finds its settings.
        const [own] = Object.values(objects.device ?? {});
        // A saved 0 is kept: the default of 300 applies only to a value that is null or absent.
        const timeout = Number(own?.[BACKUP_FAILURE_TIMEOUT] ?? BACKUP_FAILURE_TIMEOUT_SECONDS);
        // If the stack refuses, the method ends here and no configuration file object is added.
        // The device keeps running without backup.
        if (!stack.SetBackupAndRestoreEnabled(instance, soon, soon, soon, timeout, true))
            return log.warn(`Virtual device ${instance}: the stack refused backup and restore.`);
        if (!stack.AddFileObject(instance, CONFIGURATION_FILE_INSTANCE, true, true, FILE_ACCESS_STREAM))
            log.warn(`Virtual device ${instance}: the configuration file for backup and restore was not added.`);
        stack.SetPropertyEnabled(instance, OBJECT_TYPE.FILE, CONFIGURATION_FILE_INSTANCE, PROPERTY.DESCRIPTION, true);
    }

    /**
     * Used for an ordinary stop and for a failed start. Even if the stack doesn't remove the
     * device, it leaves the store and its instance is retired, so an enabled device then shows as
     * restart-required and can't be added a second time under that number.
     */
    private takeOff(instance: number): void {
        const { stack, store, forget } = this.options;
        if (!stack.RemoveDevice(instance))
            log.warn(`RemoveDevice(${instance}) failed; the device may still answer until restart.`);
        store.Unregister(instance);
        forget(instance);
        this.retiredInstances.add(instance);
    }
}
