// Builds what the program runs from: the host processes, the scripts that run before a page's own, the pages.
import { createHash } from 'node:crypto';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { copyFolder } from './copy.mjs';
import { claimFolder, installPackages, root } from './setup.mjs';

const dist = join(root, 'dist');
const source = join(root, 'src');
const buildDate = 'VITE_BUILD_DATE';

/** Host scripts: file name in dist -> module. Each is a process of its own. */
const hosts = {
    main: 'main.ts',
    BACnetClient: 'BACnetClient/main.ts',
    NativeHost: 'Platform/Shell/NativeHost.ts',
    MSTPLine: 'Platform/MSTPThread/LineProcess.ts',
};
/** Scripts that the shell runs in a page before the page's own. */
const pageScripts = {
    PageScript: 'Platform/Shell/PageScript.ts',
    FrontendBridge: 'Frontend/bridge/Preload.ts',
    ReferenceGuideBridge: 'ReferenceGuide/Preload.ts',
};
const pages = ['Frontend/index.html', 'MonitorList/index.html', 'ReferenceGuide/index.html', 'Splashscreen/Page/index.html'];

/** These bring binaries of their own or load modules by name. */
const unbundled = ['koffi', 'x11', 'playwright-core', '@serialport/bindings-cpp'];

/** It measures the build's parts, which says nothing to whoever starts the program on a slow computer. */
const checks = { pluginTimings: false };

/** Their licences ask to go wherever the fonts and icons go. */
const licensed = ['@fontsource-variable/inter', '@fontsource-variable/jetbrains-mono', '@lucide/vue'];

/** When the youngest of these changed; a folder changes too when a file leaves it. */
function newest(path) {
    const stat = statSync(path);
    if (!stat.isDirectory()) return stat.mtimeMs;
    const files = readdirSync(path).filter(name => !name.endsWith('.test.ts'));
    return files.reduce((latest, name) => Math.max(latest, newest(join(path, name))), stat.mtimeMs);
}

/**
 * The settings that go into the build from the environment, but for its date, and the lock file, which names the version: the
 * files of another one can be older than the build. Settings can hold secrets, so only their digest is kept.
 */
export function digestSettings() {
    const settings = Object.entries(process.env).filter(([name]) => name.startsWith('VITE_') && name !== buildDate);
    const digest = createHash('sha256').update(JSON.stringify(settings.sort()));
    return digest.update(readFileSync(join(root, 'package-lock.json'))).digest('hex');
}

export function isStale() {
    const stamp = join(dist, '.built');
    if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== digestSettings()) return true;
    const built = statSync(stamp).mtimeMs;
    const settings = readdirSync(root).filter(name => name.startsWith('.env'));
    const sources = ['src', 'reference', 'scripts', 'EULA.md'].map(name => join(root, name));
    return [...sources, ...settings.map(name => join(root, name))].some(path => newest(path) > built);
}

export async function buildHost(entries, outDir) {
    claimFolder(outDir);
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
            rollupOptions: {
                checks,
                input: entries,
                output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
            },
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
            rollupOptions: { checks },
        },
    });
}

/** The BACnet reference and the help, from the program's tables and the prose in the folder "reference". */
export async function makeReference() {
    const out = join(dist, 'tools');
    await buildHost({ reference: join(root, 'scripts', 'reference', 'Build.ts') }, out);
    const { BuildReference, WriteFiles } = await import(pathToFileURL(join(out, 'reference.js')).href);
    return { WriteFiles, ...BuildReference(join(root, 'reference')) };
}

async function writeReference() {
    const { files, holes, faults, mustBeWhole, WriteFiles } = await makeReference();
    WriteFiles(join(dist, 'pages'), files);
    if (holes.length + faults.length === 0) return;
    const line = `The reference lacks ${holes.length} texts and has ${faults.length} faults: node scripts/reference.mjs lists them.`;
    if (mustBeWhole) throw new Error(line);
    process.stdout.write(`${line}\n`);
}

export async function buildAll() {
    const started = Date.now();
    const { build, loadEnv } = await import('vite');
    process.env[buildDate] = loadEnv('production', root, buildDate)[buildDate] || new Date().toISOString().slice(0, 10);
    const vue = (await import('@vitejs/plugin-vue')).default;
    claimFolder(dist);
    rmSync(dist, { recursive: true, force: true });
    const fromSource = table => Object.entries(table).map(([name, file]) => [name, join(source, file)]);
    await Promise.all([
        buildHost(Object.fromEntries(fromSource(hosts)), dist),
        writeReference(),
        ...fromSource(pageScripts).map(([name, file]) => buildPageScript(name, file, join(dist, 'scripts'))),
        build({
            configFile: false,
            root: source,
            envDir: root,
            base: './',
            logLevel: 'warn',
            // A comment beside the root of a template would make it a fragment, which loses the classes that its parent gives it.
            plugins: [vue({ template: { compilerOptions: { comments: false } } })],
            build: {
                outDir: join(dist, 'pages'),
                emptyOutDir: false,
                target: 'chrome120',
                modulePreload: { polyfill: false },
                chunkSizeWarningLimit: 2000, // the pages come from the disk, not over a network
                rollupOptions: { checks, input: pages.map(page => join(source, page)) },
            },
        }),
    ]);
    copyFolder(join(source, 'Frontend', 'changelog'), join(dist, 'pages', 'Frontend', 'changelog'));
    const licences = join(dist, 'licences');
    mkdirSync(licences, { recursive: true });
    for (const name of licensed) {
        copyFileSync(join(root, 'node_modules', name, 'LICENSE'), join(licences, `${name.slice(1).replace('/', '-')}.txt`));
    }
    writeFileSync(join(dist, '.built'), digestSettings());
    process.stdout.write(`Built in ${((Date.now() - started) / 1000).toFixed(1)} s.\n`);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
    installPackages();
    await buildAll();
}
