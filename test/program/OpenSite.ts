import { Campus, EveryType, Restorable, SmallBuilding } from '../site';
import { Driver } from './Driver';

const asked = (option: string) => process.argv.includes(option);

const devices = asked('--large') ? Campus() : [...SmallBuilding(), EveryType(), Restorable(9100, { name: 'Restorable' })];
const program = await Driver.start({ devices, firstRun: asked('--first-run'), onDesktop: true });
console.log(`The program is ${program.computer.address} on a played site of ${devices.length} devices.`);
console.log(`Its documents lie in ${program.documents} until it is closed.`);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => void program.quit());
process.exitCode = (await program.process.ended) ?? 1;
await program.end();
