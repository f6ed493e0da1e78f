import { flushPromises } from '@vue/test-utils';
import { expect, it, vi } from 'vitest';
import type { AnyProgressMessage } from '../../../Common/Records/Procedures';
import { EventNames } from '../../bridge';
import { SuggestedFileName } from '../../Common/Values/FileNames';
import { DEVICE, OpenPane } from './testing';

// The second argument, 3, is the number used when the name is blank, as in "file-3.csv". An
// extension that the name already ends in isn't added again, whatever its case, and a type without
// a known extension leaves the name as it is. A run of slashes becomes one underscore.
it.each([
    ['Config: A//B', 'TEXT/plain; charset=utf-8', 'Config_ A_B.txt'],
    [' ', 'CSV', 'file-3.csv'],
    ['trend.CSV', 'text/csv', 'trend.CSV'],
    ['../feed', 'application/atom+xml', '.._feed.xml'],
    ['a', 'binary', 'a.bin'],
    ['a', '.tar.gz', 'a.tar.gz'],
    ['a', 'image/webp', 'a'],
    ['a', 'Trend data', 'a'],
])('offers to save "%s" of the type "%s" as "%s"', (name, type, offered) => {
    expect(SuggestedFileName(name, 3, type)).toBe(offered);
});

async function openFile() {
    const pane = OpenPane();
    const dialog = vi.fn(() => '/files/a.bin');
    const reveal = vi.fn();
    // One mock answers both the save and the select dialog, so that its call count covers
    // downloads and uploads alike.
    pane.host.answer(EventNames.EVENT_MAIN_SAVE_FILE, dialog);
    pane.host.answer(EventNames.EVENT_MAIN_SELECT_FILE, dialog);
    pane.host.answer(EventNames.EVENT_MAIN_REVEAL_SAVED_FILE, reveal);
    const open = (instance: number) => pane.show(['file', instance], { 'file-size': 400 });
    await open(3);
    let sequence = 0;
    return {
        ...pane,
        dialog,
        reveal,
        open,
        line: () =>
            pane.view
                .findAll('[data-transfer] [role="status"]')
                .map(line => line.text())
                .join(),
        async press(label: string) {
            await pane.press(label);
            await flushPromises();
        },
        async hear(message: object, bytesDone?: number) {
            // The start stays the first task even after a cancel was sent. Its id begins with the
            // mode, so splitting "upload-…" at the dashes gives the `mode` of the message too.
            const requestId = pane.tasks()[0]?.parameters._meta?.requestId;
            const event = bytesDone === undefined ? undefined : { progress: { bytesDone, bytesTotal: 400 } };
            // `message` is spread last and can override any member. An overridden `sequence` still
            // uses up a number of the counter.
            const whole = {
                mode: requestId?.split('-')[0],
                requestId,
                sequence: ++sequence,
                status: 'running',
                event,
                ...message,
            };
            pane.host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, whole as AnyProgressMessage);
            await flushPromises();
        },
    };
}

it('starts one download for a double click, and follows that one alone', async () => {
    const pane = await openFile();
    // Both presses go out before the dialog has answered, so the second finds the first one still
    // choosing and gets the empty text.
    await Promise.all([pane.press('Download file'), pane.press('Download file')]);
    expect(pane.dialog).toHaveBeenCalledOnce();
    expect(pane.tasks()).toMatchObject([{ parameters: { networkKey: DEVICE, deviceInstance: 1200, fileInstance: 3 } }]);
    await pane.hear({}, 100);
    // Sequence 1 was already taken by the message with 100 octets, so this late copy with 50 is
    // dropped; the next message is dropped for its foreign request id. The line stays at 100 of
    // 400, 25%.
    await pane.hear({ sequence: 1 }, 50);
    await pane.hear({ requestId: 'other', status: 'failed' });
    expect(pane.line()).toBe('Read 100 of 400 octets (25%)');
    await pane.hear({ status: 'succeeded', bytesWritten: 401, warnings: ['It grew.'] });
    expect(pane.line()).toBe('Saved 401 octets to /files/a.bin. It grew.');
    expect(pane.reveal).toHaveBeenCalledExactlyOnceWith('/files/a.bin');
});

it('keeps a question and a transfer with the File that they are about', async () => {
    const pane = await openFile();
    await pane.press('Upload file');
    await pane.open(4);
    expect(pane.buttons('Replace it')).toEqual([]);
    await pane.press('Upload file');
    await pane.press('Keep it');
    expect(pane.tasks()).toEqual([]);

    await pane.press('Upload file');
    await pane.press('Replace it');
    await pane.open(3);
    // This progress belongs to the upload of File 4 while the page shows File 3. It is kept under
    // the path of File 4 and appears once that page is opened again.
    await pane.hear({}, 200);
    expect(pane.line()).toBe('');
    await pane.open(4);
    expect(pane.line()).toBe('Wrote 200 of 400 octets (50%)');
    await pane.press('Cancel upload');
    expect(pane.tasks()[1]?.action).toBe(EventNames.EVENT_BACNET_CLIENT_CANCEL_FILE_UPLOAD);
    await pane.hear({ status: 'cancelled' });
    expect(pane.line()).toBe("Upload cancelled. The device's file may be partly written.");
    expect(pane.view.emitted('refresh')).toBeUndefined();
});

it.each([
    [false, 'Upload failed. No.'],
    [true, "Upload failed. No. The device's file may be partly written."],
])('warns of a failed upload that has changed the file (%s)', async (isChanged, line) => {
    const pane = await openFile();
    await pane.press('Upload file');
    await pane.press('Replace it');
    // Spreading `false` adds nothing, so the first case sends no `done`, and `deviceChanged` stays
    // false.
    await pane.hear({ status: 'failed', reason: 'No.', ...(isChanged && { done: 'partly' }) });
    expect(pane.line()).toBe(line);
});

it('tells of a start that the client refuses', async () => {
    const pane = await openFile();
    await pane.press('Download file');
    const requestId = pane.tasks()[0]?.parameters._meta?.requestId ?? '';
    // A refused start is told by a command result, not by a progress message, and is matched by
    // the request id alone.
    pane.host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, {
        requestId,
        ok: false,
        outcome: 'notSent',
        reason: 'Busy.',
        action: '',
        timeStamp: '',
    });
    await flushPromises();
    expect(pane.line()).toBe('Download failed. Busy. Nothing was saved.');
});
