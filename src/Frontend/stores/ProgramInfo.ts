import { reactive } from 'vue';
import { BUILD_DATE, FULL_VERSION } from '../../Common/BuildSettings';
import type { BACnetInfo } from '../../Common/Records/BACnetInfo';
import { isRecord } from '../../Common/Unknown';
import { libraryVersion } from '../../Platform/CloudClient/Version';
import { IS_DEV, PLATFORM } from '../bridge';

/** What the window knows of the program as a whole. Views follow it. */
export const programInfo = reactive({
    /** By the labels under which the About page lists them, in its order. */
    version: {
        'QRV BACnet Brindor Version': FULL_VERSION,
        'QRV BACnet Stack Version': '?',
        'BACnet Protocol Revision': '?',
        'Quorvane Cloud Library Version': libraryVersion,
        'Browser Version': /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1] ?? '?',
        'Node.js Version': '?',
        'Build Date': BUILD_DATE || 'not recorded',
        Environment: IS_DEV ? 'development' : 'production',
        Platform: PLATFORM?.name ?? 'unknown',
        Architecture: PLATFORM?.architecture ?? 'unknown',
    } as Record<string, string>,
    /** The main process's statistics, as a tree of their keys' segments. */
    stats: {
        General: { BACnetQueueLength: 0 },
        IP: { Enabled: false },
        MSTP: { Enabled: false },
        SC: { Enabled: false },
    } as Record<string, unknown>,
    /** Only an explicit false disables the commands that need a test-tool build of the stack. */
    IsTestToolBuild: undefined as boolean | undefined,
});

export function ApplyBACnetInfo(info: BACnetInfo): void {
    const capabilities = Object.entries(info.bacnetStackCapabilities ?? {}).map(([name, value]) => `${name}: ${value}`);
    const told = {
        'QRV BACnet Stack Version': info.QRVBACnetStackVersion,
        'BACnet Protocol Revision': String(info.bacnetProtocolRevision ?? ''),
        'Node.js Version': info.nodeVersion,
        'Stack Capabilities': capabilities.join(', '),
        'Stack Macros': info.bacnetStackMacros?.join(', '),
    };
    for (const [label, text] of Object.entries(told)) if (text) programInfo.version[label] = text;
    programInfo.IsTestToolBuild = info.isTestToolBuild;
}

export function SetStatValue(path: readonly string[], value: unknown): void {
    const last = path.at(-1);
    if (last === undefined || path.includes('__proto__')) return;
    let branch = programInfo.stats;
    for (const segment of path.slice(0, -1)) {
        if (!isRecord(branch[segment])) branch[segment] = {};
        branch = branch[segment] as Record<string, unknown>;
    }
    branch[last] = value;
}
