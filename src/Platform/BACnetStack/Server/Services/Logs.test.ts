/*
 * Checks ReadRange from the outside, by asking a simulated site and matching the text of its
 * answers. The setup makes one list with three entries, the device's active subscriptions, and one
 * trend log that stays empty. The first serves for selecting items and for the refusals of lists
 * without numbers or time stamps, the second for the remaining refusals.
 */
import { expect, it } from 'vitest';
import type { ValueOf } from '../../Codec/Type';
import type { confirmedServices } from '../../Messages/Services';
import { judge } from '../../testing/Judge';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const device = { type: 8, instance: DEVICE_INSTANCE };
const log = { type: 20, instance: 1 };
const ACTIVE_COV_SUBSCRIPTIONS = 152;
const LOG_BUFFER = 131;

it('ReadRange gives the items of any list, and refuses what has no numbers, no time stamps or no items', () => {
    const site = new Site({ '2,1': { 85: 1 }, '2,2': { 85: 1 }, '2,3': { 85: 1 } });
    const { functions } = site;
    // ReadRange is service 35 and is switched on before the first question.
    functions.SetServiceEnabled(DEVICE_INSTANCE, 35, true);
    functions.AddTrendLogObject(DEVICE_INSTANCE, 1, 2, 1, 85, false, 0, 10, false, 0);
    for (const instance of [1, 2, 3]) {
        // Each property is made subscribable before its subscription is asked for. The process
        // identifier equals the instance, which makes the entries recognisable as 1, 2 and 3.
        functions.SetPropertySubscribable(DEVICE_INSTANCE, 2, instance, 85, true);
        site.ask('subscribeCov', {
            subscriberProcessIdentifier: instance,
            monitoredObjectIdentifier: { type: 2, instance },
            issueConfirmedNotifications: false,
            lifetime: 600,
        });
    }
    const read = (
        objectIdentifier: { type: number; instance: number },
        propertyIdentifier: number,
        more: Partial<ValueOf<typeof confirmedServices.readRange.request>> = {},
    ) => site.ask('readRange', { objectIdentifier, propertyIdentifier, ...more });
    // Joins the identifiers in the order of the answer, so '23' proves both the choice and the
    // order. The pattern takes one digit, enough for these three.
    const subscribers = (answer: string) => [...answer.matchAll(/ProcessIdentifier:(\d)/g)].map(([, id]) => id).join('');

    const all = read(device, ACTIVE_COV_SUBSCRIPTIONS);
    // The flags stand for first item, last item and more items: b110 says that the answer holds
    // both ends and nothing is left over.
    expect([subscribers(all), /ResultFlags:(\w+),ItemCount:(\d)/.exec(all)!.slice(1)]).toEqual(['123', ['b110', '3']]);
    // A negative count runs backwards from the reference: index 3 and count -2 select items 2 and
    // 3, still given in ascending order. Item 1 is absent, hence b010.
    const last = read(device, ACTIVE_COV_SUBSCRIPTIONS, { range: { byPosition: { referenceIndex: 3, count: -2 } } });
    expect([subscribers(last), /ResultFlags:(\w+),ItemCount:(\d)/.exec(last)!.slice(1)]).toEqual(['23', ['b010', '2']]);
    expect(judge(site.answers.slice(-2)).flat()).toEqual([]);

    const time = { hour: 1, minute: 2, second: 3, hundredths: 4 };
    // Month 6 makes a real date, Sunday 1 June 2025, as years count from 1900. Month 255 means
    // unspecified, and such a time can't serve as a reference.
    const byTime = (month: number) => ({
        range: { byTime: { referenceTime: { date: { year: 125, month, day: 1, weekday: 7 }, time }, count: 1 } },
    });
    // The order of the checks shows in the codes: property 77 exists on the log but isn't a list,
    // while 85 is missing there and is refused before the list test.
    const refusals: [answer: string, code: string][] = [
        [
            read(device, ACTIVE_COV_SUBSCRIPTIONS, { range: { bySequenceNumber: { referenceSequenceNumber: 1, count: 1 } } }),
            'listItemNotNumbered',
        ],
        [read(device, ACTIVE_COV_SUBSCRIPTIONS, byTime(6)), 'listItemNotTimestamped'],
        [read(log, LOG_BUFFER, byTime(255)), 'parameterOutOfRange'],
        [read(log, LOG_BUFFER, { range: { byPosition: { referenceIndex: 1, count: 0 } } }), 'parameterOutOfRange'],
        [read(log, LOG_BUFFER, { propertyArrayIndex: 1 }), 'propertyIsNotAnArray'],
        [read(log, 77), 'propertyIsNotAList'],
        [read(log, 85), 'unknownProperty'],
        [read({ type: 20, instance: 2 }, LOG_BUFFER), 'unknownObject'],
    ];
    // The closing brace in the pattern ends the code, so a longer code with the same beginning
    // doesn't pass.
    for (const [answer, code] of refusals) expect(answer).toMatch(new RegExp(`^Error.*ErrorCode:${code}}`));
    expect(site.ask('readProperty', { objectIdentifier: log, propertyIdentifier: LOG_BUFFER })).toMatch(/readAccessDenied/);
    // An empty log is no error: without a range the answer has no flag set and a count of 0.
    expect(read(log, LOG_BUFFER)).toMatch(/ResultFlags:b000,ItemCount:0/);
});
