/** Making and deleting objects, and the contents of File objects. */
import { BOUNDS, MAX_INT32 } from '../../../../Common/taskParameters';
import { COMMAND_CATEGORIES } from '../Definitions';
import { PropertyValueItemFields } from './Blocks';
import * as F from './Fields';
import { Category, confirmed } from './Pages';
import { SHARED } from './Shared';

/**
 * Used by both file sections. The list is only a help for choosing: orOther also takes an instance
 * that wasn't discovered, as long as it's within the bounds.
 */
export const FILE_INSTANCE_PICKER = F.select(
    'fileInstance',
    'File',
    F.orOther(BOUNDS.instance),
    { optionsSource: 'discoveredFileObjects', mono: true },
    'The instance of the File object. The list holds those found on the chosen device.',
);

/**
 * The values are the numbers 0 for Stream and 1 for Record, by their place in the list. The write
 * section compares against these numbers, so the order must not change.
 */
const accessMethod = F.choice(
    'fileAccessMethod',
    'Access',
    F.numbered(['Stream', 'Record']),
    F.preset(0),
    "As the file's File_Access_Method says.",
);

/**
 * With the preset 'Object Type' the instance field stays hidden, since the device picks the
 * number. Initial values start with no rows: the empty preset comes after the one-row preset of
 * F.list and replaces it. When writing a file, the access method decides whether the data or the
 * records are shown, never both. The lower end of -1 for the start exists for appending, which
 * only the write section offers.
 */
export const sections = F.DefineSections({
    OBJECT_CREATION: [
        'New object',
        '',
        [
            F.choice(
                'createMode',
                'Create by',
                ['Object Type', 'Object Identifier'],
                F.preset('Object Type'),
                'By type, the device chooses the instance.',
            ),
            F.objectType('objectType', 'Object type', { ignoresContext: true }),
            F.instance(
                'objectInstance',
                'Object instance',
                { ignoresContext: true },
                F.when(F.isNot('createMode', 'Object Type')),
            ),
        ],
    ],
    CREATE_OBJECT_INITIAL_VALUES: [
        'Initial values',
        'Properties that the object starts with.',
        [F.list('initialValues', 'Values', PropertyValueItemFields(77, 7), F.optional, F.preset([]))],
    ],
    ATOMIC_READ_FILE: [
        'File',
        '',
        [
            FILE_INSTANCE_PICKER,
            accessMethod,
            F.number('fileStart', 'Start', BOUNDS.int32, F.preset(0), 'The first byte or record, counted from 0.'),
            F.number('requestedCount', 'Count', BOUNDS.uint32, F.preset(1024), 'How many bytes or records.'),
        ],
    ],
    ATOMIC_WRITE_FILE: [
        'File',
        '',
        [
            FILE_INSTANCE_PICKER,
            accessMethod,
            F.number(
                'fileStart',
                'Start',
                F.range(-1, MAX_INT32),
                F.preset(0),
                'The first byte or record, counted from 0; -1 appends.',
            ),
            F.hex('fileDataHex', 'Data (hex)', 1400, { openFromFile: true }, F.when(F.is('fileAccessMethod', 0))),
            F.area(
                'recordsHex',
                'Records (hex)',
                { mono: true },
                F.when(F.is('fileAccessMethod', 1)),
                'One record on each line.',
            ),
        ],
    ],
});

/**
 * Two categories are spread into one flat list, objects first. Create Object names its own event
 * and adapter, which replace those that the page shorthand derives from the name, because a page's
 * own settings are laid on last. Deleting is marked destructive outright, whereas writing a file
 * depends on where the form says to write.
 */
export const pages = [
    ...Category(COMMAND_CATEGORIES.OBJECT, [
        confirmed(
            ['SendCreateObject', 'Create Object', 'CreateObject'],
            'Makes a new object in a device.',
            [sections.OBJECT_CREATION, sections.CREATE_OBJECT_INITIAL_VALUES],
            {
                backendEvent: 'EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_TYPE',
                payloadAdapter: 'createObject',
                reply: "The new object's identifier",
            },
        ),
        confirmed(
            ['SendDeleteObject', 'Delete Object', 'DeleteObject'],
            'Removes an object from a device.',
            [SHARED.OBJECT_IDENTIFIER],
            {
                sendWarning: "The object and its settings are deleted. This can't be undone.",
                isDestructive: true,
            },
        ),
    ]),
    ...Category(COMMAND_CATEGORIES.FILE, [
        confirmed(
            ['SendAtomicReadFile', 'Atomic Read File', 'AtomicReadFile'],
            'Reads one piece of a file in a device.',
            [sections.ATOMIC_READ_FILE],
            { reply: 'The data' },
        ),
        confirmed(
            ['SendAtomicWriteFile', 'Atomic Write File', 'AtomicWriteFile'],
            'Writes one piece of a file in a device.',
            [sections.ATOMIC_WRITE_FILE],
            {
                reply: 'Where the data was written',
                // Number makes the text '-1' and the number -1 count alike. Appending overwrites
                // nothing, so it gets no warning. An empty start becomes 0 and is warned of, as is
                // a text that isn't a number.
                sendWarning: form => (Number(form.fileStart) === -1 ? '' : 'What the file holds at that place is overwritten.'),
                // The same test as for the warning, so that the two agree; if one changes, the
                // other has to follow.
                isDestructive: form => Number(form.fileStart) !== -1,
            },
        ),
    ]),
];
