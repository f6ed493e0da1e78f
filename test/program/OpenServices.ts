import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { Services } from './Services';

/** The maker's services for the running test's own process, which is given their addresses as a trial build is. */
export async function OpenServices(): Promise<Services> {
    const folder = mkdtempSync(join(tmpdir(), 'services-'));
    const services = await Services.open(folder);
    for (const [name, value] of Object.entries(services.environment)) vi.stubEnv(name, value);
    onTestFinished(() => {
        vi.unstubAllEnvs();
        services.close();
        rmSync(folder, { recursive: true });
    });
    return services;
}
