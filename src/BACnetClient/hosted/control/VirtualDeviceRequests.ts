/*
 * Takes one request, carries it out against the stored configuration and the running virtual
 * devices, and answers with an outcome. CarryOut picks a handler by the request's action. Handlers
 * that alter something put the configuration first: `changed` runs the follow-up on the running
 * devices if the configuration accepted the change, and turns its error into a refusal otherwise.
 * Handlers that need an existing device fetch it through `withDevice`, which refuses an id it
 * can't find. Problems found along the way travel back as outcomes with a text, not as exceptions.
 */
import type { BrindorRequestResult, VirtualDeviceRequest } from '../../../Common/Records/BrindorState';
import { ValidateDeviceInstance } from '../../../Common/Records/BrindorState';
import type { VirtualObjectOptions } from '../../../Common/Records/VirtualObjects';
import { isRecord } from '../../../Common/Unknown';
import type { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { ChangeResult } from '../../config/ChangeResult';
import type { VirtualDeviceConfiguration } from '../../config/ConfigurationFile';
import type { ObjectEntry } from '../objects/ObjectDatabase';
import { CheckSimulation, Preview } from '../simulation/SimulationEngine';
import type { VirtualDeviceParts } from '../virtual/CreateVirtualDevices';
import { DescribeCreatableTypes } from './DescribeTypes';
import { ReadNumber } from './ReadNumber';
import type { SelfTests } from './SelfTests';

/**
 * Leaves out the requestId, so whoever calls CarryOut has to pair the outcome with its request.
 */
export type Outcome = Omit<BrindorRequestResult, 'requestId'>;
type Handler = (request: VirtualDeviceRequest) => Outcome | Promise<Outcome>;

const done = (more: Omit<Outcome, 'ok'> = {}): Outcome => ({ ok: true, ...more });
const refused = (error: string): Outcome => ({ ok: false, error });
/** With none it has gone well. */
const unless = (problem: string | undefined): Outcome => (problem === undefined ? done() : refused(problem));
/**
 * A number, null or object gives undefined instead of being turned into text.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * The option names that are copied from a request to the configuration. The compiler refuses a
 * name that VirtualObjectOptions lacks, but it doesn't notice one that is absent here: an option
 * added to the type must be added to this list too, or requests that carry it lose it silently.
 */
const OPTIONS = [
    'name',
    'description',
    'presentValue',
    'units',
    'writable',
    'properties',
    'removeProperties',
    'writableProperties',
    'simulation',
    'structure',
    'intrinsic',
] as const satisfies readonly (keyof VirtualObjectOptions)[];

/**
 * Copies the options that are set. Undefined is left out, while null, false and an empty text go
 * through: { name: 'A', units: undefined, description: null } gives { name: 'A', description: null
 * }.
 */
const ObjectOptions = (request: VirtualDeviceRequest): VirtualObjectOptions =>
    Object.fromEntries(OPTIONS.flatMap(name => (request[name] === undefined ? [] : [[name, request[name]]])));

/** Which object a request is about. */
const objectOf = (request: VirtualDeviceRequest) => ({
    objectType: textOf(request.objectType) ?? '',
    objectInstance: ReadNumber(request.objectInstance),
});

/**
 * What the main window asks of the virtual devices. The configuration checks and changes first; then the running devices are
 * brought in line.
 */
export class VirtualDeviceRequests {
    constructor(
        private readonly configuration: BrindorConfiguration,
        private readonly virtual: VirtualDeviceParts,
        private readonly selfTests: SelfTests,
    ) {}

    /** Only a question to the network takes its time. */
    CarryOut(request: VirtualDeviceRequest): Outcome | Promise<Outcome> {
        const { action } = request;
        // The own-property test keeps an action such as 'toString' from finding a function
        // inherited from Object.prototype; it is refused like any other unknown action.
        const handler = Object.hasOwn(this.handlers, action) ? this.handlers[action] : undefined;
        return handler?.(request) ?? refused(`Unknown virtual device request: ${action ?? 'none'}`);
    }

    /**
     * Typed as a Record over the action type, so a new action doesn't compile until it has a
     * handler here. The arrow functions keep `this` when CarryOut takes them out of the table and
     * calls them on their own.
     */
    private readonly handlers: Record<VirtualDeviceRequest['action'], Handler> = {
        add: ({ instance, name, template }) =>
            this.changed(
                this.configuration.virtualDevices.AddVirtualDevice({ instance: ReadNumber(instance), name, template }),
                device => {
                    // The device is in the configuration by now, so a problem with starting it is
                    // passed on as a warning beside ok: true, together with the new id. Refusing
                    // here would suggest that nothing had been added.
                    const warning = this.virtual.manager.StartDevice(device);
                    return done({ deviceId: device.id, ...(warning && { warning }) });
                },
            ),

        // The order matters: renumbering can still be refused, so it precedes the steps that touch
        // lists, other devices or the running state.
        update: ({ id, instance, name, password }) => {
            const { virtualDevices } = this.configuration;
            const change = { instance: ReadNumber(instance), name: textOf(name), password: textOf(password) };
            return this.changed(virtualDevices.UpdateVirtualDevice(id, change), ({ device, previousInstance, takeBack }) => {
                const { manager, objects, probe } = this.virtual;
                // A device that is renumbered for this run stays so until it is given another instance.
                const isRenumbered = device.instance !== previousInstance;
                const problem = isRenumbered ? manager.RenumberDevice(device) : undefined;
                if (problem) {
                    // Called before the rename and the rebuilds, so a refused renumbering has not
                    // reached any of them.
                    takeBack();
                    return refused(problem);
                }
                manager.RenameDevice(device);
                // With an unchanged instance the name is all that is passed on to the manager; the
                // steps below serve a new instance.
                if (!isRenumbered) return done();
                objects.RebuildOwnLists(device);
                // Where another device on the network has the old instance too, alarms to it are rather meant for that one.
                const followers = probe.HasHeard(previousInstance)
                    ? []
                    : virtualDevices.FollowInstance(previousInstance, device.instance);
                // Going from 1001 to 1002, the devices that FollowInstance(1001, 1002) answers get
                // their Notification Classes rebuilt. If the probe has heard 1001 on the network,
                // the list is empty and the other devices stay as they are.
                for (const other of followers) objects.RebuildNotificationClasses(other);
                // An instance that had left the network may have been all that kept it from running.
                const warning = device.enabled ? manager.StartDevice(device) : undefined;
                // A failed start doesn't undo the renumbering: the outcome is still ok and carries
                // the problem as a warning. A disabled device isn't started, so it gives none.
                return done({ ...(warning && { warning }) });
            });
        },

        // Unlike adding, a start that fails is refused with the manager's problem. The enabled
        // setting has been changed before that, and this handler doesn't set it back.
        start: ({ id }) =>
            this.changed(this.configuration.virtualDevices.SetVirtualDeviceEnabled(id, true), device =>
                unless(this.virtual.manager.StartDevice(device)),
            ),

        stop: ({ id }) =>
            this.changed(this.configuration.virtualDevices.SetVirtualDeviceEnabled(id, false), device => {
                this.virtual.manager.StopDevice(device);
                return done();
            }),

        // The device is looked up first because stopping it needs its record. It is stopped and
        // its self-test forgotten before the configuration drops it.
        remove: ({ id }) =>
            this.withDevice(id, device => {
                this.virtual.manager.StopDevice(device);
                this.selfTests.Forget(device.id);
                return this.changed(this.configuration.virtualDevices.RemoveVirtualDevice(id), () => done());
            }),

        resetClock: ({ id }) =>
            this.withDevice(id, device => {
                // Clocks are addressed by the instance in the stack, which can differ from the
                // configured one for a device renumbered during this run. If there is no such
                // instance, there is no clock to reset and the request still succeeds.
                const instance = this.virtual.manager.InstanceInStack(device);
                if (instance !== undefined) this.virtual.clocks.ResetClock(instance);
                return done();
            }),

        addObject: request =>
            this.withDevice(request.id, device => {
                const added = this.configuration.virtualObjects.AddObjectToVirtualDevice(device.id, {
                    ...ObjectOptions(request),
                    ...objectOf(request),
                });
                // The follow-up uses the type and instance that come back with the result, not
                // those of the request, because the request may have come without a readable
                // instance.
                return this.changed(added, ({ objectType, objectInstance, properties }) => {
                    this.virtual.objects.AddObjectToRunningDevice(device, objectType, objectInstance, properties);
                    return done();
                });
            }),

        updateObject: request =>
            this.withDevice(request.id, device => {
                // NaN takes the place of an instance that is absent or unreadable. It equals no
                // number, whereas a default of 0 would name a real object.
                const { objectType, objectInstance = NaN } = objectOf(request);
                const { virtualObjects } = this.configuration;
                const options = ObjectOptions(request);
                return this.changed(
                    virtualObjects.UpdateObjectOnVirtualDevice(device.id, objectType, objectInstance, options),
                    updated => {
                        this.virtual.objects.UpdateObjectOnRunningDevice(device, objectType, objectInstance, updated);
                        return done();
                    },
                );
            }),

        removeObject: request =>
            this.withDevice(request.id, device => {
                // As with an update, the running device is touched only once the configuration has
                // accepted the removal, and with the same type and instance.
                const { objectType, objectInstance = NaN } = objectOf(request);
                const removed = this.configuration.virtualObjects.RemoveObjectFromVirtualDevice(
                    device.id,
                    objectType,
                    objectInstance,
                );
                return this.changed(removed, () => {
                    this.virtual.objects.RemoveObjectFromRunningDevice(device, objectType, objectInstance);
                    return done();
                });
            }),

        describeObjectTypes: () => done({ objectTypes: DescribeCreatableTypes() }),

        previewSimulation: ({ id, objectType, simulation, properties }) => {
            const type = textOf(objectType) ?? '';
            // `changed` serves for its branching here: this handler stores nothing, it refuses a
            // simulation that fails the check and previews the checked one.
            return this.changed(CheckSimulation(type, simulation), checked => {
                // Looked up without `withDevice`, so an id that matches no device doesn't refuse
                // the preview; the lookup of other values is then handed no device.
                const device = this.configuration.virtualDevices.FindVirtualDevice(id);
                const preview = Preview(checked, {
                    objectType: type,
                    properties: (isRecord(properties) ? properties : {}) as ObjectEntry,
                    lookup: source => this.virtual.configuredValue(source, device),
                });
                return done({ preview, remoteSources: this.virtual.remoteSources.StatusesOf(checked) });
            });
        },

        checkInstance: async ({ instance }) => {
            const wanted = ReadNumber(instance);
            // The test for undefined comes first, so ValidateDeviceInstance gets a number. 4194303
            // is outside the range because BACnet reserves it as the wildcard instance of a
            // Device.
            if (wanted === undefined || ValidateDeviceInstance(wanted) !== null)
                return refused('Device instance must be a whole number from 0 to 4194302.');
            const { probe, network } = this.virtual;
            const options = { sendWhoIs: network.SendWhoIsForInstance };
            return done({ instanceCheck: await probe.ProbeDeviceInstance(wanted, options) });
        },

        selfTest: ({ id, objectInstance }) =>
            this.withDevice(id, device => unless(this.selfTests.StartSelfTest(device, ReadNumber(objectInstance)))),

        setNetworkNumber: ({ networkNumber }) =>
            this.changed(this.configuration.virtualDevices.SetVirtualNetworkNumber(ReadNumber(networkNumber)), number => {
                // The stack keeps the number it has, so a different one needs a restart. With 5 in
                // the stack and 7 requested the answer is true; with 7 in both, or with null for
                // the stack, it is false.
                const inStack = this.virtual.network.NetworkNumberInStack();
                return done({ restartRequired: inStack !== null && inStack !== number });
            }),
    };

    /**
     * The follow-up runs on success alone, so a refused change leaves the running devices as they
     * were.
     */
    private changed<T>(result: ChangeResult<T>, follow: (value: T) => Outcome): Outcome {
        return result.ok ? follow(result.value) : refused(result.error);
    }

    /**
     * The work must give its outcome at once: a handler that awaits something, as checkInstance
     * does, can't go through here.
     */
    private withDevice(id: unknown, work: (device: VirtualDeviceConfiguration) => Outcome): Outcome {
        const device = this.configuration.virtualDevices.FindVirtualDevice(id);
        return device ? work(device) : refused('No such virtual device.');
    }
}
