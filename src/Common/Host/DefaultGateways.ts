/*
 * Finds the default gateway of each network adapter by running the platform's own routing command
 * and parsing its text. `GetDefaultGateways` caches what `readTable` returns, `readTable` picks
 * the command and its parser, and `GatewayFor` looks up one adapter in the resulting table. Each
 * parser fills just one of the table's two maps, so a lookup needs both the name and the address
 * of the adapter.
 */
import { execFile } from 'node:child_process';
import { Ipv4Octets } from '../Ipv4';
import { messageOf } from '../Unknown';
import { loggerObj } from './Logger';

const logger = loggerObj.child({ label: 'DefaultGateways' });

const CACHE_MILLISECONDS = 30_000;
const COMMAND_TIMEOUT_MILLISECONDS = 3000;

/** Windows tells an adapter by its address, the others by its name. */
export interface DefaultGatewayTable {
    byAddress: Record<string, string>;
    byName: Record<string, string>;
}

type Route = [adapter: string, gateway: string];

const linesOf = (output?: string) => (output ?? '').split(/\r?\n/);

/** Of several routes of one adapter the first counts. */
const firstOfEach = (routes: Route[]) => Object.fromEntries(routes.filter(([, gateway]) => Ipv4Octets(gateway)).reverse());

export function ParseWindowsRoutePrint(output?: string): DefaultGatewayTable {
    const routes = linesOf(output).flatMap(line => {
        // Takes only lines whose destination and mask are both zero, with a gateway, an adapter
        // address and a numeric metric. A gateway such as `On-link` matches too, but `firstOfEach`
        // drops it.
        const [, gateway = '', address = '', metric] = /^\s*0\.0\.0\.0\s+0\.0\.0\.0\s+(\S+)\s+(\S+)\s+(\d+)\s*$/.exec(line) ?? [];
        return Ipv4Octets(address) ? { address, gateway, metric: Number(metric) } : [];
    });
    // Lowest metric first, because `firstOfEach` keeps the first: of metrics 25 and 50 on one
    // address, the gateway with 25 stays.
    routes.sort((a, b) => a.metric - b.metric);
    return { byAddress: firstOfEach(routes.map(({ address, gateway }) => [address, gateway])), byName: {} };
}

export function ParseLinuxIpRoute(output?: string): DefaultGatewayTable {
    const routes = linesOf(output).map((line): Route => {
        const [, gateway = '', name = ''] = /^default\s+via\s+(\S+)\s+dev\s+(\S+)/.exec(line) ?? [];
        return [name, gateway];
    });
    return { byAddress: {}, byName: firstOfEach(routes) };
}

export function ParseMacNetstat(output?: string): DefaultGatewayTable {
    const routes = linesOf(output).map((line): Route => {
        const [, gateway = '', name = ''] = /^default\s+(\S+)\s+\S.*\s(\S+)$/.exec(line.trim()) ?? [];
        return [name, gateway];
    });
    return { byAddress: {}, byName: firstOfEach(routes) };
}

export function GatewayFor(
    { byAddress, byName }: DefaultGatewayTable,
    adapterName: string,
    adapterAddress: string,
): string | null {
    // `hasOwn` keeps an adapter named like an inherited property, such as `constructor`, from
    // finding one.
    return byAddress[adapterAddress] ?? (Object.hasOwn(byName, adapterName) ? byName[adapterName] : undefined) ?? null;
}

const linux = { program: 'ip', values: ['-4', 'route', 'show', 'default'], parse: ParseLinuxIpRoute };
const commands: Partial<Record<NodeJS.Platform, typeof linux>> = {
    win32: { program: 'route', values: ['print', '-4', '0.0.0.0'], parse: ParseWindowsRoutePrint },
    darwin: { program: 'netstat', values: ['-rn', '-f', 'inet'], parse: ParseMacNetstat },
};

async function readTable(): Promise<DefaultGatewayTable> {
    const { program, values, parse } = commands[process.platform] ?? linux;
    try {
        const output = await new Promise<string>(resolve =>
            execFile(program, values, { timeout: COMMAND_TIMEOUT_MILLISECONDS, windowsHide: true }, (error, stdout) => {
                if (error) logger.debug(`Could not read the routing table with ${program}: ${error.message}`);
                // Resolves even on an error or timeout, so that the parser then yields an empty
                // table.
                resolve(error ? '' : stdout);
            }),
        );
        return parse(output);
    } catch (error) {
        logger.debug(`Could not read the default gateways: ${messageOf(error)}`);
        return parse();
    }
}

let cache: { table: Promise<DefaultGatewayTable>; readAt: number } | undefined;

/** Never fails: without the routing table no adapter has a gateway. */
export function GetDefaultGateways(): Promise<DefaultGatewayTable> {
    const now = performance.now();
    // Keeps the promise, not its result, so callers during a read share one command. The age
    // counts from the start of the read, and an empty table after a failure is kept just as long.
    if (!cache || now - cache.readAt >= CACHE_MILLISECONDS) cache = { table: readTable(), readAt: now };
    return cache.table;
}
