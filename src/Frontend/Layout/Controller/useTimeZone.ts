import { onScopeDispose } from 'vue';
import { EventNames, MessageChannels } from '../../bridge';

const LOOK_EVERY_MS = 30_000;
const presentZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** A page follows the computer from one time zone to the next. The other processes don't: they are told. */
export function useTimeZone(): void {
    let told = presentZone();
    const timer = setInterval(() => {
        const zone = presentZone();
        if (zone !== told && MessageChannels.send(EventNames.EVENT_BROKER_TIME_ZONE, zone)) told = zone;
    }, LOOK_EVERY_MS);
    onScopeDispose(() => clearInterval(timer));
}
