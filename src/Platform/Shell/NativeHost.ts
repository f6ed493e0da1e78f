/** A short-lived process for one question to the desktop: a dialog blocks it, and its fall takes nothing along. */
import { readFileSync } from 'node:fs';
import type { HostAnswer, HostRequest } from './Native/HostRequest';

async function ask(request: HostRequest): Promise<string | number> {
    if (process.platform === 'win32') {
        if (request.kind === 'key') return (await import('./Native/WindowsKey')).sealedKey(request.file);
        const dialogs = await import('./Native/WindowsDialogs');
        dialogs.drawSharply();
        return request.kind === 'message' ? dialogs.askMessage(request) : dialogs.askFile(request);
    }
    const dialogs = await import('./Native/GtkDialogs');
    dialogs.endWithParent();
    if (request.kind === 'key') return (await import('./Native/SecretService')).serviceKey(request.program);
    return request.kind === 'message' ? dialogs.askMessage(request) : dialogs.askFile(request);
}

async function answer(request: HostRequest): Promise<HostAnswer> {
    try {
        return { value: await ask(request) };
    } catch (error) {
        return { error: error instanceof Error ? error.message : String(error) };
    }
}

/** The program asks over its channel; one that is about to end, and waits for this process, over the standard input. */
if (process.send) {
    process.once('message', request => {
        void answer(request as HostRequest).then(result => process.send?.(result, () => process.exit(0)));
    });
} else {
    const result = await answer(JSON.parse(readFileSync(0, 'utf8')) as HostRequest);
    process.stdout.write(JSON.stringify(result), () => process.exit(0));
}
