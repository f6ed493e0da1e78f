/*
 * Turns the numbers that others on the network already use into a single warning. The list mixes
 * device instances with the word 'network', and each of three cases adds its own sentence: the
 * Brindor's instance, those of virtual devices, and the virtual network's number. The same facts
 * choose the heading and the page that the notice opens.
 */
import type { Messenger } from '../../contracts';
import { SendNotification } from '../../networking/errors/ConnectionNotices';
import type { OwnNumber } from '../virtual/OwnNumbers';

const MOST_NAMED = 10;

function listed(instances: readonly number[]): string {
    // With 12 instances, 10 are named and "and 2 more" follows; with exactly 10, `more` is 0 and
    // all are named.
    const more = instances.length - MOST_NAMED;
    const named = instances.slice(0, MOST_NAMED).join(', ');
    return more > 0 ? `${named} and ${more} more` : named;
}

/** Tells the user what of ours the network has already, what that means and what to do. */
export function NotifyTakenNumbers(
    sender: Pick<Messenger, 'SendBACnetMessageQueue'>,
    taken: readonly OwnNumber[],
    brindor: number | undefined,
    network: number | null,
): void {
    // The cast is needed because this filter doesn't narrow the type by itself.
    const devices = taken.filter(number => number !== 'network' && number !== brindor) as number[];
    const sentences: string[] = [];
    // With `brindor` undefined nothing in the list matches, so this sentence is left out.
    if (taken.some(number => number === brindor))
        sentences.push(
            `Another device has the Brindor's own instance ${brindor}. You can go on working, but the Brindor no longer announces itself. Choose another instance on the Connect page.`,
        );
    if (devices.length > 0)
        sentences.push(
            `Another device has the instance of a virtual device of yours: ${listed(devices)}. Until you connect elsewhere, the virtual one stays silent. To use it here, give it another instance in Settings, Virtual devices.`,
        );
    if (taken.includes('network'))
        sentences.push(
            `Another router leads to network ${network}, which is the number of your virtual network. Until you connect elsewhere, all virtual devices stay silent. To use them here, choose another network number in Settings, Virtual devices, and restart the Brindor.`,
        );
    // An empty list ends here, which also keeps `every` below from being true for want of entries.
    if (sentences.length === 0) return;
    // If the Brindor's instance and a virtual one are both taken, the notice opens the virtual
    // devices; only the Brindor's alone leads to the network page.
    const isVirtual = devices.length > 0 || taken.includes('network');
    const message = sentences.join(' ');
    SendNotification(
        sender,
        {
            type: 'warning',
            heading: taken.every(number => number === 'network')
                ? 'Virtual network number already in use'
                : 'Device instance already in use',
            message,
            advice: message,
            action: { type: 'dialog', href: isVirtual ? '#virtual-devices' : '#network' },
        },
        'taken-numbers',
    );
}
