/*
 * Checks that a hosted device's open notification is used up by its first answer, and that a later
 * request under the same invoke id ends it.
 */
import { expect, it } from 'vitest';
import type { BACnetJSONPacket } from '../../Common/Packet';
import { HostedNotifications } from './HostedNotifications';

const STATION = '/IP/192.0.2.7:47808/0//7';
/**
 * Holds just the two members that `noteSent` reads, hence the cast.
 */
const request = (_serviceChoice: string) =>
    ({ BACnetPacket: { ConfirmedRequestPDU: { _invokeId: '5', _serviceChoice } } }) as BACnetJSONPacket;

it('takes an answer once, and none to a later request of the user under the same number', () => {
    const notifications = new HostedNotifications();
    notifications.noteSent(request('confirmedEventNotification'), STATION);
    expect([1, 2].map(() => notifications.isAnswered(STATION, '5'))).toEqual([true, false]);
    notifications.noteSent(request('confirmedEventNotification'), STATION);
    notifications.noteSent(request('readProperty'), STATION);
    expect(notifications.isAnswered(STATION, '5')).toBe(false);
});
