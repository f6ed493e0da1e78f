import { SpacedWords, textOf } from './Words';

/** The names that the standard writes with hyphens or capitals, found by their letters alone. */
const SERVICE_NAMES = new Map(
    [
        'Who-Is',
        'I-Am',
        'Who-Has',
        'I-Have',
        'Who-Am-I',
        'You-Are',
        'UTC Time Synchronization',
        'Unconfirmed COV Notification',
        'Confirmed COV Notification',
        'Unconfirmed COV Notification Multiple',
        'Confirmed COV Notification Multiple',
        'Subscribe COV',
        'Subscribe COV Property',
        'Subscribe COV Property Multiple',
        'I-Am-Router-To-Network',
        'Who-Is-Router-To-Network',
        'I-Could-Be-Router-To-Network',
        'Reject-Message-To-Network',
        'Router-Busy-To-Network',
        'Router-Available-To-Network',
        'Initialize-Routing-Table',
        'Initialize-Routing-Table-Ack',
        'Establish-Connection-To-Network',
        'Disconnect-Connection-To-Network',
        'What-Is-Network-Number',
        'Network-Number-Is',
    ].map(name => [name.replace(/[- ]/g, '').toLowerCase(), name]),
);

/** A service, a reason or a link's message, from the decoder's name to the standard's. */
export const FormatServiceName = (name: unknown): string =>
    SERVICE_NAMES.get(textOf(name).toLowerCase()) ?? SpacedWords(name).replace(/\b[a-z]/g, start => start.toUpperCase());
