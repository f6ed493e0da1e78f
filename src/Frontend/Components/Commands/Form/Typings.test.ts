/*
 * Checks which option of a combobox a typed text picks, by comparing the label of the best match
 * with the expected one. The device, object type and property options are taken from mounted
 * components, the device list from a tree filled here; the units come from the enumeration itself.
 * Each table maps typings, joined by a comma and a space, to one label, and an empty label says
 * that nothing may be picked.
 */
import { mount } from '@vue/test-utils';
import { expect, it, onTestFinished } from 'vitest';
import type { Option } from '../../../../PageCommon/Kit';
import { FittingOptions } from '../../../../PageCommon/Kit/OptionNames';
import { deviceTree } from '../../../stores/DeviceTreeDatabase';
import { NO_TARGET } from '../Pages/PropertyTarget';
import PropertyTargetFields from '../Pages/PropertyTargetFields.vue';
import DevicePicker from './DevicePicker.vue';
import { GetEnumerationOptions } from './FieldPresentation';

/**
 * The names are close to each other on purpose of the tables below: "AHU 1" also ends "Copy of AHU
 * 1", `VAV-0014` and `VAV-0114` differ in one digit, and so do rooms 3.01 and 3.10 in their order.
 * Device 120 has no name and is listed by its number alone. Integer keys are walked in ascending
 * order, so device 12 comes first.
 */
const DEVICES = {
    12: 'Boiler  [east]',
    120: '',
    1001: 'AHU 1',
    1002: 'Copy of AHU 1',
    1003: 'AHU 21',
    1004: 'AHU 3A',
    1005: 'AHU_4',
    1006: 'RTU 1-2',
    1010: 'VAV-0014',
    1011: 'VAV-0114',
    1101: 'Room 3.01',
    1102: 'Room 3.10',
    1104: 'RM101-Temp',
    1301: '2.OG AHU',
    1302: '3.OG Lüftung Süd',
    1401: 'ChillerPlant1',
    1402: 'Chiller Plant 2',
    1501: 'Котельная 1',
    1601: 'Boiler 2 (old)',
};

type Options = readonly Option<unknown>[];
/**
 * Comboboxes are found by component name and come in the order of the page. For a property target,
 * index 0 is the object types and index 1 the properties.
 */
const listsOf = (page: Pick<ReturnType<typeof mount>, 'findAllComponents'>) =>
    page.findAllComponents({ name: 'KitCombobox' }).map(list => (list.props() as { options: Options }).options);

/**
 * Has to be called while a test runs, because it registers a cleanup with that test; the table
 * therefore holds the function and not its result.
 */
function devices(): Options {
    // The tree is shared by the whole module, so devices left in it would show up in later lists.
    onTestFinished(() => deviceTree.Clear());
    const keys = Object.entries(DEVICES).map(([instance, name]) => {
        const key = `/IP/10.91.0.${Number(instance) % 250}:47808/0//${instance}`;
        deviceTree.InsertObject(key, 8, instance);
        deviceTree.UpdateName(key, 8, instance, name);
        return key;
    });
    // The picker needs a chosen device to mount; the first key serves, and the options of its
    // first combobox are the result.
    return listsOf(mount(DevicePicker, { props: { modelValue: keys[0]!, form: {} } }))[0]!;
}

/** Object types and properties. */
const listsFor = (objectType: string) =>
    listsOf(mount(PropertyTargetFields, { props: { modelValue: { ...NO_TARGET, objectType } } }));

/** What Enter takes after each typing; the empty text is none. */
it.each<[string, () => Options, Record<string, string>]>([
    [
        'devices',
        devices,
        {
            '1001, 1001 - ahu 1, ahu 1, ahu1, AHU-1, ahu 01': '1001 - AHU 1',
            'copy, copy of a, of ahu 1': '1002 - Copy of AHU 1',
            'ahu 21': '1003 - AHU 21',
            'ahu 3a': '1004 - AHU 3A',
            'ahu 4, ahu4': '1005 - AHU_4',
            'rtu, rtu 1-2, rtu 1 2': '1006 - RTU 1-2',
            'vav 14, vav14, vav 0014, va 14': '1010 - VAV-0014',
            'room 3.01': '1101 - Room 3.01',
            'rm101, rm 101, rm101-t': '1104 - RM101-Temp',
            '2.og, 2.og ahu, 2 og': '1301 - 2.OG AHU',
            'süd, lüft, 3.og': '1302 - 3.OG Lüftung Süd',
            'chillerplant1, chiller plant 1': '1401 - ChillerPlant1',
            'котел, котельная 1': '1501 - Котельная 1',
            '12, boiler [east], 10.91.0.12': '12 - Boiler  [east]',
            '120': '120',
            'none: enter an address': 'None: enter an address',
            // Another number than is there, or half of one.
            'ahu 2, ahu 3, ahu 5, a 2, rtu 1, rtu 1-, rtu 2, vav 1, vav 4, room 3, room 3.1, room 3.2, rm 10, 1.og, котельная 2':
                '',
            // Several fit, or no name does.
            'ahu, boiler, chiller, plant, room, o, 1, 10, 100, 3.01, 0014, 10.91.0.1, 47808, -, none, enter, address': '',
        },
    ],
    [
        'object types',
        () => listsFor('')[0]!,
        {
            'analog i, 0': 'Analog Input (0)',
            'analog o, ana out, 1': 'Analog Output (1)',
            'binary v, binary value': 'Binary Value (5)',
            'multi v, multi-state v': 'Multi-state Value (19)',
            'trend log': 'Trend Log (20)',
            dev: 'Device (8)',
            'av, AV': 'Analog Value (2)',
            ave: 'Averaging (18)',
            bi: 'Binary Input (3)',
            msv: 'Multi-state Value (19)',
            'd, a, analog, binary, value, input, analog input 3, 999': '',
        },
    ],
    [
        'properties of an analog value',
        () => listsFor('2')[1]!,
        {
            'pres, pres val, present value, 85': 'Present Value (85)',
            'max pres, max': 'Max Pres Value (65)',
            'high l': 'High Limit (45)',
            'out of, service': 'Out Of Service (81)',
            'prio, priority array': 'Priority Array (87)',
            priority: 'Priority (86)',
            'cov, increment': 'COV Increment (22)',
            setpoint: 'Setpoint (108)',
            'value, name, time, rel': '',
        },
    ],
    ['properties of no type yet', () => listsFor('')[1]!, { 'pres val': 'Present Value (85)', 'pres, max, prio': '' }],
    [
        'units',
        () => GetEnumerationOptions('BACnetEngineeringUnits'),
        {
            'degrees celsius, 62': 'Degrees Celsius (62)',
            percent: 'Percent (98)',
            'percent rel, humidity': 'Percent Relative Humidity (29)',
            'kilowatt hours': 'Kilowatt Hours (19)',
            'liters per s': 'Liters Per Second (87)',
            'deg, degrees c, kilo, volt': '',
        },
    ],
])('takes what was meant: %s', (_, list, expected) => {
    const options = list();
    // One key holds several typings, so a typing can't contain a comma followed by a space itself.
    // "ahu 4, ahu4" becomes two pairs with the same expected label.
    const typings = Object.entries(expected).flatMap(([label, taken]) => label.split(', ').map(text => [text, taken]));
    // No best match becomes the empty text, the same sign that the tables use.
    const taken = typings.map(([text = '']) => [text, FittingOptions(options, text).best?.label ?? '']);
    // Comparing everything as one object puts each typing that went wrong into a single
    // difference, where a check per typing would stop at the first.
    expect(Object.fromEntries(taken)).toEqual(Object.fromEntries(typings));
});
