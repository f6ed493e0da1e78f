import { accessSync, constants, realpathSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const windowsPlaces = [
    'Google\\Chrome\\Application\\chrome.exe',
    'Microsoft\\Edge\\Application\\msedge.exe',
    'Chromium\\Application\\chrome.exe',
];
const linuxNames = [
    'google-chrome-stable',
    'google-chrome',
    'chromium',
    'chromium-browser',
    'microsoft-edge-stable',
    'microsoft-edge',
];

function isProgram(file: string): boolean {
    try {
        accessSync(file, constants.X_OK);
        return true;
    } catch {
        return false;
    }
}

/** Every installed Chrome, Edge and Chromium, the best first; SHELL_BROWSER names the one to use. */
export function findBrowsers(environment: NodeJS.ProcessEnv = process.env, platform = process.platform): string[] {
    if (environment.SHELL_BROWSER) return [environment.SHELL_BROWSER];
    if (platform === 'win32') {
        const roots = [environment.PROGRAMFILES, environment['PROGRAMFILES(X86)'], environment.LOCALAPPDATA].filter(
            root => root !== undefined,
        );
        return windowsPlaces.flatMap(place => roots.map(root => join(root, place))).filter(isProgram);
    }
    const folders = new Set([
        ...(environment.PATH ?? '').split(delimiter).filter(Boolean),
        '/usr/bin',
        '/opt/google/chrome',
        '/snap/bin',
    ]);
    const places = linuxNames.flatMap(name => [...folders].map(folder => join(folder, name))).filter(isProgram);
    const found = places.filter((file, index) => places.findIndex(other => realpathSync(other) === realpathSync(file)) === index);
    // A snap sees neither hidden folders of the home nor the system's temporary ones: only when there is nothing else.
    const isSnap = (file: string) => file.startsWith('/snap/');
    return [...found.filter(file => !isSnap(file)), ...found.filter(isSnap)];
}
