import { availableParallelism } from 'node:os';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

const pages = ['src/{Frontend,PageCommon,MonitorList,ReferenceGuide}/**/*.test.ts', 'test/pages/**/*.test.ts'];
const program = ['test/{program,shell}/**/*.test.ts'];
// What takes longer than all the rest of its kind together, or a real browser.
const slow = ['test/client/largestFile.test.ts', 'test/pages/night.test.ts', 'test/kit/**/*.test.ts'];

export default defineConfig({
    plugins: [vue()],
    test: {
        // They end what hangs: a busy machine takes many times as long as a quiet one.
        testTimeout: 120_000,
        hookTimeout: 120_000,
        expect: { poll: { timeout: 20_000 } },
        setupFiles: ['test/SetUp.ts'],
        env: { LOG_LEVEL: 'error' },
        projects: [
            {
                extends: true,
                test: { name: 'units', include: ['{src,test}/**/*.test.ts'], exclude: [...pages, ...program, ...slow] },
            },
            { extends: true, test: { name: 'pages', include: pages, exclude: slow, environment: 'happy-dom' } },
            { extends: true, test: { name: 'slow', include: slow } },
            // Real windows take much of the machine: after the others, and a few files at once. Each program in them has a
            // display and a network of its own, so that none takes another's focus or clipboard or hears its devices.
            {
                extends: true,
                test: {
                    name: 'program',
                    include: program,
                    testTimeout: 300_000,
                    maxWorkers: Math.max(1, Math.round(availableParallelism() / 3)),
                    sequence: { groupOrder: 1 },
                },
            },
        ],
    },
});
