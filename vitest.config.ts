import { mkdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

// Tests never write into the developer's own documents.
const documents = join(tmpdir(), `brindor-tests-${process.pid}`);
mkdirSync(documents, { recursive: true });
process.on('exit', () => rmSync(documents, { recursive: true, force: true }));

export default defineConfig({
    plugins: [vue()],
    test: {
        include: ['src/**/*.test.ts', 'test/**/*.test.ts'],
        testTimeout: 30_000,
        hookTimeout: 60_000,
        env: { LOG_LEVEL: 'error', QRV_BACNET_BRINDOR_DOCUMENTS_DIR: documents },
    },
});
