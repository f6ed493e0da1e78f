import { expect, it } from 'vitest';
import type { CovSubscription } from '../../../Common/Records/CovSubscriptions';
import { BACnetEnumerations } from '../../bridge';
import { ToCovSubscriptionRows } from './CovSubscriptionsModel';

const active = {
    ...{
        status: 'active',
        autoRenew: false,
        networkKey: '/IP/10.0.0.5:47808/0//12',
        monitoredObjectType: 0,
        monitoredObjectInstance: 1,
    },
    ...{ monitoredPropertyIdentifier: null, propertyArrayIndex: null, lifetime: 3600, expiresAt: 3_725_900, notifications: 0 },
} as CovSubscription;

it('words each subscription, and lists the live ones first', () => {
    const changes: Partial<CovSubscription>[] = [
        { status: 'expired', networkKey: '/IP/10.0.0.5:47808/5/0A', monitoredPropertyIdentifier: 87, propertyArrayIndex: 0 },
        { status: 'cancelling' },
        { status: 'expired', networkKey: '/SC/wss%3A%2F%2Fhub/0/0A2F14010001/' },
        { monitoredObjectInstance: 3, expiresAt: -1, notifications: 3 },
        { monitoredObjectInstance: 2, lifetime: 0, expiresAt: null },
        {},
    ];
    const list = changes.map(change => ({ ...active, ...change }));
    expect(ToCovSubscriptionRows(list, 0, (value, table) => BACnetEnumerations.GetNameByValue(value, table))).toMatchObject([
        {
            device: 'Device 12 at 10.0.0.5:47808',
            object: 'analog-input (0), 1',
            property: '',
            timeLeft: '1:02:05',
            received: 'None yet',
        },
        { lifetime: 'No expiry', timeLeft: "Doesn't expire", canAutoRenew: false, canCancel: true },
        { timeLeft: '0:00', received: '3' },
        { timeLeft: '', canRenew: false, canAutoRenew: false, canCancel: false },
        { device: '0A2F14010001 at wss://hub' },
        {
            device: '10.0.0.5:47808 (network 5, address 0A)',
            property: 'priority-array (87) [0]',
            canRenew: true,
            canCancel: false,
        },
    ]);
});
