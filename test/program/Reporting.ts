import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '../shell/Parts';
import type { Driver } from './Driver';

/** Answers the newest run's folder, once the window has been told that it is written. */
export async function ReportsWritten(program: Driver): Promise<string> {
    await until('the reports are done', () => /Generating Reports (Success|Error)/.test(program.log()), 600_000);
    const failure = /Generating Reports Error.*/.exec(program.log());
    if (failure) throw new Error(failure[0]);
    const reports = join(program.documents, 'reports');
    return join(reports, readdirSync(reports).sort().at(-1)!);
}
