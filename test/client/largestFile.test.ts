/*
 * Sends a file of the largest upload size through the upload procedure to a simulated device,
 * fetches it back with the download procedure over a wire that loses datagrams, and compares the
 * bytes at both ends.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { MAX_UPLOAD_BYTES } from '../../src/Common/Records/Procedures';
import { ContentOf, PlayedFile, Scrambled } from '../site';
import { StartProcedureBench } from './Procedures';

it('uploads and downloads 16 MiB with every seventh datagram lost', { timeout: 600_000 }, async () => {
    const bench = await StartProcedureBench(
        { instance: 7, objects: [PlayedFile(1, Scrambled(10))], loseEvery: 7 },
        { leaps: true },
    );
    const data = Scrambled(MAX_UPLOAD_BYTES);
    writeFileSync(bench.path, data);
    expect(await bench.run('upload', { chunkBytes: 1400 })).toMatchObject({
        status: 'succeeded',
        bytesWritten: data.length,
        warnings: [],
    });
    expect((ContentOf(bench.device.object('file 1')) as Buffer).equals(data)).toBe(true);
    // A path of its own, so that the comparison below can't be met by the file the upload was read
    // from.
    const filePath = join(bench.folder, 'back');
    expect(await bench.run('download', { chunkBytes: 1400, filePath })).toMatchObject({
        status: 'succeeded',
        bytesWritten: data.length,
    });
    expect(readFileSync(filePath).equals(data)).toBe(true);
});
