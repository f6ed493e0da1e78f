/*
 * Times two jobs on zip files that it first writes to a temporary folder: reading the certificates
 * and keys issued for a whole site, and refusing a package with far too much in it. Both run
 * inside `timed`, which watches duration, pauses of the event loop and memory growth together. A
 * job that ends the wrong way throws, so no figure is given for it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ReadBacnetScImportSource } from '../src/PageServices/BacnetSc/ImportSources';
import { extractBacnetScPackage } from '../src/PageServices/BacnetSc/Package';
import { WriteZip } from '../src/PageServices/BacnetSc/Zip';
import { CertificateAuthority } from '../test/site';
import { bar, type Benchmark } from './Benchmark';

const ALLOWED_MS = 1000;

/**
 * Buffers lie outside the JavaScript heap, hence `external` is added to it.
 */
function heldMB(): number {
    const { heapUsed, external } = process.memoryUsage();
    return (heapUsed + external) / 1e6;
}

/** The main process carries every message: how long does it stand still meanwhile, and how much more does it hold? */
async function timed(work: () => Promise<unknown>) {
    // Present only when Node runs with `--expose-gc`; without it, garbage of earlier work may be
    // collected meanwhile and lower `grown`.
    globalThis.gc?.();
    const before = heldMB();
    const start = performance.now();
    let [last, longest, grown] = [start, 0, 0];
    const beat = () => {
        const now = performance.now();
        // The right side is worked out with the old `last`: beats at 10 and 50 ms give a
        // standstill of 40.
        [last, longest, grown] = [now, Math.max(longest, now - last), Math.max(grown, heldMB() - before)];
    };
    const timer = setInterval(beat, 1);
    await work();
    // Counts the stretch since the last timer tick and moves `last` to the end, which `took`
    // relies on.
    beat();
    clearInterval(timer);
    return { took: last - start, longest, grown };
}

/** An authority's answer for a whole site, and a small package that would fill the disk. */
const benchmark: Benchmark = async load => {
    const devices = load === 'small' ? 4 : 160;
    const folder = mkdtempSync(join(tmpdir(), 'bench-certificates-'));
    const at = (name: string) => join(folder, name);
    try {
        const authority = new CertificateAuthority(folder);
        const files: Record<string, Buffer> = { 'set/issuer/iss-1.pem': readFileSync(authority.certificate) };
        for (let device = 1; device <= devices; device++) {
            const { certificate, key } = authority.issue(`device ${device}`);
            const port = `set/device-${device}/port-1`;
            files[`${port}/opr-1.pem`] = readFileSync(certificate);
            files[`${port}/key-1.pem`] = readFileSync(key);
            files[`${port}/csr-1.pem`] = readFileSync(certificate.replace(/pem$/, 'csr'));
        }
        writeFileSync(at('response.zip'), await WriteZip(files));
        const reading = await timed(async () => {
            const found = await ReadBacnetScImportSource(at('response.zip'), async path => path);
            if (found.devices.filter(({ checks }) => checks.keyMatches).length !== devices)
                throw new Error('A key was not found.');
        });

        // One buffer of zeros serves all names, so 1 GB of content (4000 × 250,000) needs only one
        // such buffer as input; the small load makes 150 MB, which must be refused as well.
        const octets = Buffer.alloc(250_000);
        const names = Array.from({ length: load === 'small' ? 600 : 4000 }, (_, index) => `${index}.pem`);
        writeFileSync(at('large.bacnetsc'), await WriteZip(Object.fromEntries(names.map(name => [name, octets]))));
        // Being unpacked is the failure here: the second handler turns only the refusal into
        // success, not the error raised by the first.
        const refusing = await timed(() =>
            extractBacnetScPackage(at('large.bacnetsc'), at('packages')).then(
                () => Promise.reject(new Error('It was unpacked.')),
                () => undefined,
            ),
        );
        return [
            bar(`certificates of ${devices} devices read`, reading.took, 'ms', ALLOWED_MS),
            bar('a package of 1 GB refused', refusing.took, 'ms', ALLOWED_MS),
            bar('held for that', refusing.grown, 'MB', 100),
            bar('longest standstill of either', Math.max(reading.longest, refusing.longest), 'ms', 100),
        ];
    } finally {
        rmSync(folder, { recursive: true });
    }
};

export default benchmark;
