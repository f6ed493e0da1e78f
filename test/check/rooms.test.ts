/*
 * Tries checkRooms, which takes a source folder and returns a list of faults, on tiny trees in a
 * temporary folder. Each row of the first test breaks one rule and expects one fault; the second
 * test holds permitted imports and expects none. Many import targets are never written, so those
 * faults have to come from the path in the import alone.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
// @ts-expect-error the scripts are plain JavaScript
import { checkRooms } from '../../scripts/rooms.mjs';

function faultsOf(files: Record<string, string>): string[] {
    const source = mkdtempSync(join(tmpdir(), 'rooms-'));
    // Registered before anything is written, so the folder goes even when the check throws or the
    // test fails.
    onTestFinished(() => rmSync(source, { recursive: true }));
    for (const [file, text] of Object.entries(files)) {
        mkdirSync(dirname(join(source, file)), { recursive: true });
        writeFileSync(join(source, file), text);
    }
    return checkRooms(source);
}

it.each<[Record<string, string>, RegExp]>([
    [{ 'Common/A.ts': "import './B';", 'Common/B.ts': "export * from './A';" }, /^A circle/],
    [{ 'BACnetClient/inbound/A.ts': "import type { B } from '../../Platform/BACnetStack/Codec/B';" }, /may not import/],
    [{ 'Frontend/Layout/A.vue': '<script setup lang="ts">void import("../../Broker/Broker");</script>' }, /may not import/],
    [{ 'Broker/A.ts': "import { B } from '../MainProcess/B';" }, /may not import/],
    [{ 'Common/A.ts': "import { join } from 'node:path';" }, /may not use node:path/],
    [{ 'Frontend/Layout/A.ts': "import { DialogRoot } from 'reka-ui';" }, /may not use reka-ui/],
    [{ 'Frontend/stores/A.ts': "import { B } from '../Layout/B';" }, /may not run code of Frontend\/Layout/],
    [{ 'Frontend/Components/Tree/A.ts': "import { B } from '../Scan/B';" }, /may not run code of/],
    [{ 'Platform/BACnetStack/Server/Model/A.ts': "import { B } from '../Alarms/B';" }, /may not run code of .*\/Alarms/],
    [{ 'Frontend/Common/A.ts': "import { ref } from 'vue';" }, /may not use vue/],
    [{ 'BACnetClient/networking/mstp/A.ts': "import type { B } from '../ip/B';" }, /mstp may not import/],
    [{ 'BACnetClient/networking/core/A.ts': "import { B } from '../ip/B';" }, /core may not import/],
    [{ 'BACnetClient/actions/cov/A.ts': "import { B } from '../who/B';" }, /cov may not import/],
    [{ 'Common/A.ts': "import { B } from './testing/B';" }, /is for tests/],
    [{ 'Elsewhere/A.ts': '' }, /no room/],
])('refuses %j', (files, fault) => {
    // The list must hold that one fault and no more: the circle of A and B in Common, for example,
    // counts once and not once for each file.
    expect(faultsOf(files)).toEqual([expect.stringMatching(fault)]);
});

it('lets a room run code of those below it, and name types of those above', () => {
    // Here inbound and requests name each other, yet make no circle, since requests takes a type
    // alone. Likewise actions/index.ts may join cov and who, though cov itself may not import who.
    const files = {
        'BACnetClient/inbound/A.ts': "import { B } from '../requests/B'; import '../../Platform/BACnetStack';",
        'BACnetClient/requests/B.ts': "import type { A } from '../inbound/A';",
        'Platform/BACnetStack/index.ts': '',
        'BACnetClient/networking/ip/A.ts': "import { B } from '../core/B';",
        'BACnetClient/actions/index.ts': "import { A } from './cov'; import { B } from './who';",
    };
    expect(faultsOf(files)).toEqual([]);
});
