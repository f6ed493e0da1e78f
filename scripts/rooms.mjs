// Which folder may import which, and that no module needs itself at run time. Part of npm run check.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { join, posix } from 'node:path';
import { pathToFileURL } from 'node:url';
import ts from 'typescript';

const everywhere = ['Enumerations', 'Common'];
const writeFile = 'Common/Host/WriteFileAtomically.ts';
const sleepWatch = 'Common/Host/SleepWatch.ts';
const host = [...everywhere, 'Common/Host', writeFile, sleepWatch, 'node:'];
const page = [...everywhere, 'PageCommon', 'PageCommon/Kit', 'PageServices/Contracts', 'vue'];
const mainProcess = ['main.ts', 'MainProcess', 'AutoUpdate', 'Session', 'Splashscreen', 'PushToCloud', 'PageServices', 'Reports'];

const below = (folder, names) => names.split(' ').map(name => `${folder}/${name}`);

/**
 * The borders between processes and layers, which hold for types too: what each part of src may import besides itself.
 * A file belongs to the longest name that its path begins with.
 */
const borders = {
    Enumerations: [],
    Common: ['Enumerations'],
    'Common/Host': host,
    [writeFile]: ['node:'], // the shell needs it too, and nothing else of ours
    [sleepWatch]: ['node:'], // and this one the MS/TP line
    'Platform/BACnetStack': ['Enumerations', ...below('Platform/BACnetStack', 'index.ts DecodeFrame.ts'), 'node:'],
    'Platform/BACnetStack/index.ts': ['Platform/BACnetStack'],
    'Platform/BACnetStack/DecodeFrame.ts': ['Platform/BACnetStack'], // pages decode too
    'Platform/CloudClient': ['node:'],
    'Platform/CloudClient/Version.ts': [],
    'Platform/MSTPThread': ['node:', sleepWatch],
    'Platform/MSTPThread/index.ts': ['Platform/MSTPThread'],
    'Platform/Shell': ['node:', writeFile],
    Broker: [...host, 'Platform/Shell', 'BACnetClient/scheduling'],
    ...Object.fromEntries(
        mainProcess.map(name => [
            name,
            [...host, ...mainProcess, 'Broker', 'Platform/Shell', 'Platform/CloudClient', 'PageServices/Contracts'],
        ]),
    ),
    'PageServices/Contracts': everywhere,
    BACnetClient: [...host, 'BACnetClient/scheduling', 'Platform/BACnetStack/index.ts', 'Platform/MSTPThread/index.ts'],
    'BACnetClient/main.ts': [...host, 'BACnetClient', 'Platform/Shell', 'Platform/BACnetStack/index.ts'],
    'BACnetClient/scheduling': host, // the broker loads it too
    'PageCommon/Kit': [...page, 'reka-ui'],
    PageCommon: page,
    Frontend: [...page, 'Frontend/Common', 'Platform/BACnetStack/DecodeFrame.ts', 'Platform/CloudClient/Version.ts'],
    'Frontend/Common': [...everywhere, 'PageCommon', 'Frontend'], // rules and wording, which need no page
    MonitorList: page,
    ReferenceGuide: page,
    'Splashscreen/Page': page,
};

/**
 * The rooms of a process, or of a part that has grown large, from the top down. A room runs code of the ranks below it and none of
 * its own rank: a call upward or sideways goes through an interface that is handed in. Types may come from any of them.
 */
const ranks = {
    BACnetClient: [
        ['main.ts'],
        ['runtime'],
        ['inbound'],
        ['procedures'],
        ['actions'],
        ['hosted'],
        ['discovery'],
        ['networking'],
        ['config'],
        ['hosted/simulation'], // these two without the devices that run them
        ['hosted/objects'],
        ['encoding'],
        ['requests'],
        ['scheduling', 'diagnostics'],
        ['contracts'],
    ],
    Frontend: [
        ['main.ts'],
        ['App.vue'],
        ['Layout'],
        below('Components', 'Tree Scan Connect Properties Commands General VirtualDevices Logs Monitor NetworkMap'),
        ['Components/Help'], // several of those show it
        ['Components'],
        ['composables'],
        ['BACnetResponse'],
        ['BACnetActions'],
        ['stores'],
        ['Common'],
        ['lang'],
        ['bridge'],
    ],
    'Platform/BACnetStack/Server': [
        ['index.ts'],
        ['DeviceFunctions.ts', 'VirtualNetwork.ts'],
        ['DeviceCreation.ts'],
        ['Services'],
        ['Objects'],
        ['Alarms', 'Logs'],
        ['Subscriptions'],
        ['Properties'],
        ['Model'],
        ['Hosting.ts'], // types alone
    ],
};

/**
 * The folders in these don't import each other, so that each can be understood alone; types are no exception. What several of
 * them need lies in the ones named here, which import none of the others.
 */
const families = {
    'BACnetClient/actions': ['frame'],
    'BACnetClient/networking': ['core', 'config', 'errors', 'types'],
};

/** Packages that only the parts above may import that name them, here with their satellites. */
const guardedPackages = { 'reka-ui': 'reka-ui', vue: 'vue', pinia: 'vue', '@lucide/vue': 'vue' };
const guardedPackage = name => (isBuiltin(name) ? 'node:' : guardedPackages[name]);

const isTest = file => /\.test\.ts$|(^|\/)testing(\/|\.ts$)/.test(file);
const isIn = (file, name) => file === name || file === `${name}.ts` || file.startsWith(`${name}/`);
const longest = (names, file) => names.filter(name => isIn(file, name)).sort((a, b) => b.length - a.length)[0];

function roomOf(file) {
    const part = longest(Object.keys(ranks), file);
    const rooms = ranks[part]?.map(rank => rank.map(name => `${part}/${name}`));
    const name = rooms && longest(rooms.flat(), file);
    return rooms && { part, name, rank: rooms.findIndex(rank => rank.includes(name)) };
}

/** Whether an import leads to a folder beside the file's own that isn't there to be shared. */
function leavesFamilyMember(file, target) {
    const family = longest(Object.keys(families), file);
    if (!family || !isIn(target, family)) return false;
    const [from, to] = [file, target].map(path => path.slice(family.length + 1).split('/'));
    return from.length > 1 && to.length > 1 && from[0] !== to[0] && !families[family].includes(to[0]);
}

/** `import type` leaves nothing behind; `import()` runs later, so that it closes no circle. */
function importsOf(file, text) {
    const scripts = file.endsWith('.vue')
        ? Array.from(text.matchAll(/<script(?:"[^"]*"|[^>])*>(.*?)<\/script>/gs), found => found[1])
        : [text];
    const found = [];
    const visit = node => {
        if ((ts.isImportDeclaration(node) || ts.isExportDeclaration(node)) && node.moduleSpecifier)
            found.push({ name: node.moduleSpecifier.text, isType: Boolean(node.isTypeOnly ?? node.importClause?.isTypeOnly) });
        else if (ts.isCallExpression(node) && node.expression.kind === ts.SyntaxKind.ImportKeyword)
            found.push({ name: node.arguments[0].text ?? '', isLate: true });
        else if (ts.isImportTypeNode(node)) found.push({ name: node.argument.literal.text, isType: true });
        ts.forEachChild(node, visit);
    };
    visit(ts.createSourceFile(`${file}.ts`, scripts.join('\n'), ts.ScriptTarget.Latest));
    return found;
}

function objectionTo(file, { name, target, isType }) {
    const part = longest(Object.keys(borders), file);
    if (target === undefined) {
        const guarded = guardedPackage(name);
        if (guarded && !borders[part].includes(guarded)) return `${part} may not use ${name}`;
        return guarded && isBuiltin(name) && !name.startsWith('node:') ? `write node: in front of ${name}` : undefined;
    }
    if (!/\.(ts|vue)$/.test(target)) return undefined; // styles, pictures and data
    if (isTest(target)) return `${target} is for tests`;
    const other = longest(Object.keys(borders), target);
    if (other !== part && !borders[part].includes(other)) return `${part} may not import ${target}`;
    if (leavesFamilyMember(file, target)) return `${posix.dirname(file)} may not import ${target}`;
    const [from, to] = [roomOf(file), roomOf(target)];
    if (isType || !from || from.part !== to?.part || from.name === to.name || from.rank < to.rank) return undefined;
    return `${from.name} may not run code of ${to.name}: ${target}`;
}

function findCircles(needs) {
    const circles = [];
    const done = new Set();
    const walk = (file, path) => {
        if (path.includes(file)) return circles.push([...path.slice(path.indexOf(file)), file]);
        if (done.has(file)) return;
        for (const next of needs.get(file) ?? []) walk(next, [...path, file]);
        done.add(file);
    };
    for (const file of needs.keys()) walk(file, []);
    return circles;
}

/** One line for each fault in the folder of sources. */
export function checkRooms(source) {
    const isFile = file => existsSync(join(source, file)) && statSync(join(source, file)).isFile();
    const resolve = (file, name) => {
        const path = posix.join(posix.dirname(file), name.replace(/\?.*/, ''));
        return [path, `${path}.ts`, `${path}/index.ts`].find(isFile) ?? `${path}.ts`;
    };
    const files = readdirSync(source, { recursive: true })
        .map(name => name.replaceAll('\\', '/'))
        .filter(file => /\.(ts|vue)$/.test(file) && !file.endsWith('.d.ts') && !isTest(file));
    const faults = [];
    const needs = new Map();
    for (const file of files) {
        if (!longest(Object.keys(borders), file) || roomOf(file)?.rank === -1) {
            faults.push(`${file}: it lies in no room`);
            continue;
        }
        const imports = importsOf(file, readFileSync(join(source, file), 'utf8')).map(one => ({
            ...one,
            target: one.name.startsWith('.') ? resolve(file, one.name) : undefined,
        }));
        faults.push(...imports.flatMap(one => objectionTo(file, one) ?? []).map(objection => `${file}: ${objection}`));
        needs.set(
            file,
            imports.flatMap(({ target, isType, isLate }) => (target && !isType && !isLate ? target : [])),
        );
    }
    return [...faults, ...findCircles(needs).map(circle => `A circle of imports: ${circle.join(' -> ')}`)];
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
    const faults = checkRooms(join(import.meta.dirname, '..', 'src'));
    if (faults.length > 0) process.stderr.write(`${faults.join('\n')}\nThe rules stand in scripts/rooms.mjs.\n`);
    process.exitCode = faults.length > 0 ? 1 : 0;
}
