/*
 * Starts the program against a played site for work by hand and stays until its process ends.
 * Options on the command line choose the large or the small site, an MS/TP trunk, a first run and
 * hubs. The trunk has to be open before the program starts, because its start options go into the
 * program's, and it is closed after the program has ended.
 */
import { PlayedTrunk } from '../bus/PlayedTrunk';
import { Campus, EveryType, Pitfalls, Restorable, SmallBuilding } from '../site';
import { Driver } from './Driver';

const asked = (option: string) => process.argv.includes(option);

const devices = asked('--large')
    ? Campus()
    : [...SmallBuilding(), ...Pitfalls(), EveryType(), Restorable(9100, { name: 'Restorable' })];
/** More would make a round of the token too long to work with. */
const MOST_ON_BUS = 32;
const onBus = devices.filter(({ network, routes }) => network === undefined && !routes).slice(0, MOST_ON_BUS);
/**
 * The keys are the index plus one, so the first device gets 1 and a full trunk runs from 1 to 32.
 */
const trunk = asked('--bus')
    ? await new PlayedTrunk({ devices: Object.fromEntries(onBus.map((device, index) => [index + 1, device])) }).open()
    : undefined;
const program = await Driver.start({
    devices,
    ...trunk?.startOptions({ maxMaster: 127 }),
    firstRun: asked('--first-run'),
    hubs: asked('--hubs'),
    onDesktop: true,
});
console.log(
    trunk
        ? `The program is on an MS/TP trunk with ${onBus.length} played devices, behind ${trunk.adapter.path}.`
        : `The program is ${program.computer.address} on a played site of ${devices.length} devices.`,
);
if (program.hubs) {
    const { primary, failover, authority, identity } = program.hubs;
    console.log(`The hubs are ${primary.uri} and ${failover.uri}, their authority ${authority.certificate}.`);
    console.log(`The program's certificate is ${identity.certificate}, its key ${identity.key}.`);
}
console.log(`Its documents lie in ${program.documents} until it is closed.`);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => void program.quit());
// This wait keeps the script going. A process that a signal ended has no code, only null, and
// counts as 1.
process.exitCode = (await program.process.ended) ?? 1;
await program.end();
await trunk?.close();
