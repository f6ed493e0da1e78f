// node scripts/reference.mjs [objects/device ...]: what the BACnet reference and the help lack, all or what begins so.
import { makeReference } from './build.mjs';
import { installPackages } from './setup.mjs';

installPackages();
const { holes, faults } = await makeReference();
const wanted = process.argv.slice(2);

function print(title, found) {
    const shown = found.filter(line => wanted.length === 0 || wanted.some(start => line.startsWith(start)));
    if (shown.length > 0) process.stdout.write(`${title} (${shown.length}):\n${shown.map(line => `    ${line}\n`).join('')}`);
    return shown.length;
}

const count = print('Not written yet', holes) + print('Wrong', faults);
if (count === 0) process.stdout.write('Nothing is missing or wrong.\n');
process.exitCode = count > 0 ? 1 : 0;
