import { CsvLine } from '../../Common/Csv';
import { FileNameTime } from '../../Common/time';
import type { BufferSample } from '../stores/Buffers';

/** Empty without samples: a file of a header alone is not worth offering. */
export const BuildHistoryCsv = (samples: readonly BufferSample[]): string =>
    samples.length === 0 ? '' : [['timestamp', 'value'], ...samples.map(({ ts, value }) => [ts, value])].map(CsvLine).join('\n');

export function BuildHistoryCsvFileName(networkKey: string, now = new Date()): string {
    const name = networkKey.match(/\w+/g)?.join('-') ?? 'history';
    return `${name}-${FileNameTime(now)}.csv`;
}
