/*
 * Checks the line beside the Send button: the target in brackets, followed by the answer so far.
 * The cases show that one property names its object, that several leave only the device, and how a
 * failure and values read back are worded.
 */
import { expect, it } from 'vitest';
import type { PropertyElement } from '../../../../Common/Tasks';
import type { CommandResultEntry } from './CommandResultEntry';
import { NewsText } from './NewsText';

const valve = (propertyIdentifier: number) => ({ objectType: 1, objectInstance: 3, propertyIdentifier }) as PropertyElement;
/**
 * What a case passes as more is spread last, so it can replace whatever the defaults set, the
 * payload included.
 */
const sent = (properties: PropertyElement[], more: Partial<CommandResultEntry>): CommandResultEntry => ({
    ...{ requestId: 'A', commandName: 'SendWriteProperty', action: 'bacnetClient:SendWriteProperty', sentAt: '', status: 'ok' },
    ...{ payload: { networkKey: '/IP/10.0.0.5:47808/0//7', properties }, ...more },
});

it.each<[PropertyElement[], Partial<CommandResultEntry>, string]>([
    [[valve(85)], {}, '(Analog Output 3, device 7)'],
    [[valve(85)], { readBack: ['Analog Output 3, Present Value = 40.0'] }, '(Analog Output 3, device 7) Present Value = 40.0'],
    [[valve(85)], { reason: 'No reply came, 3 times.' }, '(Analog Output 3, device 7) No reply came, 3 times.'],
    [[valve(85), valve(77)], { reason: 'No reply came, 3 times.' }, '(device 7) No reply came, 3 times.'],
    [[valve(85), valve(77)], { readBack: ['one', 'two'] }, '(device 7) 2 values read back'],
])('the line beside Send says of %j with %j: %s', (properties, more, text) => {
    expect(NewsText(sent(properties, more))).toBe(text);
});
