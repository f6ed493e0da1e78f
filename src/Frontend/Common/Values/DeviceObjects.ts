import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';

export const DEVICE_OBJECT_TYPE = BACNET_OBJECT_TYPE_DEVICE;

/** What the order needs of an object's entry in the device tree. */
interface Listed {
    _meta: { path: string; objectTypeNumeric: number | null; objectInstance: number };
}

export const IsDeviceObjectEntry = ({ _meta }: Listed): boolean =>
    (_meta.objectTypeNumeric ?? Number(_meta.path.split('/').at(-2))) === DEVICE_OBJECT_TYPE;

const rank = (entry: Listed) => (IsDeviceObjectEntry(entry) ? -1 : (entry._meta.objectTypeNumeric ?? Number.MAX_SAFE_INTEGER));

/** The Device object first, then by type number, then by instance. */
export function SortDeviceObjects<Entry extends Listed>(
    objects: Readonly<Record<string, Entry>> | readonly Entry[] | undefined,
): Entry[] {
    const entries: Entry[] = Object.values(objects ?? {});
    return entries.sort((one, other) => rank(one) - rank(other) || one._meta.objectInstance - other._meta.objectInstance);
}
