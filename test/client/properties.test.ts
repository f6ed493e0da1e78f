/*
 * Writes values to a simulated device through the client's tasks, reads them back and compares the
 * text that the page would get. Each test starts a client of its own with one device, whose analog
 * value has a setpoint with priorities and a property that takes whatever datatype is written.
 * `readBack` asks the device again over the network, so a value counts as written only when the
 * device returns it, not when it acknowledges it.
 */
import { describe, expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { PropertyResultsOf, TextOf, ValueMember } from '../../src/Common/Packet';
import { PROPERTY } from '../../src/Enumerations/Identifiers';
import { Analog, Tagged } from '../site';
import type { TestClient } from '.';
import { StartTestClient } from '.';

const READ = N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const WRITE = N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY;
const element = (propertyIdentifier: number) => ({ objectType: 2, objectInstance: 1, propertyIdentifier });
const { PRESENT_VALUE } = PROPERTY;
const ANYTHING = 512;

const start = (traits = {}) =>
    StartTestClient([
        {
            instance: 7,
            ...traits,
            objects: [
                Analog('analog-value 1', 'Setpoint', 18, 'percent', { 'relinquish-default': 18, [ANYTHING]: Tagged.Real(0) }),
            ],
        },
    ]);

/** Its datatype and its text, as the page gets them. */
async function readBack(client: TestClient, property: number) {
    const { replies } = await client.ask(READ, { networkKey: client.keyOf(7), properties: [element(property)] });
    const { node } = ValueMember(PropertyResultsOf(replies[0])[0]?.value)!;
    // An absent text becomes an empty string, so a written NULL reads back as datatype 0 with no
    // text.
    return [Number(node._datatype), TextOf(node) ?? ''];
}

describe('a write', () => {
    it.each(['single', 'multiple'])('sent as %s reads back as it was typed, in every datatype', async serviceMode => {
        const client = await start();
        // What is typed may be loose: ' TRUE ' loses its blanks and capitals, and '0x16 a0:34' its
        // separators, while a character string keeps its blanks. Parts of a date or time that are
        // left open come back as Any or as asterisks, as '*:30' does.
        const cases: [dataType: number, typed: string, read: string][] = [
            [1, ' TRUE ', 'true'],
            [1, 'false', 'false'],
            [2, '4294967295', '4294967295'],
            [3, '-2147483648', '-2147483648'],
            [4, '-21.7', '-21.7'],
            [5, '1234567.000001', '1234567.000001'],
            [6, '0x16 a0:34', '0x16A034'],
            [7, ' Zuluft Süd ', ' Zuluft Süd '],
            [7, '', ''],
            [8, 'b101100001', 'b101100001'],
            [9, '300', 'Unknown Enumeration Value (300)'],
            [10, '2026-09-20', 'September, 20, 2026, Sunday'],
            [10, '*-12-25', 'December, 25, Any, Any'],
            [11, '14:30:05.5', '14:30:05.50'],
            [11, '*:30', '**:30:**.**'],
            [12, '8:4194303', 'device, 4194303'],
            [0, '', ''],
        ];
        for (const [dataType, value, read] of cases) {
            const properties = [{ ...element(ANYTHING), dataType, value }];
            const { results, notices } = await client.ask(WRITE, { networkKey: client.keyOf(7), serviceMode, properties });
            // Checked before reading back, so a refused write shows as such and not as the
            // leftover value of the case before: one client and one property serve all cases.
            expect([results, notices]).toMatchObject([[{ ok: true }], []]);
            expect(await readBack(client, ANYTHING)).toEqual([dataType, read]);
        }
    });

    it('commands at a priority, and NULL there gives way to the next', async () => {
        const client = await start();
        const seen = [];
        // 20 at priority 10 gives 20; 25 at 8 ranks above it; NULL at 8 uncovers the 20 again;
        // NULL at 10 empties the last slot and leaves the relinquish default, 18.
        for (const [priority, dataType, value] of [
            [10, 4, '20'],
            [8, 4, '25'],
            [8, 0, ''],
            [10, 0, 'null'],
        ]) {
            const properties = [{ ...element(PRESENT_VALUE), dataType, value, usePriority: true, priority }];
            await client.ask(WRITE, { networkKey: client.keyOf(7), properties });
            seen.push((await readBack(client, PRESENT_VALUE))[1]);
        }
        expect(seen).toEqual(['20.0', '25.0', '20.0', '18.0']);
    });

    it('of a constructed value reaches the device as that value', async () => {
        const client = await start();
        // Month 13 and day 32 are no calendar values but special ones, which have to survive as
        // they are: they read back as odd months and the last day.
        const value = { dataType: 10, value: '*-13-32' };
        const parameters = { networkKey: client.keyOf(7), ...element(ANYTHING), valueType: 'applicationPrimitive', value };
        const { replies } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_CONSTRUCTED, parameters);
        expect(replies[0]?.SimpleAckPDU).toBeDefined();
        expect(await readBack(client, ANYTHING)).toEqual([10, 'Odd months, Last day, Any, Any']);
    });
});

describe('a read of many properties, one request each', () => {
    it('keeps to the limit of the bus, and tells its owner once that it was sent', async () => {
        const client = await start({ network: 5, delayMs: 100 });
        const properties = Array.from({ length: 30 }, (_, at) => element(at % 2 ? PRESENT_VALUE : ANYTHING));
        const _meta = { requestId: 'many' };
        // Answers take 100 ms, so none is in after 90 ms, and the five reads counted below are
        // those let out together; the other 25 still wait.
        await client.ask(READ, { networkKey: client.keyOf(7), serviceMode: 'single', properties, _meta }, 90);
        expect(client.site.asked('readProperty')).toHaveLength(5);
        await client.run(1000);
        const { results, replies } = client.outcomeOf('many');
        // The two properties alternate, so a swapped pair of neighbouring replies would show here.
        expect(replies.map(reply => PropertyResultsOf(reply)[0]?.property)).toEqual(
            properties.map(each => each.propertyIdentifier),
        );
        // One result for the whole task, not one for each of its 30 requests.
        expect(results).toMatchObject([{ ok: true }]);
    });
});
