import { expect, it } from 'vitest';
import { BuildAcknowledgeAlarmOverrides, IsAcknowledgedBy, ParseTimeStamp } from '../Logs/EventNotification';
import { BuildDefaultParametersForCommand, BuildGenericCommandPayload } from '.';

it('acknowledges an alarm whose stamp has no weekday with that very stamp, and knows it again', () => {
    const Date = { _year: '126', _month: '9', _day: '16', _weekday: '255' };
    const Time = { _hour: '10', _minute: '20', _second: '255', _hundredthSeconds: '255' };
    const alarm = { objectType: 0, objectInstance: 1, toStateValue: 3, timeStamp: ParseTimeStamp({ DateTime: { Date, Time } }) };
    const form = BuildDefaultParametersForCommand('SendAcknowledgeAlarm', BuildAcknowledgeAlarmOverrides(alarm));
    const task = { networkKey: '', ...BuildGenericCommandPayload('SendAcknowledgeAlarm', form).parameters };
    expect(task).toMatchObject({ eventTimeStampDay: 16, eventTimeStampWeekday: 255, eventTimeStampSecond: 255 });
    expect([IsAcknowledgedBy(alarm, task), IsAcknowledgedBy(alarm, { ...task, eventTimeStampMinute: 21 })]).toEqual([
        true,
        false,
    ]);
});
