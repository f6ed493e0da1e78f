/*
 * Builds property entries and report texts for the tests of the reports. Values given by property
 * name become entries under numeric identifiers; a map of such entries goes through
 * BuildDeviceCollections into a generator, whose pieces are joined to one string. Times and
 * version are fixed, so that a report reads the same in each run.
 */
import { PropertyValue } from '../../test/Packets';
import { CreateLogger } from '../Common/Logger';
import type { PropertyEntry, PropertyMapRecord } from '../Common/Records/Properties';
import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import type { ReportContext, ReportGenerator } from './ReportContext';
import { BuildDeviceCollections } from './ReportData';

export const READ_AT = '2025-12-21T09:30:00.000Z';

/** An object's entry with the values as the decoder gives them. */
export const Entry = (objectType: string, values: Record<string, unknown>): PropertyEntry =>
    Object.fromEntries(
        Object.entries(values).map(([name, value]) => {
            // Entries are looked up by number, as extractStringValue does: 'object-name' lands
            // under 77.
            const id = Number(BACnetEnumerations.GetValueByName(name, 'BACnetPropertyIdentifier'));
            const read = { ...PropertyValue(objectType, name, value), lastUpdated: READ_AT };
            return [id, { PropertyIdentifier: id, PropertyValue: read }];
        }),
    );

export const Named = (name: string): PropertyEntry => Entry('device', { 'object-name': name });

export function KeptLog() {
    const lines: string[] = [];
    return { lines, logger: CreateLogger('info', ({ line }) => lines.push(line)) };
}

/** Undefined when the report has nothing to write. */
export async function ReportText(generator: ReportGenerator, map: PropertyMapRecord, context?: Partial<ReportContext>) {
    // The caller's context is spread last, so a test can replace one field and keep the rest.
    const pieces = generator.generate(await BuildDeviceCollections(map), {
        generatedAtIso: '2025-12-21T18:12:05.345+01:00',
        humanTime: '2025-12-21 18:12:05 +01:00',
        version: '1.2.3',
        logger: KeptLog().logger,
        ...context,
    });
    return pieces ? [...pieces].join('') : undefined;
}
