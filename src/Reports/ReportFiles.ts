import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ReplaceFile } from '../Common/Host/WriteFileAtomically';
import { DEVICE_FOLDER_DEFAULTS } from './ReportContext';
import type { ReportDevice } from './ReportData';

const MAX_SEGMENT_LENGTH = 96;
/** The process does its other work between two writes, so this is also how much text is made in one go. */
const CHARACTERS_PER_WRITE = 256 * 1024;

function* gathered(pieces: Iterable<string>): Generator<string> {
    let text = '';
    for (const piece of pieces) {
        text += piece;
        if (text.length < CHARACTERS_PER_WRITE) continue;
        yield text;
        text = '';
    }
    yield text;
}

/** A run writes thousands of files and can be repeated: it doesn't wait until the disk has each. */
export const WriteInPieces = (path: string, pieces: Iterable<string>): Promise<void> =>
    ReplaceFile(path, gathered(pieces), { flush: false });

/** Makes a folder that wasn't there, with "-2", "-3" and so on if need be, and answers its name. The disk knows best what it takes for one name. */
export async function MakeNewFolder(parent: string, wish: string): Promise<string> {
    for (let count = 1; ; count++) {
        const name = count === 1 ? wish : `${wish}-${count}`;
        try {
            await mkdir(join(parent, name));
            return name;
        } catch (error) {
            if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        }
    }
}

/** Devices name themselves: nothing is left that could lead out of a folder. */
const SanitizeFolderSegment = (value: string, fallback: string) =>
    value
        .normalize('NFKD')
        .replace(/[^\w-]/g, '')
        .slice(0, MAX_SEGMENT_LENGTH) || fallback;

export const BuildDeviceFolderName = ({ deviceInstance, vendorName, deviceName }: ReportDevice): string =>
    [
        deviceInstance,
        SanitizeFolderSegment(vendorName, DEVICE_FOLDER_DEFAULTS.vendorName),
        SanitizeFolderSegment(deviceName, DEVICE_FOLDER_DEFAULTS.deviceName),
    ].join('-');
