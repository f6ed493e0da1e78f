/*
 * Writes the objects of all devices as semicolon-separated text: nine header lines, then one line
 * for each object, sorted by device instance, type and object instance. The key name depends on
 * the names already given out, so it is built apart with a set that lasts for one report. The
 * other cells come from a table that pairs each header with a function of the object. Every row,
 * header lines included, is cleaned and filled up to the full width by the same function.
 */
import { InQuotes, NeutralizeSpreadsheetFormula, type CsvValue } from '../Common/Csv';
import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import { NumberOf, ValueMember } from '../Common/Packet';
import { OBJECT_TYPE } from '../Enumerations/Identifiers';
import { DEVICE_FOLDER_DEFAULTS, JoinLines, PRODUCT_NAME, type ReportContext, type ReportGenerator } from './ReportContext';
import { ByTypeAndInstance, type ReportData, type ReportEntry } from './ReportData';
import { extractStringValue, LettersAndDigits, PROPERTY_IDS } from './ValueText';

const EDE_LAYOUT_VERSION = '2.3';
const MAX_KEY_NAME = 64;
/**
 * Counts the key name too, so it covers the columns with index 0 to 4.
 */
const MANDATORY_COLUMNS = 5;
/**
 * The settable column goes by object type alone, not by anything read from the device.
 */
const WRITABLE_OBJECT_TYPES = new Set<number>([
    OBJECT_TYPE.ANALOG_OUTPUT,
    OBJECT_TYPE.ANALOG_VALUE,
    OBJECT_TYPE.BINARY_OUTPUT,
    OBJECT_TYPE.BINARY_VALUE,
    OBJECT_TYPE.MULTI_STATE_OUTPUT,
    OBJECT_TYPE.MULTI_STATE_VALUE,
]);

type Cell = (object: ReportEntry) => CsvValue;

const textOf =
    (propertyId: number): Cell =>
    ({ properties }) =>
        extractStringValue(properties, propertyId);

const flag = (isSet: boolean) => (isSet ? 'Y' : 'N');

/**
 * A refused property has an entry without PropertyValue and gives N. The wrapper is tested, not
 * the number in it.
 */
const hasCovSupport: Cell = ({ properties }) =>
    flag([PROPERTY_IDS.covIncrement, PROPERTY_IDS.clientCovIncrement].some(id => properties[id]?.PropertyValue));

/**
 * The number goes first, such as 62 for degrees Celsius; the text is used only where no number can
 * be had.
 */
const extractUnitCode: Cell = ({ properties }) =>
    NumberOf(ValueMember(properties[PROPERTY_IDS.units]?.PropertyValue)?.node) ??
    extractStringValue(properties, PROPERTY_IDS.units);

const buildVendorSpecificAddress: Cell = ({ device }) =>
    `${device.physicalLayer}|${device.connectionString}|NET${device.destinationNetwork}` +
    (device.destinationAddress && `|ADDR${device.destinationAddress}`);

/** All columns after the key name. */
const COLUMNS: [header: string, cell: Cell][] = [
    ['device obj.-instance', object => object.device.deviceInstance],
    ['object-name', textOf(PROPERTY_IDS.objectName)],
    ['object-type', object => object.objectType],
    ['object-instance', object => object.objectInstance],
    ['description', textOf(PROPERTY_IDS.description)],
    ['present-value-default', textOf(PROPERTY_IDS.presentValue)],
    ['min-present-value', textOf(PROPERTY_IDS.minPresValue)],
    ['max-present-value', textOf(PROPERTY_IDS.maxPresValue)],
    ['settable', object => flag(WRITABLE_OBJECT_TYPES.has(object.objectType))],
    ['supports COV', hasCovSupport],
    ['hi-limit', textOf(PROPERTY_IDS.highLimit)],
    ['low-limit', textOf(PROPERTY_IDS.lowLimit)],
    ['state-text-reference', textOf(PROPERTY_IDS.stateText)],
    ['unit-code', extractUnitCode],
    ['vendor-specific-address', buildVendorSpecificAddress],
    ['notification-class', textOf(PROPERTY_IDS.notificationClass)],
];
const COLUMN_HEADERS = ['# keyname', ...COLUMNS.map(([header]) => header)];

/** A spreadsheet takes away the quotes that a field begins with, and would run a formula inside them. Some take commas for separators too. */
function sanitizeValue(value: CsvValue): string {
    // Separators and line breaks go before the formula check, so that it sees the field as it will
    // be written: "x;=1+1" is checked as "x,=1+1". Null and undefined become an empty field.
    const oneField = String(value ?? '')
        .replace(/[\r\n]/g, ' ')
        .replaceAll(';', ',')
        .trim();
    const safe = NeutralizeSpreadsheetFormula(oneField);
    // The pattern means a quote at the start or a comma anywhere.
    return /^"|,/.test(safe) ? InQuotes(safe) : safe;
}

/** Every line has all fields. */
const joinRow = (values: CsvValue[]) => COLUMN_HEADERS.map((_, index) => sanitizeValue(values[index])).join(';');

function buildDeviceLabel({ deviceInfo }: ReportContext): string {
    if (!deviceInfo) return `${PRODUCT_NAME} Device`;
    // A name that is still the folder default says nothing and is dropped; the device instance
    // stays in either case.
    const names = (['vendorName', 'deviceName'] as const).filter(name => deviceInfo[name] !== DEVICE_FOLDER_DEFAULTS[name]);
    return [...names.map(name => deviceInfo[name]), `Device ${deviceInfo.deviceInstance}`].join(' - ');
}

function buildHeaderLines(context: ReportContext): string[] {
    const application = `${PRODUCT_NAME} v${context.version}`;
    // Most of these rows have one or two cells; joinRow adds the empty rest.
    return [
        ['# Engineering-Data-Exchange - B.I.G.-EU'],
        ['PROJECT_NAME', buildDeviceLabel(context)],
        ['VERSION_OF_REFERENCEFILE', application],
        ['TIMESTAMP_OF_LAST_CHANGE', context.humanTime],
        ['AUTHOR_OF_LAST_CHANGE', application],
        ['VERSION_OF_LAYOUT', EDE_LAYOUT_VERSION],
        ['EDE_SPEC_VERSION', EDE_LAYOUT_VERSION],
        COLUMN_HEADERS.map((_, index) => (index === 0 ? '#mandatory' : index < MANDATORY_COLUMNS ? 'mandatory' : 'optional')),
        COLUMN_HEADERS,
    ].map(joinRow);
}

/** Engineering tools tell objects apart by it, and little or nothing may be left of a name in another script. */
function buildKeyName(object: ReportEntry, { deviceInfo }: ReportContext, taken: Set<string>): string {
    const device = `Device${object.device.deviceInstance}`;
    // A type without a known name becomes its number, so type 600 with instance 1 gives
    // Object6001.
    const typeName = BACnetEnumerations.GetNameByValue(object.objectType, 'BACnetObjectType') || `Object${object.objectType}`;
    const identifier = LettersAndDigits(`${typeName}${object.objectInstance}`);
    const name = extractStringValue(object.properties, PROPERTY_IDS.objectName) || identifier;
    // The fallback serves only if neither the device's name nor the object's leaves a letter or
    // digit. If just the object's is lost, the key name is the device's part alone.
    const plain = LettersAndDigits((deviceInfo?.deviceName ?? device) + name) || device + typeName;

    // Tries the plain name, then type and instance, then x2, x3 and so on. It ends because the set
    // is finite and each further ending differs.
    for (let attempt = 0; ; attempt++) {
        const ending = attempt === 0 ? '' : attempt === 1 ? identifier : `${identifier}x${attempt}`;
        // The name is shortened, not the ending, which is what makes it unique: a 12-character
        // ending leaves 52 of the 64 characters for the name.
        const keyName = plain.slice(0, Math.max(0, MAX_KEY_NAME - ending.length)) + ending;
        if (taken.has(keyName)) continue;
        taken.add(keyName);
        return keyName;
    }
}

function* generateEdeReport({ devices }: ReportData, context: ReportContext): Generator<string> {
    yield* buildHeaderLines(context);
    const objects = devices.flatMap(device => device.objects);
    // flatMap has made a new array, so sorting it leaves the devices' own lists in their order.
    objects.sort((a, b) => a.device.deviceInstance - b.device.deviceInstance || ByTypeAndInstance(a, b));
    const taken = new Set<string>();
    // Key names are given in this order, so among equal names the first object keeps the plain
    // one.
    for (const object of objects)
        yield joinRow([buildKeyName(object, context, taken), ...COLUMNS.map(([, cell]) => cell(object))]);
}

/** Every object in the Engineering Data Exchange layout, which engineering tools import. */
export const EdeReportGenerator: ReportGenerator = {
    type: 'ede',
    getFileName: () => 'ede.csv',
    generate: (data, context) => JoinLines(generateEdeReport(data, context)),
};
