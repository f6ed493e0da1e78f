import { beforeEach, describe, expect, it } from 'vitest';
import { encode } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import { frameWith } from '../../testing/Frames';
import { judge } from '../../testing/Judge';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const PRESENT_VALUE = 85;
const COV_INCREMENT = 22;
const STATUS_FLAGS = 111;
const room = { type: 2, instance: 1 };
const fan = { type: 5, instance: 1 };
const everyNotification = { subscriberProcessIdentifier: 7, monitoredObjectIdentifier: room, issueConfirmedNotifications: false };

let site: Site;
beforeEach(() => {
    site = new Site({
        '2,1': { 77: 'Room', [PRESENT_VALUE]: 21.5, [COV_INCREMENT]: 0.5, [STATUS_FLAGS]: '0000', 117: 62 },
        '5,1': { [PRESENT_VALUE]: 0, [STATUS_FLAGS]: '0000' },
        '2,2': { [PRESENT_VALUE]: 1 },
        '40,1': { [PRESENT_VALUE]: 'A text' },
    });
    for (const { type, instance } of [room, fan, { type: 40, instance: 1 }]) {
        for (const property of [PRESENT_VALUE, STATUS_FLAGS]) {
            site.functions.SetPropertySubscribable(DEVICE_INSTANCE, type, instance, property, true);
        }
    }
    site.functions.SetServiceEnabled(DEVICE_INSTANCE, 41, true);
});

/** Changes a value as the system does, which reports it more than once. */
function change({ type, instance }: typeof room, property: number, value: unknown): string {
    site.table.table[`${type},${instance}`]![property] = value;
    for (const reported of [property, property, STATUS_FLAGS]) {
        expect(site.functions.UpdateValue(DEVICE_INSTANCE, type, instance, reported)).toBe(true);
    }
    return site.after(1);
}

const told = (answer: string) => [...answer.matchAll(/Value:\{(\w+:[^{}]*)\}/g)].map(([, value]) => value);

describe('SubscribeCOV', () => {
    it('is followed by the value at once, then by each real change alone', () => {
        expect(site.ask('subscribeCov', everyNotification)).toBe(
            'SimpleAck then UnconfirmedRequest UnconfirmedCovNotificationRequest:{SubscriberProcessIdentifier:7,' +
                'InitiatingDeviceIdentifier:device, 1234,MonitoredObjectIdentifier:analogValue, 1,TimeRemaining:0,' +
                'ListOfValues:{_count:2,PropertyValue:[{PropertyIdentifier:presentValue,Value:{Real:21.5}},' +
                '{PropertyIdentifier:statusFlags,Value:{BitString:b0000}}]}}',
        );
        expect(change(room, PRESENT_VALUE, 21.5)).toBe('');
        expect(change(room, PRESENT_VALUE, 21.9)).toBe('');
        expect(told(change(room, PRESENT_VALUE, 22))).toEqual(['Real:22.0', 'BitString:b0000']);
        expect(told(change(room, STATUS_FLAGS, '0001'))).toEqual(['Real:22.0', 'BitString:b0001']);
        expect(change(fan, PRESENT_VALUE, 1)).toBe('');
        // 21.8 - 21.7 is less than 0.1 in single precision.
        site.table.table['2,1']![COV_INCREMENT] = 0.1;
        for (const value of [21.7, 21.8]) expect(told(change(room, PRESENT_VALUE, value))).toContain(`Real:${value}`);

        expect(site.ask('subscribeCov', { ...everyNotification, issueConfirmedNotifications: undefined })).toBe('SimpleAck');
        expect(change(room, PRESENT_VALUE, 50)).toBe('');
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('is kept toward a subscriber that takes 50 octets, or refused when the value needs more', () => {
        const subscribe = (monitoredObjectIdentifier: typeof room, more = {}) => {
            const header = { service: 5, invokeId: 1, segmentedResponseAccepted: false, maxSegments: 0, maxApdu: 0 };
            const body = encode(confirmedServices.subscribeCov.request, {
                ...everyNotification,
                monitoredObjectIdentifier,
                ...more,
            });
            const { octets } = frameWith({ kind: 'confirmedRequest', ...header }, body);
            site.wire.inject(site.device, octets, site.peer.address);
            return site.after(0.1);
        };
        expect(told(subscribe(room))).toEqual(['Real:21.5', 'BitString:b0000']);
        expect(told(change(room, PRESENT_VALUE, 30))).toEqual(['Real:30.0', 'BitString:b0000']);
        const text = { type: 40, instance: 1 };
        expect(subscribe(text)).toContain('ErrorCode:covSubscriptionFailed');
        const cancel = () => subscribe(text, { issueConfirmedNotifications: undefined });
        expect(cancel()).toBe('SimpleAck');
        delete site.table.table['40,1']![PRESENT_VALUE];
        expect(cancel()).toBe('SimpleAck');
    });

    it('ends after its lifetime, with the object, or with the device', () => {
        site.ask('subscribeCov', { ...everyNotification, lifetime: 60 });
        site.after(50);
        expect(change(room, PRESENT_VALUE, 30)).toContain('TimeRemaining:10');
        site.after(10);
        expect(change(room, PRESENT_VALUE, 40)).toBe('');

        site.ask('subscribeCov', everyNotification);
        expect(site.functions.RemoveObject(DEVICE_INSTANCE, 2, 1)).toBe(true);
        expect(site.ask('subscribeCov', { ...everyNotification, issueConfirmedNotifications: undefined })).toBe('SimpleAck');
        expect(site.functions.AddObject(DEVICE_INSTANCE, 2, 1)).toBe(true);
        expect(change(room, PRESENT_VALUE, 50)).toBe('');
    });

    it('outlives a connect to its own network, and none to another', () => {
        site.ask('subscribeCov', { ...everyNotification, issueConfirmedNotifications: true });
        site.leaveNetwork();
        expect(change(room, PRESENT_VALUE, 30)).toContain('Real:30');
        site.device.address = Buffer.of(192, 0, 3, 1, 186, 192);
        site.leaveNetwork();
        expect(change(room, PRESENT_VALUE, 40)).toBe('');
    });

    it('is renewed, never doubled, also once the device has another number', () => {
        site.ask('subscribeCov', everyNotification);
        expect(site.functions.UpdateDeviceInstance(DEVICE_INSTANCE, 5)).toBe(true);
        site.ask('subscribeCov', everyNotification);
        site.table.table['2,1']![PRESENT_VALUE] = 30;
        expect(site.functions.UpdateValue(5, 2, 1, PRESENT_VALUE)).toBe(true);
        expect(site.after(1).match(/Real:30/g)).toHaveLength(1);
    });

    it('is refused for what it can not watch or has no room for', () => {
        const subscribe = (instance: number, more = {}) =>
            site.ask('subscribeCov', { ...everyNotification, monitoredObjectIdentifier: { type: 2, instance }, ...more });
        site.functions.SetCOVSettings(DEVICE_INSTANCE, 1, 100);
        expect(subscribe(9)).toContain('ErrorClass:object,ErrorCode:unknownObject');
        expect(subscribe(2)).toContain('ErrorClass:object,ErrorCode:optionalFunctionalityNotSupported');
        expect(subscribe(1, { lifetime: 101 })).toContain('ErrorClass:services,ErrorCode:parameterOutOfRange');
        expect(subscribe(1, { issueConfirmedNotifications: undefined, lifetime: 5 })).toBe('Reject missingRequiredParameter');
        expect(subscribe(1)).toMatch(/^SimpleAck/);
        expect(subscribe(1)).toMatch(/^SimpleAck/);
        expect(subscribe(1, { subscriberProcessIdentifier: 8 })).toContain(
            'ErrorClass:resources,ErrorCode:noSpaceToAddListElement',
        );
    });

    it('tells a subscriber that was out of reach what it has missed', () => {
        const confirmed = { ...everyNotification, issueConfirmedNotifications: true };
        expect(site.ask('subscribeCov', confirmed)).toContain('ConfirmedCovNotificationRequest');
        site.isAcknowledging = false;
        expect(change(room, PRESENT_VALUE, 30).match(/Real:30/g)).toHaveLength(1);
        // The next one waits for the answer to the first.
        expect(change(room, PRESENT_VALUE, 31)).toBe('');
        site.after(20);
        site.isAcknowledging = true;
        expect(site.after(20)).toContain('Real:31.0');

        site.device.isDown = true;
        expect(change(room, PRESENT_VALUE, 32)).toBe('');
        site.device.isDown = false;
        expect(told(site.after(11))).toEqual(['Real:32.0', 'BitString:b0000']);
    });

    it('keeps few notifications open toward a peer, and takes along those of a subscription that ends', () => {
        const subscribe = (subscriberProcessIdentifier: number, issueConfirmedNotifications?: boolean) =>
            site.ask('subscribeCov', { ...everyNotification, subscriberProcessIdentifier, issueConfirmedNotifications });
        site.functions.SetCOVSettings(DEVICE_INSTANCE, 100, 100);
        for (let process = 0; process < 20; process++) subscribe(process, true);
        expect(change(room, PRESENT_VALUE, 30).match(/Real:30/g)).toHaveLength(20);
        site.isAcknowledging = false;
        expect(change(room, PRESENT_VALUE, 40).match(/Real:40/g)).toHaveLength(8);
        for (let process = 0; process < 20; process++) subscribe(process);
        expect(site.after(60)).toBe('');
    });

    it('waits while DeviceCommunicationControl keeps the device from starting anything', () => {
        site.ask('subscribeCov', everyNotification);
        site.functions.SetServiceEnabled(DEVICE_INSTANCE, 17, true);
        site.functions.RegisterCallbackDeviceCommunicationControl(() => true);
        expect(site.ask('deviceCommunicationControl', { enableDisable: 2, timeDuration: 1 })).toBe('SimpleAck');
        expect(change(room, PRESENT_VALUE, 30)).toBe('');
        expect(site.tell('whoIs', {})).toContain('IAmRequest');
        expect(told(site.after(60))).toEqual(['Real:30.0', 'BitString:b0000']);
    });
});

it('SubscribeCOVProperty watches one property by its own increment', () => {
    const subscribe = (propertyIdentifier: number) =>
        site.ask('subscribeCovProperty', {
            ...everyNotification,
            monitoredPropertyIdentifier: { propertyIdentifier },
            covIncrement: 5,
        });
    expect(subscribe(117)).toContain('ErrorClass:property,ErrorCode:notCovProperty');
    expect(subscribe(9999)).toContain('ErrorClass:property,ErrorCode:unknownProperty');
    expect(subscribe(PRESENT_VALUE)).toContain('Real:21.5');
    expect(change(room, PRESENT_VALUE, 26)).toBe('');
    expect(told(change(room, PRESENT_VALUE, 26.5))).toEqual(['Real:26.5', 'BitString:b0000']);
    const active = site.ask('readProperty', {
        objectIdentifier: { type: 8, instance: DEVICE_INSTANCE },
        propertyIdentifier: 152,
    });
    expect(active).toContain('Recipient:{Recipient:{Address:{NetworkNumber:0,MacAddress:0xC0000202BAC0}},ProcessIdentifier:7}');
    expect(judge(site.answers).flat()).toEqual([]);
});

it('SubscribeCOVPropertyMultiple tells changes together, with their times', () => {
    const specification = (monitoredObjectIdentifier: typeof room, propertyIdentifier = PRESENT_VALUE) => ({
        monitoredObjectIdentifier,
        listOfCovReferences: [{ monitoredProperty: { propertyIdentifier }, timestamped: true }],
    });
    const subscribe = (...listOfCovSubscriptionSpecifications: ReturnType<typeof specification>[]) =>
        site.ask('subscribeCovPropertyMultiple', { ...everyNotification, lifetime: 60, listOfCovSubscriptionSpecifications });
    const failed = subscribe(specification(room), specification(fan, 4));
    expect(failed).toContain('ErrorCode:unknownProperty');
    expect(failed).toContain(
        'MonitoredObjectIdentifier:binaryValue, 1,MonitoredPropertyReference:{PropertyIdentifier:activeText}',
    );
    expect(change(room, PRESENT_VALUE, 30)).toBe('');

    expect(subscribe(specification(room), specification(fan))).toMatch(
        /^SimpleAck then .*TimeRemaining:60,Timestamp:.*analogValue, 1.*Real:30.0.*TimeOfChange:.*binaryValue, 1.*BinaryPV:inactive/,
    );
    expect(told(change(fan, PRESENT_VALUE, 1))).toEqual(['BinaryPV:active']);

    const cancel = (...listOfCovSubscriptionSpecifications: ReturnType<typeof specification>[]) =>
        site.ask('subscribeCovPropertyMultiple', { ...everyNotification, listOfCovSubscriptionSpecifications });
    expect([cancel(specification(fan)), cancel(specification({ type: 2, instance: 9 }))]).toEqual(['SimpleAck', 'SimpleAck']);
    expect(change(fan, PRESENT_VALUE, 0)).toBe('');
    expect(told(change(room, PRESENT_VALUE, 40))).toEqual(['Real:40.0']);
    expect(cancel()).toBe('SimpleAck');
    expect(change(room, PRESENT_VALUE, 50)).toBe('');
    expect(judge(site.answers).flat()).toEqual([]);
});
