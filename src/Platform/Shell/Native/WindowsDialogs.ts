/*
 * Shows message boxes with MessageBoxW and file dialogs through COM. COM methods have no exported
 * names, so `call` finds them by their place in the object's table, with pointers of 8 bytes.
 * `askFile` creates the dialog, lets `setUp` configure it, shows it and only then reads the path.
 * The thread is blocked until the user answers; cancelling a file dialog gives an empty path, and
 * other failures of showing it throw.
 */
import koffi from 'koffi';
import type { FileRequest, MessageRequest } from './HostRequest';

const messageIcons = { error: 0x10, question: 0x20, warning: 0x30, info: 0x40 };
const TO_FOREGROUND = 0x10000;
/** For a box without a parent: the program's next window would cover it. */
const ABOVE_ALL = 0x40000;
/** Times the index of the button that Enter chooses. */
const DEFAULT_BUTTON = 0x100;
/** The system's boxes have fixed buttons: OK; OK and Cancel; Yes, No and Cancel. By number of buttons: the kind, and answer to index. */
const boxes: Record<number, { type: number; answers: Record<number, number> }> = {
    1: { type: 0, answers: { 1: 0 } },
    2: { type: 1, answers: { 1: 0, 2: 1 } },
    3: { type: 3, answers: { 6: 0, 7: 1, 2: 2 } },
};

const PER_MONITOR_AWARE_V2 = -4;

/** Before the process's first window: the system would enlarge a picture of its dialogs on a scaled display. */
export function drawSharply(): void {
    const user = koffi.load('user32.dll');
    try {
        // Two cases lead on to the older call: the function returns false for a value the system
        // does not know, and koffi throws when the function does not exist.
        if (user.func('bool __stdcall SetProcessDpiAwarenessContext(intptr_t)')(PER_MONITOR_AWARE_V2)) return;
    } catch {
        // Windows 10 has it since 2016, and this value of it since 2017
    }
    user.func('bool __stdcall SetProcessDPIAware()')(); // sharp on the main display
}

export function askMessage({ icon, title, text, buttons, defaultButton, parent = 0 }: MessageRequest): number {
    // Any other number of buttons gets the box with OK alone.
    const { type, answers } = boxes[buttons.length] ?? boxes[1]!;
    const show = koffi
        .load('user32.dll')
        .func('int __stdcall MessageBoxW(intptr_t, const char16_t *, const char16_t *, uint32_t)');
    const place = parent ? TO_FOREGROUND : TO_FOREGROUND | ABOVE_ALL;
    // A warning with two buttons, the second as default and no parent, gives 0x30 | 1 | 0x100 |
    // 0x50000 = 0x50131.
    const look = messageIcons[icon] | type | (DEFAULT_BUTTON * defaultButton) | place;
    // In a box of three, No returns 7 and becomes index 1. Closing a box of two counts as Cancel,
    // 2, and becomes index 1. An answer outside the table, such as 0 for a failure, becomes -1.
    return answers[show(parent, text, title, look) as number] ?? -1;
}

/**
 * Flags to be combined: `keepFolder` stops the dialog from changing the process's working folder,
 * and `filesOnly` admits only items with a file system path, which `askFile` asks for at the end.
 */
const options = {
    overwritePrompt: 0x2,
    keepFolder: 0x8,
    pickFolders: 0x20,
    filesOnly: 0x40,
    pathMustExist: 0x800,
    fileMustExist: 0x1000,
};
const optionsOf = {
    open: options.fileMustExist,
    save: options.overwritePrompt,
    folder: options.pickFolders,
};
/** Places of the methods in the table of IFileDialog, and of IShellItem's GetDisplayName in its own. */
const method = {
    show: 3,
    setFileTypes: 4,
    setOptions: 9,
    setFolder: 12,
    setFileName: 15,
    setTitle: 17,
    setOkButtonLabel: 18,
    getResult: 20,
    setDefaultExtension: 22,
    getDisplayName: 5,
};
const classes = { open: 'DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7', save: 'C0B4E2F3-BA21-4773-8DBA-335EC946EB8B' };
const fileDialogInterface = '42F85136-DB7E-439C-85F1-E4075D135FC8';
const shellItemInterface = '43826D1E-E718-42EE-BC55-A1E261C37BFE';
const APARTMENT_THREADED = 2;
const IN_PROCESS = 1;
const FILE_SYSTEM_PATH = 0x80058000;
const CANCELLED = 0x800704c7;

type ComObject = unknown;

/**
 * The first three groups are stored with the low byte first, the rest as written:
 * 00112233-4455-6677-8899-AABBCCDDEEFF begins with the bytes 33 22 11 00 55 44 77 66 88 99.
 */
function guid(text: string): Buffer {
    const [first = '', second = '', third = '', ...rest] = text.split('-');
    const bytes = Buffer.alloc(16);
    bytes.writeUInt32LE(parseInt(first, 16), 0);
    bytes.writeUInt16LE(parseInt(second, 16), 4);
    bytes.writeUInt16LE(parseInt(third, 16), 6);
    Buffer.from(rest.join(''), 'hex').copy(bytes, 8);
    return bytes;
}

/**
 * Negative results are failures; zero and positive ones are successes. The shift shows the code as
 * unsigned, in the form in which Windows codes are usually written.
 */
function check(code: number): void {
    if (code < 0) throw new Error(`the file dialog failed with 0x${(code >>> 0).toString(16)}`);
}

/**
 * Kept by parameter list, so methods with equal parameters share one prototype; the map's size
 * gives each new one a name of its own.
 */
const prototypes = new Map<string, ReturnType<typeof koffi.proto>>();

/** Calls a method of an interface by its place in the interface's table. */
function call(object: ComObject, place: number, parameters: string, ...values: unknown[]): number {
    // An object begins with the pointer to its table. Place 9 lies 72 bytes into that table, and
    // the object itself is the first argument of the method.
    const table = koffi.decode(object, 'void *') as unknown;
    const address = koffi.decode(table, place * 8, 'void *') as unknown;
    let prototype = prototypes.get(parameters);
    if (!prototype)
        prototypes.set(parameters, (prototype = koffi.proto(`int32_t __stdcall Method${prototypes.size}(void *${parameters})`)));
    return koffi.call(address, prototype, object, ...values) as number;
}

/** COMDLG_FILTERSPEC: pairs of pointers; the texts must outlive the call. */
function filterList({ filters = [] }: FileRequest): { list: Buffer; texts: Buffer[] } {
    // Images with png and jpg becomes the two texts "Images" and "*.png;*.jpg", each in UTF-16
    // with a closing null.
    const texts = filters
        .flatMap(({ name, extensions }) => [name, extensions.map(extension => `*.${extension}`).join(';')])
        .map(text => Buffer.from(`${text}\0`, 'utf16le'));
    const list = Buffer.alloc(8 * texts.length);
    // These are bare addresses that the garbage collector does not see, so the texts are returned
    // along with the list.
    texts.forEach((text, index) => list.writeBigUInt64LE(koffi.address(text), 8 * index));
    return { list, texts };
}

/**
 * Returns the buffers that the caller must keep until the dialog has closed.
 */
function setUp(dialog: ComObject, request: FileRequest): Buffer[] {
    const { kind, title, buttonLabel, folder, file, filters = [] } = request;
    call(
        dialog,
        method.setOptions,
        ', uint32_t',
        options.filesOnly | options.keepFolder | options.pathMustExist | optionsOf[kind],
    );
    if (title) call(dialog, method.setTitle, ', const char16_t *', title);
    if (buttonLabel) call(dialog, method.setOkButtonLabel, ', const char16_t *', buttonLabel);
    if (file) call(dialog, method.setFileName, ', const char16_t *', file);
    if (folder) {
        const item: ComObject[] = [null];
        const parse = koffi
            .load('shell32.dll')
            .func('int32_t __stdcall SHCreateItemFromParsingName(const char16_t *, void *, void *, _Out_ void **)');
        // A folder that cannot be resolved is passed over, and the dialog opens in a place of its
        // own choice.
        if (parse(folder, null, guid(shellItemInterface), item) >= 0) call(dialog, method.setFolder, ', void *', item[0]);
    }
    if (filters.length === 0 || kind === 'folder') return [];
    const { list, texts } = filterList(request);
    call(dialog, method.setFileTypes, ', uint32_t, void *', filters.length, list);
    // The first filter's extension is added to a name typed without one: "report" becomes
    // "report.json". "*" is no extension to add.
    const extension = filters[0]?.extensions[0];
    if (kind === 'save' && extension && extension !== '*')
        call(dialog, method.setDefaultExtension, ', const char16_t *', extension);
    return [list, ...texts];
}

export function askFile(request: FileRequest): string {
    const ole = koffi.load('ole32.dll');
    // COM has to be initialised on this thread before an object is created, and the system's
    // dialogs need a single-threaded apartment.
    ole.func('int32_t __stdcall CoInitializeEx(void *, uint32_t)')(null, APARTMENT_THREADED);
    const create = ole.func('int32_t __stdcall CoCreateInstance(void *, void *, uint32_t, void *, _Out_ void **)');
    const made: ComObject[] = [null];
    check(
        create(
            guid(classes[request.kind === 'save' ? 'save' : 'open']),
            null,
            IN_PROCESS,
            guid(fileDialogInterface),
            made,
        ) as number,
    );
    const dialog = made[0];
    const held = setUp(dialog, request);
    const answer = call(dialog, method.show, ', intptr_t', request.parent ?? 0);
    // Using `held` after the dialog has closed keeps the buffers reachable while it is open.
    held.length = 0;
    // Koffi returns the code signed, as -2147023673; unsigned it equals `CANCELLED`. This test
    // comes before `check`, which would throw.
    if (answer >>> 0 === CANCELLED) return '';
    check(answer);
    const item: ComObject[] = [null];
    const path: unknown[] = [null];
    check(call(dialog, method.getResult, ', _Out_ void **', item));
    check(call(item[0], method.getDisplayName, ', uint32_t, _Out_ void **', FILE_SYSTEM_PATH, path));
    // The length -1 reads up to the closing null.
    return koffi.decode(path[0], 'char16_t', -1) as string;
}
