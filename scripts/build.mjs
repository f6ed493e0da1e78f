// Builds what the program runs from: the host processes, the scripts that run before a page's own, the pages.
import { existsSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installPackages, root } from './setup.mjs';

const dist = join(root, 'dist');
const source = join(root, 'src');

/** Host scripts: file name in dist -> module. Each is a process of its own. */
const hosts = {
    main: 'main.ts',
    BACnetClient: 'BACnetClient/main.ts',
    NativeHost: 'Platform/Shell/NativeHost.ts',
};
/** Scripts that the shell runs in a page before the page's own. */
const pageScripts = {
    PageScript: 'Platform/Shell/PageScript.ts',
    FrontendBridge: 'Frontend/bridge.ts',
    SplashBridge: 'Splashscreen/Page/bridge.ts',
};
const pages = ['Frontend/index.html', 'Splashscreen/Page/index.html'];

/** These bring binaries of their own or load modules by name. */
const unbundled = ['koffi', 'x11'];

const present = table => Object.fromEntries(Object.entries(table).filter(([, file]) => existsSync(join(source, file))));

function newest(path) {
    const stat = statSync(path);
    if (!stat.isDirectory()) return stat.mtimeMs;
    return readdirSync(path).reduce(
        (latest, name) => (name.endsWith('.test.ts') ? latest : Math.max(latest, newest(join(path, name)))),
        0,
    );
}

export function isStale() {
    const stamp = join(dist, '.built');
    if (!existsSync(stamp)) return true;
    const built = statSync(stamp).mtimeMs;
    return [source, join(root, 'scripts', 'build.mjs'), join(root, 'package-lock.json')].some(path => newest(path) > built);
}

export async function buildHost(entries, outDir) {
    const { build } = await import('vite');
    await build({
        configFile: false,
        root,
        logLevel: 'warn',
        ssr: { noExternal: true, external: unbundled },
        build: {
            ssr: true,
            outDir,
            emptyOutDir: false,
            target: 'node20',
            minify: false,
            sourcemap: true,
            rollupOptions: { input: entries, output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' } },
        },
    });
}

export async function buildPageScript(name, file, outDir) {
    const { build } = await import('vite');
    await build({
        configFile: false,
        root,
        logLevel: 'warn',
        build: {
            outDir,
            emptyOutDir: false,
            target: 'chrome120',
            minify: false,
            lib: { entry: file, formats: ['iife'], name: `${name}Script`, fileName: () => `${name}.js` },
        },
    });
}

export async function buildAll() {
    const started = Date.now();
    const { build } = await import('vite');
    const vue = (await import('@vitejs/plugin-vue')).default;
    rmSync(dist, { recursive: true, force: true });
    const absolute = table =>
        Object.fromEntries(Object.entries(present(table)).map(([name, file]) => [name, join(source, file)]));
    const jobs = [buildHost(absolute(hosts), dist)];
    for (const [name, file] of Object.entries(absolute(pageScripts)))
        jobs.push(buildPageScript(name, file, join(dist, 'scripts')));
    const input = pages.map(page => join(source, page)).filter(existsSync);
    if (input.length > 0) {
        jobs.push(
            build({
                configFile: false,
                root: source,
                base: './',
                logLevel: 'warn',
                plugins: [vue()],
                build: {
                    outDir: join(dist, 'pages'),
                    emptyOutDir: false,
                    target: 'chrome120',
                    modulePreload: { polyfill: false },
                    rollupOptions: { input },
                },
            }),
        );
    }
    await Promise.all(jobs);
    writeFileSync(join(dist, '.built'), '');
    process.stdout.write(`Built in ${((Date.now() - started) / 1000).toFixed(1)} s.\n`);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
    installPackages();
    await buildAll();
}
