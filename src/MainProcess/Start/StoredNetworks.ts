import { appPaths } from '../../Common/Host/Paths';
import { ReadTextFile } from '../../Common/Host/ReadTextFile';

type Block = Record<string, unknown>;

/** The networks' settings as they stand on disk. The user edits that file: a file that can't be read throws, and any value may be of any type. */
export function ReadStoredNetworks(path = appPaths.PATH_SETTINGS_FILE_JSON): { BACnetIP?: Block; BACnetSC?: Block } {
    const text = ReadTextFile(path) ?? '';
    if (text.trim() === '') return {};
    return (JSON.parse(text) as { network?: { BACnetIP?: Block; BACnetSC?: Block } } | null)?.network ?? {};
}
