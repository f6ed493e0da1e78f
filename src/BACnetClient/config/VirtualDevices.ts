/*
 * Keeps the list of saved virtual devices and the number of their network, working on the live
 * configuration that it asks for at each use. Requests are checked in full before the first write,
 * and each change is reported through one callback, with a device id when that device's objects
 * may differ. Renumbering, restoring and following another device's instance also touch the
 * references between objects, so these have to move together with the instance. Changes that a
 * running device may refuse hand back what is needed to undo them.
 */
import { VENDOR_IDENTIFIER } from '../../Common/BuildSettings';
import { ValidateDeviceInstance } from '../../Common/Records/BrindorState';
import { FindDeviceTemplate } from '../hosted/objects/DeviceTemplates';
import { NameTaken, ObjectNameInUse, ReplaceContents, type ObjectDatabase } from '../hosted/objects/ObjectDatabase';
import { Done, Fail, type ChangeResult } from './ChangeResult';
import {
    NewDeviceId,
    NormalizeVirtualDevice,
    type BrindorConfigurationData,
    type VirtualDeviceConfiguration,
} from './ConfigurationFile';
import { AddressTemplateAlarms, RedirectAlarms, RenumberReferences } from './InstanceReferences';
import { CheckRestoredObjects } from './RestoreImage';
import { MakePasswordDigest, MAX_PASSWORD_LENGTH, type PasswordDigest } from './VirtualDevicePassword';

/**
 * A block of 100 numbers for each vendor: identifier 12 would give 1200 to 1299.
 */
export const VIRTUAL_NETWORK_SUGGESTED_FIRST = VENDOR_IDENTIFIER * 100;
export const VIRTUAL_NETWORK_SUGGESTED_LAST = VIRTUAL_NETWORK_SUGGESTED_FIRST + 99;
/**
 * In BACnet 65535 addresses all networks at once, so a single one can't have it.
 */
const HIGHEST_NETWORK = 65534;

const NO_SUCH_DEVICE = 'No such virtual device.';

/**
 * Still unchecked input: adding the device tests the instance and finds substitutes for a missing
 * name or template.
 */
interface AddRequest {
    instance: unknown;
    name?: unknown;
    template?: unknown;
}

/**
 * A field that is left out keeps its present value.
 */
interface DeviceChange {
    instance?: number | undefined;
    name?: string | undefined;
    /** Empty for none. */
    password?: string | undefined;
}

/**
 * The digest must be stated even when there is none, because undefined takes the password off.
 */
interface DeviceIdentity {
    instance: number;
    name: string;
    passwordDigest: PasswordDigest | undefined;
}

interface DeviceUpdate {
    device: VirtualDeviceConfiguration;
    previousInstance: number;
    /** For when the running device can't follow. */
    takeBack: () => void;
}

/** Of a device that the user hasn't named. */
function GivenName(template: string, instance: number): string | undefined {
    // An unknown template gives undefined, which no name equals, so such a device never counts as
    // having a given name.
    const label = FindDeviceTemplate(template)?.label;
    return label && `${label} ${instance}`;
}

/** The saved virtual devices. Whoever changes one brings the running device in line afterwards: nothing here calls the stack. */
export class VirtualDevices {
    constructor(
        private readonly current: () => BrindorConfigurationData,
        /** With the id of the device whose objects have changed. */
        private readonly changed: (id?: string) => void,
    ) {}

    /** The live records, as with all that is answered here. */
    List = (): VirtualDeviceConfiguration[] => this.current().simulation.devices;
    FindVirtualDevice = (id: unknown) => this.List().find(device => device.id === id);

    /** Drawn when the first device starts, and the same from then on. */
    EnsureVirtualNetworkNumber(random: () => number = Math.random): number {
        // Both ends can be drawn: 0 gives the first number, 0.37 adds 37 and 0.999 adds 99. The
        // drawn value must stay below 1.
        const { simulation } = this.current();
        if (simulation.networkNumber === null) {
            const span = VIRTUAL_NETWORK_SUGGESTED_LAST - VIRTUAL_NETWORK_SUGGESTED_FIRST + 1;
            simulation.networkNumber = VIRTUAL_NETWORK_SUGGESTED_FIRST + Math.floor(random() * span);
            this.changed();
        }
        return simulation.networkNumber;
    }

    /** Whether routers may know this number from us. */
    HasAnnounced = (number: number | null): boolean =>
        number !== null && this.current().simulation.announcedNetworkNumber === number;

    /**
     * One number is remembered, the latest. Noting it again changes nothing and reports nothing.
     */
    NoteAnnounced(number: number | null): void {
        if (number === null || this.HasAnnounced(number)) return;
        this.current().simulation.announcedNetworkNumber = number;
        this.changed();
    }

    /**
     * The announced number stays as it was, so a different new one counts as not announced until
     * it is noted.
     */
    SetVirtualNetworkNumber(number: number | undefined): ChangeResult<number> {
        if (number === undefined || !Number.isInteger(number) || number < 1 || number > HIGHEST_NETWORK)
            return Fail(`The network number must be between 1 and ${HIGHEST_NETWORK}.`);
        this.current().simulation.networkNumber = number;
        this.changed();
        return Done(number);
    }

    AddVirtualDevice({ instance, name, template: key }: AddRequest): ChangeResult<VirtualDeviceConfiguration> {
        // The order matters: the cast to a number holds only once the validation has passed.
        const problem = ValidateDeviceInstance(instance) ?? this.InstanceTaken(instance as number);
        if (problem) return Fail(problem);
        const template = FindDeviceTemplate(String(key || 'empty'));
        if (!template) return Fail(`Unknown template: ${String(key)}`);
        // A blank name becomes the template's label with the instance. The template was found
        // above, so that name exists.
        const device: VirtualDeviceConfiguration = {
            id: NewDeviceId(),
            instance: instance as number,
            name: (typeof name === 'string' && name.trim()) || GivenName(template.key, instance as number)!,
            enabled: true,
            template: template.key,
            hasSampleSimulations: true,
            objects: template.objects({ brindorInstance: this.current().brindor.instance }),
        };
        // Only this device is searched: its name must not clash with an object that the template
        // brings along.
        if (ObjectNameInUse(device, device.name)) return Fail(NameTaken(device.name));
        NormalizeVirtualDevice(device);
        this.List().push(device);
        this.changed(device.id);
        return Done(device);
    }

    UpdateVirtualDevice(id: unknown, { instance, name, password }: DeviceChange): ChangeResult<DeviceUpdate> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail(NO_SUCH_DEVICE);
        // Without a name in the request the present one goes on, and then it also passes for
        // unchanged below.
        const typed = name?.trim() ?? device.name;
        // A name made from the template follows the instance: "Empty 12" moved to 15 becomes
        // "Empty 15". A name that the user chose stays, and so does one typed in this request.
        const isGiven = typed === device.name && typed === GivenName(device.template, device.instance);
        const newName = (isGiven && GivenName(device.template, instance ?? device.instance)) || typed;
        const isTaken = newName !== device.name && ObjectNameInUse(device, newName, 'device', device.instance);
        const problem =
            (instance !== undefined && instance !== device.instance
                ? (ValidateDeviceInstance(instance) ?? this.InstanceTaken(instance, device.id))
                : undefined) ??
            (typed === '' ? "The name can't be empty." : undefined) ??
            (isTaken ? NameTaken(newName) : undefined) ??
            (password !== undefined && password.length > MAX_PASSWORD_LENGTH
                ? `The password can be at most ${MAX_PASSWORD_LENGTH} characters.`
                : undefined);
        if (problem) return Fail(problem);
        // Taken before anything is written. The digest needs no copy, since a new password
        // replaces the object instead of editing it.
        const previous = { instance: device.instance, name: device.name, passwordDigest: device.passwordDigest };
        const isRenumbered = instance !== undefined && instance !== device.instance;
        // Needs the old instance, so it runs before the device gets the new one. It answers the
        // function that reverts it.
        const putReferencesBack = isRenumbered ? RenumberReferences(device.objects, device.instance, instance) : undefined;
        // No password in the request keeps the digest, an empty one removes it, and any other is
        // hashed with a new salt.
        this.identify(device, {
            instance: instance ?? device.instance,
            name: newName,
            passwordDigest: password === undefined ? device.passwordDigest : password ? MakePasswordDigest(password) : undefined,
        });
        // The references go first because identifying the device reports the change, and by then
        // all of it has to be back.
        const takeBack = () => {
            putReferencesBack?.();
            this.identify(device, previous);
        };
        return Done({ device, previousInstance: previous.instance, takeBack });
    }

    SetVirtualDeviceEnabled(id: unknown, enabled: boolean): ChangeResult<VirtualDeviceConfiguration> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail(NO_SUCH_DEVICE);
        device.enabled = enabled;
        this.changed();
        return Done(device);
    }

    RemoveVirtualDevice(id: unknown): ChangeResult<VirtualDeviceConfiguration> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail(NO_SUCH_DEVICE);
        // The record leaves the list but stays whole, so the caller can still tell from it which
        // device to stop.
        this.List().splice(this.List().indexOf(device), 1);
        this.changed();
        return Done(device);
    }

    /** The device keeps its instance and its name, whatever the image holds. `before` is a copy. */
    RestoreVirtualDeviceObjects(id: unknown, image: unknown): ChangeResult<{ before: ObjectDatabase; after: ObjectDatabase }> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail(NO_SUCH_DEVICE);
        // Works on a checked copy, so a refused image leaves the device untouched and an accepted
        // one isn't altered for the caller.
        const checked = CheckRestoredObjects(image);
        if (!checked.ok) return checked;
        const before = structuredClone(device.objects);
        // The Device object is set apart because its key is the instance it had in the image,
        // which may differ from ours.
        const { device: own, ...objects } = checked.value;
        const [restored] = Object.entries(own ?? {});
        // An image of device 500 restored to device 700 has its references to 500 turned to 700.
        // `objects` shares its tables with the checked value, so it sees this too. An image
        // without a Device object skips this and keeps the present one.
        if (restored) RenumberReferences(checked.value, Number(restored[0]), device.instance);
        ReplaceContents(device.objects, {
            device: restored ? { [device.instance]: restored[1] } : (before.device ?? {}),
            ...objects,
        });
        NormalizeVirtualDevice(device);
        this.changed(device.id);
        return Done({ before, after: device.objects });
    }

    /**
     * Undoes a restore with its `before`. The table object stays the same, so the device needn't
     * be looked up again.
     */
    PutObjectsBack({ id, objects }: VirtualDeviceConfiguration, before: ObjectDatabase): void {
        ReplaceContents(objects, before);
        this.changed(id);
    }

    /**
     * Alarms to one of our devices go on to its new instance, or begin to go to the Brindor device that had none before. Answers the
     * devices whose Notification Classes changed.
     */
    FollowInstance(before: number | null, now: number): VirtualDeviceConfiguration[] {
        // The filter does the work as well: each device is altered while it is tested, and those
        // with a change remain.
        const devices = this.List().filter(device =>
            before === null ? AddressTemplateAlarms(device, now) : RedirectAlarms(device.objects, before, now),
        );
        for (const { id } of devices) this.changed(id);
        return devices;
    }

    /**
     * Instance, name and password go in together and are reported once. Without a digest the key
     * is deleted, and requests then pass with any password or none.
     */
    private identify(device: VirtualDeviceConfiguration, { passwordDigest, ...names }: DeviceIdentity): void {
        Object.assign(device, names);
        if (passwordDigest) device.passwordDigest = passwordDigest;
        else delete device.passwordDigest;
        NormalizeVirtualDevice(device);
        this.changed(device.id);
    }

    /**
     * `exceptId` lets a device keep its own instance. Without it, every saved device counts,
     * including disabled ones.
     */
    private InstanceTaken(instance: number, exceptId?: string): string | undefined {
        if (instance === this.current().brindor.instance) return `Instance ${instance} is the Brindor's own device.`;
        const other = this.List().find(device => device.instance === instance && device.id !== exceptId);
        return other && `Virtual device "${other.name}" already uses instance ${instance}.`;
    }
}
