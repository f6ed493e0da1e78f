import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { delimiter, dirname, join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright-core';
import { startDisplay } from '../../scripts/display.mjs';
import { APP_VERSION, FULL_VERSION } from '../../src/Common/BuildSettings';
import type { Hears, Sends } from '../../src/Common/Link';
import { until } from '../shell/Parts';
import { Site, SmallBuilding, type DeviceDescription } from '../site';
import { Dialogs } from './Dialogs';
import { Hubs } from './Hubs';
import { ADAPTER, TestNetwork, type Computer } from './Namespace';
import { Services } from './Services';
import { Home, RunningProgram, START_LIMIT_MS } from './RunningProgram';

export interface DriverOptions {
    /** The small building when absent. */
    devices?: DeviceDescription[];
    /** The site stands behind two hubs of BACnet/SC, which the settings name; or they are there beside it, for another site. */
    hubs?: boolean | 'beside';
    /** On a further computer in that program's network, with that program's site. */
    beside?: Driver;
    /** As a new user finds it: no settings and no identity. Otherwise it has both, and so connects by itself. */
    firstRun?: boolean;
    /** On a computer without any network adapter. */
    offline?: boolean;
    /** Of the program's own device: 4000000 and the last octet of its address when absent. */
    instance?: number;
    /** Laid over the settings, key by key. */
    settings?: Record<string, unknown>;
    /** Further files in the documents folder; what is no text is written as JSON. */
    documents?: Record<string, unknown>;
    environment?: NodeJS.ProcessEnv;
    /** The build names the maker's services, which are played on the program's computer; a function tells them their first answers. */
    services?: boolean | ((services: Services) => void);
    /** On the display of whoever runs this, with the desktop's own dialogs. */
    onDesktop?: boolean;
}

export interface Look {
    /** Of the page; it keeps that size afterwards. */
    size?: [width: number, height: number];
    theme?: 'light' | 'dark';
    page?: Page;
}

interface PageGlobals {
    MessageChannels: {
        send(channel: string, payload: unknown): void;
        on(channel: string, listener: (payload: unknown) => void): void;
    };
    [listener: `heard${number}`]: (payload: unknown) => void;
}

type WindowName = 'Frontend' | 'MonitorList' | 'ReferenceGuide' | 'Splashscreen';

/** The real program on a computer of its own, cabled to a played site, with the page of each of its windows. */
export class Driver {
    site!: Site;
    hubs?: Hubs;
    services?: Services;
    computer!: Computer;
    /** The run that is going on. */
    process!: RunningProgram;
    /** The main window's page; another one after a restart. */
    main!: Page;
    readonly home = new Home();
    readonly dialogs = new Dialogs(join(this.home.folder, 'dialogs.socket'));
    /** Errors and warnings in the console of any page, and exceptions that nobody caught. */
    readonly consoleProblems: string[] = [];
    private network!: TestNetwork;
    private browser?: Browser;
    private listeners = 0;
    private environment: NodeJS.ProcessEnv = {};
    private readonly cleanUps: (() => void)[] = [() => this.home.remove(), () => this.dialogs.close()];

    private constructor() {}

    /** Answers when the main window is shown. Whoever calls this calls `end`; in a test `StartProgram` does both. */
    static async start(options: DriverOptions = {}): Promise<Driver> {
        const driver = new Driver();
        try {
            await driver.setUp(options);
            await driver.launch();
            return driver;
        } catch (error) {
            await driver.end();
            throw error;
        }
    }

    get documents(): string {
        return this.home.documents;
    }

    /** Of all runs on these documents. */
    log = (name?: string) => this.process.log(name);
    logged = (text: string) => this.process.logged(text);
    /** The log's errors and warnings, but for what a build without services says at each start. */
    logProblems = () =>
        this.log()
            .split('\n')
            .filter(line => /^.{0,40}\b(error|warn)\b/i.test(line) && !line.includes('this build names no such service'));

    /** Waits until that window is there. */
    page(name: WindowName): Promise<Page> {
        const find = () =>
            this.browser
                ?.contexts()[0]
                ?.pages()
                .find(page => page.url().includes(`/${name}/`));
        return until(`the window ${name} is there`, find, START_LIMIT_MS);
    }

    /** As the main window does, for what no control offers. */
    async send<Channel extends keyof Sends<'frontend'>>(channel: Channel, payload: Sends<'frontend'>[Channel]): Promise<void> {
        const sent: [string, unknown] = [channel, payload];
        await this.main.evaluate(
            ([name, record]) => (globalThis as unknown as PageGlobals).MessageChannels.send(name, record),
            sent,
        );
    }

    /** A list that fills with what the main window hears on the channel from now on. */
    async listen<Channel extends keyof Hears<'frontend'>>(channel: Channel): Promise<Hears<'frontend'>[Channel][]> {
        const heard: Hears<'frontend'>[Channel][] = [];
        const names: [string, `heard${number}`] = [channel, `heard${++this.listeners}`];
        await this.main.exposeFunction(names[1], (payload: Hears<'frontend'>[Channel]) => void heard.push(payload));
        await this.main.evaluate(([name, listener]) => {
            const page = globalThis as unknown as PageGlobals;
            page.MessageChannels.on(name, payload => page[listener]?.(payload));
        }, names);
        return heard;
    }

    /** The addresses and files that it has handed to the system's other programs. */
    opened(): string[] {
        const noted = join(this.home.folder, 'opened');
        return existsSync(noted) ? readFileSync(noted, 'utf8').trim().split('\n') : [];
    }

    /** A path that the program may read and write, outside its documents folder; with content, the file is made. */
    file(name: string, content?: string | Uint8Array): string {
        const path = join(this.home.folder, 'Documents', name);
        if (content !== undefined) writeFileSync(path, content, { mode: 0o666 });
        return path;
    }

    async screenshot(path: string, { size, theme, page = this.main }: Look = {}): Promise<void> {
        if (size) await page.setViewportSize({ width: size[0], height: size[1] });
        if (theme) await page.emulateMedia({ colorScheme: theme });
        mkdirSync(dirname(path), { recursive: true });
        await page.screenshot({ path, animations: 'disabled' });
    }

    /** Closes it in order, as a signal does, and answers its exit code. */
    quit(): Promise<number | null> {
        if (this.process.isRunning) process.kill(this.process.id, 'SIGTERM');
        return this.process.ended;
    }

    /** Another start on the same documents, as by a second double-click. */
    startAgain(): RunningProgram {
        return new RunningProgram(this.computer.namespace, this.home, this.environment);
    }

    /** On the same documents and the same site. To start after a crash, call `process.kill()` first. */
    async restart(): Promise<void> {
        await this.quit();
        await this.launch();
    }

    /** After pages have crashed: a connection takes no such page up again when it is reloaded. */
    async findPagesAgain(): Promise<void> {
        await this.browser?.close();
        await this.attach();
    }

    async end(): Promise<void> {
        this.process?.kill();
        await this.process?.ended;
        await this.browser?.close();
        for (const cleanUp of this.cleanUps.splice(0).reverse()) cleanUp();
    }

    private async setUp(options: DriverOptions): Promise<void> {
        const { beside, devices = SmallBuilding(), onDesktop, hubs } = options;
        this.network = beside?.network ?? (await TestNetwork.open());
        this.site = beside?.site ?? new Site(devices);
        if (!beside)
            this.cleanUps.push(
                () => this.network.close(),
                () => this.site.close(),
            );
        this.computer = await this.network.addComputer();
        if (options.offline) this.computer.namespace.ip(`link delete ${ADAPTER}`);
        this.hubs = beside?.hubs;
        if (hubs) {
            this.hubs = await Hubs.open(this.network.centre, this.file('certificates'));
            this.cleanUps.push(() => this.hubs?.close());
        }
        if (!beside) await this.site.open(hubs === true ? this.hubs!.wire : this.network.wire);
        if (!onDesktop) {
            const display = await startDisplay({ windowManager: true });
            this.cleanUps.push(display.stop);
            const PATH = [this.standInForOpener(), process.env.PATH].join(delimiter);
            this.environment = { ...this.dialogs.environment, PATH, DISPLAY: display.name, SHELL_HEADLESS: undefined };
        }
        if (options.services) {
            this.services = await Services.open(this.file('services'), this.computer.namespace.listen);
            this.cleanUps.push(() => this.services?.close());
            if (typeof options.services === 'function') options.services(this.services);
        }
        Object.assign(this.environment, { SHELL_TEST_PORT: '1' }, this.services?.environment, options.environment);
        this.writeDocuments(options);
    }

    private standInForOpener(): string {
        const folder = join(this.home.folder, 'bin');
        mkdirSync(folder);
        writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\necho "$1" >> "$HOME/opened"\n', { mode: 0o755 });
        return folder;
    }

    private writeDocuments({ firstRun, hubs, instance, settings, documents }: DriverOptions): void {
        const own = instance ?? 4_000_000 + Number(this.computer.address.split('.')[3]);
        const preset = {
            'settings.json': {
                acknowledgementsDismissed: [APP_VERSION, FULL_VERSION],
                network: (hubs !== 'beside' && this.hubs?.settings) || { BACnetIP: { enabled: true, adapter: ADAPTER } },
                ...settings,
            },
            'brindor.json': {
                version: 1,
                brindor: { instance: own, name: '', objects: { device: { [own]: {} } } },
                simulation: { networkNumber: null, devices: [] },
            },
        };
        for (const [name, content] of Object.entries({
            ...(firstRun ? settings && { 'settings.json': settings } : preset),
            ...documents,
        }))
            writeFileSync(join(this.documents, name), typeof content === 'string' ? content : JSON.stringify(content));
    }

    private async launch(): Promise<void> {
        const starts = () => this.log().split('Startup complete').length;
        this.process = this.startAgain();
        const before = starts();
        const hasStarted = () => {
            if (!this.process.isRunning) throw new Error(`The program ended while it started:\n${this.log().slice(-3000)}`);
            const box = this.dialogs.asked.find(({ kind }) => kind === 'message');
            if (box && before === 1) throw new Error(`The program says at its start: ${JSON.stringify(box)}`);
            return starts() > before;
        };
        await until('the program has started', hasStarted, START_LIMIT_MS);
        await this.attach();
    }

    /** The browser's port lies in the program's namespace: one connection is led there. */
    private async attach(): Promise<void> {
        const profile = readdirSync(this.home.temporary).find(name => name.includes(`-profile-${this.process.id}-`)) ?? '';
        const portFile = join(this.home.temporary, profile, 'DevToolsActivePort');
        const [port, path] = await until('the browser has its port', () => {
            const lines = existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n') : [];
            return lines.length > 1 ? lines : undefined;
        });
        const inside = await this.computer.namespace.connect(Number(port));
        const door = createServer(outside => {
            outside.setNoDelay().on('error', () => inside.destroy());
            inside.setNoDelay().on('error', () => outside.destroy());
            outside.pipe(inside).pipe(outside);
            door.close();
        }).listen(0, '127.0.0.1');
        await once(door, 'listening');
        this.browser = await chromium.connectOverCDP(`ws://127.0.0.1:${(door.address() as AddressInfo).port}${path}`, {
            noDefaults: true,
        });
        const context = this.browser.contexts()[0]!;
        context.setDefaultTimeout(20_000);
        context.on('dialog', () => undefined); // the shell answers them: unheard, they would be dismissed from here
        const note = (message: { type(): string; text(): string }) => {
            // The shell refuses features that only some browsers have, and the others remark on it.
            if (message.text().includes('Permissions-Policy header: Unrecognized feature')) return;
            if (['error', 'warning'].includes(message.type())) this.consoleProblems.push(message.text());
        };
        const noteError = (error: Error) => this.consoleProblems.push(error.stack ?? error.message);
        for (const page of context.pages()) {
            // the splash may be closing
            (await page.consoleMessages().catch(() => [])).forEach(note);
            (await page.pageErrors().catch(() => [])).forEach(noteError);
        }
        context.on('console', note).on('weberror', thrown => noteError(thrown.error()));
        this.main = await this.page('Frontend');
    }
}
