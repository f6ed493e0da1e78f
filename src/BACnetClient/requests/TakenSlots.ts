/*
 * Groups open requests by admission key, so that whoever applies a limit can see which requests
 * use it up, and reports each key on which a request ends. Adding and deleting derive the key from
 * the request's station, so that must stay the same in between.
 */
import { GetAdmissionKey, GetStationKey } from '../scheduling/Stations';
import type { OpenRequest } from './OpenRequest';

const NONE: ReadonlySet<OpenRequest> = new Set();

/** The open requests by the limit that they share. */
export class TakenSlots {
    private readonly byAdmissionKey = new Map<string, Set<OpenRequest>>();
    private tellFreed: (admissionKey: string) => void = () => {};

    onFreed(listener: (admissionKey: string) => void): void {
        this.tellFreed = listener;
    }

    /** The requests that share the limit of this key. */
    sharedWith(networkKey: string): ReadonlySet<OpenRequest> {
        // This is the live set, not a copy: it changes with later additions and deletions.
        return this.byAdmissionKey.get(GetAdmissionKey(GetStationKey(networkKey))) ?? NONE;
    }

    add(request: OpenRequest): void {
        const admissionKey = GetAdmissionKey(request.station);
        const requests = this.byAdmissionKey.get(admissionKey);
        if (requests) requests.add(request);
        else this.byAdmissionKey.set(admissionKey, new Set([request]));
    }

    delete(request: OpenRequest): void {
        const admissionKey = GetAdmissionKey(request.station);
        const requests = this.byAdmissionKey.get(admissionKey);
        requests?.delete(request);
        if (requests?.size === 0) this.byAdmissionKey.delete(admissionKey);
        // Told last, so that a listener that looks at the set finds the request already gone.
        this.tellFreed(admissionKey);
    }

    clear(): void {
        // The keys are copied first, since clearing the map loses them, and the listener hears of
        // them only once all sets are gone.
        const freed = [...this.byAdmissionKey.keys()];
        this.byAdmissionKey.clear();
        for (const admissionKey of freed) this.tellFreed(admissionKey);
    }
}
