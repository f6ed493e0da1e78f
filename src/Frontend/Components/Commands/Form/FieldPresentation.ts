import { ObjectTypeDefinesProperty } from '../../../../Common/ObjectTypeProperties';
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import type { FieldWidth, Option } from '../../../../PageCommon/Kit';
import { BACnetEnumerations } from '../../../bridge';
import type { CommandForm, FieldDefinition } from '../../../Common/Commands';
import { FormatDestination } from '../../../Common/Wording/BasicLabels';
import { FormatBACnetName } from '../../../Common/Wording/BACnetName';
import { TypedAbbreviations } from '../../../Common/Wording/TreeNames';
import { textOf } from '../../../Common/Wording/Words';
import { LocalDeviceInstances } from '../../../stores/Brindor';
import { deviceTree } from '../../../stores/DeviceTreeDatabase';
import { GetDiscoveredDevices, GetDiscoveredObjects } from '../../../stores/Discovered';
import { DestinationKeyOf } from '../Pages/PageDestination';

export const NumberedOption = (number: number | string, name: string): Option<string> => ({
    value: String(number),
    label: `${FormatBACnetName(name)} (${number})`,
});

const PROPERTIES = 'BACnetPropertyIdentifier';
const OBJECT_TYPES = 'BACnetObjectType';

/** Kept, as a list of 256 rows asks for the same 500 names in every row. */
const enumerationOptions = new WeakMap<object, Option<string>[]>();

export function GetEnumerationOptions(enumName: string): Option<string>[] {
    const names = BACnetEnumerations.GetEnumerationObjectByName(enumName) || {};
    const optionOf = ([number, name]: [string, string]): Option<string> => ({
        ...NumberedOption(number, name),
        ...(enumName === OBJECT_TYPES && { names: TypedAbbreviations(name) }),
    });
    const options = enumerationOptions.get(names) ?? Object.entries(names).map(optionOf);
    enumerationOptions.set(names, options);
    return options;
}

const optionsByType = new WeakMap<object, Map<string, Option<string>[]>>();

/** The properties as choices, of which those of the object type are the likely ones. */
export function GetPropertyOptions(objectType: unknown): Option<string>[] {
    const properties = GetEnumerationOptions(PROPERTIES);
    const type = textOf(objectType);
    const known = optionsByType.get(properties) ?? new Map<string, Option<string>[]>();
    const options =
        known.get(type) ?? properties.map(option => ({ ...option, isLikely: ObjectTypeDefinesProperty(type, option.value) }));
    optionsByType.set(properties, known.set(type, options));
    return options;
}

let listed: { revision: number; devices: (Option<string> & { networkType: string; isRouted: boolean })[] } | undefined;

/** The tree's devices as choices. Every page shows the same thousands, so they are listed again only after a change. */
export function ListedDevices() {
    const revision = deviceTree.revision.value;
    if (listed?.revision === revision) return listed.devices;
    const devices = GetDiscoveredDevices().map(device => ({
        value: device.networkKey,
        label: device.name,
        // By a hub the connection is the same for all of them.
        note:
            FormatDestination(device.destinationNetwork, device.destinationAddress) ||
            device.destinationAddress ||
            device.connectionString,
        networkType: device.networkType,
        isRouted: device.destinationNetwork > 0,
    }));
    listed = { revision, devices };
    return devices;
}

/** The type of the object whose property a field asks for, as far as the form, or a row of a list, has one. */
export function ObjectTypeFor({ enumName, key }: FieldDefinition, form: CommandForm): unknown {
    if (enumName !== PROPERTIES) return undefined;
    return key === 'refPropertyIdentifier' ? form.refObjectType : (form.objectType ?? form.monitoredObjectType);
}

export function GetFieldOptions(field: FieldDefinition, form: CommandForm): readonly Option<unknown>[] {
    const { optionsSource, enumName, options, min, max } = field;
    if (optionsSource === 'localDeviceInstances') {
        return LocalDeviceInstances.value.map((value, at) => ({
            value,
            label: `${value} (${at === 0 ? 'this Brindor' : 'virtual device'})`,
        }));
    }
    if (optionsSource === 'discoveredFileObjects') {
        const files = GetDiscoveredObjects(DestinationKeyOf(form) ?? '', OBJECT_TYPE.FILE);
        return files.map(({ instance, name }) => ({ value: instance, label: name }));
    }
    if (enumName === PROPERTIES) return GetPropertyOptions(ObjectTypeFor(field, form));
    if (enumName)
        return GetEnumerationOptions(enumName).filter(({ value }) => +value >= (min ?? 0) && +value <= (max ?? Infinity));
    return options.map(option => (typeof option === 'object' ? option : { value: option, label: String(option) }));
}

/** A number that fits gets a short entry. None: the ordinary width. */
export function GetFieldWidth({ key, inputType, max }: FieldDefinition): FieldWidth | undefined {
    if (inputType === 'number') return max != null && String(max).length <= 10 ? 'short' : undefined;
    return key !== 'connectionString' && ['text', 'select'].includes(inputType) ? 'long' : undefined;
}
