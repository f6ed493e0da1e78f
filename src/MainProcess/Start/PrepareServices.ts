import { loggerObj } from '../../Common/Host/Logger';
import type { RendererMemorySampling } from '../MemorySampling';
import { CheckBacnetIpPortAtStartup } from './PortCheck';
import type { Program } from '../Program';
import { PruneUnusedBacnetScPackages } from './PruneBacnetScPackages';

const logger = loggerObj.child({ label: 'Main' });

/** What runs before the first window. None of it may keep the program from starting. */
export async function PrepareServices({ services, dialogs }: Program, sampling: RendererMemorySampling): Promise<void> {
    const trying = async (problem: string, run: () => unknown) => {
        try {
            await run();
        } catch (error) {
            logger.error(`${problem}: ${(error as Error).message}`);
        }
    };
    // No window waits for it: the system may ask the user to unlock its key store.
    void trying('Could not unlock the Push-to-Cloud tokens', async () => {
        await services.cloudPush.UnlockProtectedState();
        services.cloudPush.StartIfConfigured();
    });
    sampling.StartRendererMemorySampling();
    void CheckBacnetIpPortAtStartup(dialogs);
    PruneUnusedBacnetScPackages();
    await trying('Failed to initialize Cloudflare updater service', () => services.updates.InitializeCloudflareAutoUpdater());
}
