/*
 * Reports on the loaded BACnet stack: version and module file for the log, capabilities and macros
 * as a record. Nothing is kept between calls. LogStackModule can throw and leaves that to its
 * caller, while GetStackCapabilitiesInfo guards each of its questions.
 */
import { statSync } from 'node:fs';
import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import type { StackCapabilitiesInfo } from '../../Common/Records/BACnetInfo';
import { StackFile } from '../../Platform/BACnetStack';
import type { BACnetStack } from '../contracts';

const logger = loggerObj.child({ label: 'StackCapabilities' });

const INFO_AREA_SIZE = 65_536;

export function StackVersionOf(stack: BACnetStack): string {
    return [stack.GetAPIMajorVersion(), stack.GetAPIMinorVersion(), stack.GetAPIPatchVersion(), stack.GetAPIBuildVersion()].join(
        '.',
    );
}

/** For support: which file a customer's program runs. */
export function LogStackModule(stack: BACnetStack): void {
    const { size, mtime } = statSync(StackFile);
    const file = `entry=${StackFile} version=${StackVersionOf(stack)} size=${size} modified=${mtime.toISOString()}`;
    logger.debug(`BACnet stack module resolved. ${file}`);
}

/** The stack's own flat document, whose names and texts need no escapes. */
function readDocument(stack: BACnetStack): StackCapabilitiesInfo {
    const area = Buffer.alloc(INFO_AREA_SIZE);
    // GetInfo's result is the end of the decoded range, so the unused zero bytes of the area stay
    // out of the text; 0 gives no document.
    const document = area.toString('utf8', 0, stack.GetInfo(area, area.length));
    if (!document) return {};
    // The values stay the texts "true" and "false"; they are not turned into booleans.
    const capabilities = document.matchAll(/<capability name="([^"]+)">(true|false)</g);
    return {
        capabilities: Object.fromEntries(Array.from(capabilities, ([, name, has]) => [name, has])),
        macros: document.match(/(?<=<macro>)[^<]+/g) ?? [],
    };
}

/** Never throws: what the stack can't tell is absent. */
export function GetStackCapabilitiesInfo(stack: BACnetStack): StackCapabilitiesInfo {
    // Asked one by one, so a failing question costs only its own fields; spreading undefined adds
    // none.
    const ask = <Answer>(question: () => Answer) => Attempt(question, logger.warn, 'GetStackCapabilitiesInfo failed: ');
    return {
        protocolRevision: ask(() => stack.GetBACnetProtocolRevision()),
        ...ask(() => readDocument(stack)),
        isTestToolBuild: ask(() => stack.IsTestToolBuild()),
    };
}
