import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import type { PropertyEntry } from '../Common/Records/Properties';
import { StartCase } from '../Common/TextTransforms';
import { GetHumanReadableTimeFromIso } from '../Common/time';
import { JoinLines, PRODUCT_NAME, type ReportContext, type ReportGenerator } from './ReportContext';
import { IsDeviceObject, type ReportData, type ReportDevice } from './ReportData';
import { extractStringValue, PROPERTY_IDS } from './ValueText';

const { compare } = new Intl.Collator();
const isNumber = (key: string) => /^\d+$/.test(key);

const byRoute = (a: ReportDevice, b: ReportDevice) =>
    compare(a.physicalLayer, b.physicalLayer) ||
    compare(a.connectionString, b.connectionString) ||
    a.destinationNetwork - b.destinationNetwork ||
    a.deviceInstance - b.deviceInstance ||
    compare(a.deviceName, b.deviceName);

function nameIn(table: string, value: number | string, unnamed: string): string {
    const name = BACnetEnumerations.GetNameByValue(value, table);
    return name ? StartCase(name) : `${unnamed} ${value}`;
}

const buildPropertyLabel = (key: string) =>
    `${isNumber(key) ? nameIn('BACnetPropertyIdentifier', key, 'Property') : StartCase(key)} (${key})`;

/** What Markdown would take for its own. An underscore inside a word means nothing to it. */
const MARKS = /[\\<[`*]|\b_+|_+\b|&(?=#?\w+;)/g;

/** The text of a device, which must not format the report, put HTML or a picture into it, or begin a line of its own. */
const plain = (text: string) => text.replace(/\r\n|[\r\n]/g, ' ').replace(MARKS, marks => marks.replace(/./g, '\\$&'));

/** Values that were read within this of each other count as read together. */
const TOGETHER_MS = 60_000;

/**
 * An object tells when most of its values were read, and one that is older or newer tells its own time: some are polled, and others
 * came with an I-Am. `labels` keeps what is worked out: a site has a million values of a few hundred properties.
 */
function* propertyLines(properties: PropertyEntry, { logger }: ReportContext, labels: Map<string, string>): Generator<string> {
    const keys = Object.keys(properties); // numbers come in ascending order by themselves
    const values = [...keys.filter(isNumber), ...keys.filter(key => !isNumber(key)).sort(compare)].flatMap(key => {
        const text = extractStringValue(properties, key);
        return text ? { key, text, time: properties[key]?.PropertyValue?.lastUpdated } : [];
    });
    if (values.length === 0) yield '- No readable property values were found.';
    const times = values.flatMap(({ time }) => time ?? []).sort(); // all in UTC: their texts are in order
    const usual = times[(times.length - 1) >> 1];
    if (usual) yield `- **Values read:** ${GetHumanReadableTimeFromIso(usual, logger)}`;
    for (const { key, text, time } of values) {
        if (!labels.has(key)) labels.set(key, buildPropertyLabel(key));
        const isApart = time && usual && Math.abs(Date.parse(time) - Date.parse(usual)) > TOGETHER_MS;
        const own = isApart ? ` *(read ${GetHumanReadableTimeFromIso(time, logger)})*` : '';
        yield `- **${labels.get(key)}:** ${plain(text)}${own}`;
    }
}

function* deviceLines(device: ReportDevice, context: ReportContext, labels: Map<string, string>): Generator<string> {
    const { deviceName, vendorName } = context.deviceInfo ?? device;
    yield `\n#### Device: ${device.deviceInstance}${plain(deviceName && ` ${deviceName}`)}${plain(vendorName && ` (${vendorName})`)}`;
    if (device.destinationAddress) yield `- **SADR:** ${device.destinationAddress.toUpperCase()}`;
    const deviceObject = device.objects.find(IsDeviceObject);
    if (deviceObject) yield* propertyLines(deviceObject.properties, context, labels);
    for (const object of device.objects) {
        if (object === deviceObject) continue;
        const name = extractStringValue(object.properties, PROPERTY_IDS.objectName);
        yield `\n##### ${nameIn('BACnetObjectType', object.objectType, 'Object')} (${object.objectInstance})${plain(name && ` - ${name}`)}`;
        yield* propertyLines(object.properties, context, labels);
    }
}

function* generateMarkdownReport({ devices }: ReportData, context: ReportContext): Generator<string> {
    yield `# ${PRODUCT_NAME} Reports`;
    yield `\nReport generated on ${context.humanTime} by ${PRODUCT_NAME} v${context.version}`;
    const labels = new Map<string, string>();
    let last: ReportDevice | undefined;
    for (const device of devices.toSorted(byRoute)) {
        const isNewConnection = device.physicalLayer !== last?.physicalLayer || device.connectionString !== last.connectionString;
        if (isNewConnection) yield `\n## ${device.physicalLayer}: ${plain(device.connectionString)}`;
        if (isNewConnection || device.destinationNetwork !== last?.destinationNetwork)
            yield `\n### Network: ${device.destinationNetwork}`;
        yield* deviceLines(device, context, labels);
        last = device;
    }
    yield '\nEnd of Report';
    if (!context.deviceInfo) context.logger.info('Markdown generation completed');
}

/** Every value that was read, by connection, network, device and object. */
export const MarkdownReportGenerator: ReportGenerator = {
    type: 'markdown',
    getFileName: () => 'reports.md',
    generate: (data, context) => JoinLines(generateMarkdownReport(data, context)),
};
