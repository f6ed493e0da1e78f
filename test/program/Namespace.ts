import { execFileSync, spawn, spawnSync, type ChildProcess } from 'node:child_process';
import type { Socket as UdpSocket } from 'node:dgram';
import type { Server, Socket as TcpSocket } from 'node:net';
import { resolve } from 'node:path';
import { until } from '../shell/Parts';
import { BACNET_PORT, LIMITED_BROADCAST, SUBNET, UdpWire } from '../site/Wire';

const isRoot = process.getuid?.() === 0;
/** Who is not root is lent the rights by a user namespace, where the system allows that. */
const unshare = ['unshare', '--net', ...(isRoot ? [] : ['--map-root-user'])];
const PATH = `${process.env.PATH}:/usr/sbin:/sbin`;

/**
 * Nothing that the program sends may leave the machine: without a network of its own it is not started. In CI that is
 * no reason to skip a test: there it fails.
 */
export const canIsolate =
    (!!process.env.CI && process.platform === 'linux') || spawnSync(unshare[0]!, [...unshare.slice(1), 'true']).status === 0;

/** A network namespace without a name: it goes with the processes in it, however the test ends. */
export class Namespace {
    private readonly waiting = new Map<number, (error: string | undefined, socket: unknown) => void>();
    private lastId = 0;

    private constructor(private readonly keeper: ChildProcess) {
        keeper.on('message', ({ id, error }: { id: number; error?: string }, socket) => {
            this.waiting.get(id)?.(error, socket);
            this.waiting.delete(id);
        });
        const fail = () => this.waiting.forEach(answer => answer('There is no network namespace.', undefined));
        keeper.on('error', fail).on('exit', fail);
    }

    /** Namespaces that are to be joined by a cable are opened `beside` each other. */
    static async open(beside?: Namespace): Promise<Namespace> {
        const keeper = [process.execPath, resolve('test', 'program', 'Keeper.mjs')];
        const [file, ...options] = beside ? beside.command('unshare', '--net', ...keeper) : [...unshare, ...keeper];
        const namespace = new Namespace(spawn(file!, options, { stdio: ['ignore', 'ignore', 'inherit', 'ipc'] }));
        await namespace.answer(0);
        namespace.ip('link set lo up');
        return namespace;
    }

    get id(): number {
        return this.keeper.pid ?? 0;
    }

    /** The command line that runs a command inside. */
    command(...command: string[]): [string, ...string[]] {
        return ['nsenter', `--target=${this.id}`, '--net', ...(isRoot ? [] : ['--user', '--preserve-credentials']), ...command];
    }

    ip(...lines: string[]): string {
        const [file, ...options] = this.command('ip', '-batch', '-');
        return execFileSync(file, options, { input: `${lines.join('\n')}\n`, encoding: 'utf8', env: { ...process.env, PATH } });
    }

    bind = (host: string, port: number) => this.socket<UdpSocket>('udp', host, port);
    listen = (host: string, port: number) => this.socket<Server>('server', host, port);
    connect = (port: number) => this.socket<TcpSocket>('tcp', '127.0.0.1', port);

    close(): void {
        this.keeper.kill('SIGKILL');
    }

    private socket<Socket>(kind: 'udp' | 'tcp' | 'server', host: string, port: number): Promise<Socket> {
        this.keeper.send({ id: ++this.lastId, kind, host, port });
        return this.answer(this.lastId);
    }

    private answer<Socket>(id: number): Promise<Socket> {
        return new Promise((resolve, reject) =>
            this.waiting.set(id, (error, socket) => (error ? reject(new Error(error)) : resolve(socket as Socket))),
        );
    }
}

export const ADAPTER = 'eth0';
const GATEWAY = `${SUBNET.prefix}.0.1`;

/** A computer with one adapter, plugged into the switch of a test's network. */
export class Computer {
    address = '';

    constructor(
        readonly namespace: Namespace,
        private readonly centre: Namespace,
        private readonly socket: string,
    ) {}

    /** The adapter loses its carrier, and so leaves the system's list. */
    async pullCable(): Promise<void> {
        this.centre.ip(`link set ${this.socket} down`);
        await until('the cable is out', () => !this.hasCarrier());
    }

    async plugCable(): Promise<void> {
        this.centre.ip(`link set ${this.socket} up`);
        const isUp = (link: string) => this.centre.ip(`link show ${link}`).includes('state UP');
        await until('the cable is in', () => this.hasCarrier() && isUp(this.socket) && isUp('switch'));
    }

    /** One of 10.47.0.0/20: the site's stations lie above. */
    changeAddress(address: string): void {
        this.address = address;
        this.namespace.ip(
            `address flush dev ${ADAPTER}`,
            `address add ${address}/16 broadcast + dev ${ADAPTER}`,
            `route replace default via ${GATEWAY}`,
        );
    }

    private hasCarrier(): boolean {
        return this.namespace.ip(`link show ${ADAPTER}`).includes('state UP');
    }
}

/** A switch that leads nowhere else, with a wire for a played site and with computers for programs. */
export class TestNetwork {
    readonly wire: UdpWire;
    private readonly computers: Namespace[] = [];

    private constructor(readonly centre: Namespace) {
        const { prefix, broadcast } = SUBNET;
        this.wire = new UdpWire({ prefix, port: BACNET_PORT, broadcasts: [broadcast, LIMITED_BROADCAST], bind: centre.bind });
    }

    static async open(): Promise<TestNetwork> {
        const centre = await Namespace.open();
        centre.ip(
            'link add switch address 02:00:00:00:00:01 type bridge',
            `address add ${GATEWAY}/16 broadcast + dev switch`,
            'link set switch up',
            `route add local ${SUBNET.stations} dev lo`,
        );
        return new TestNetwork(centre);
    }

    /** The first is 10.47.0.2, the next 10.47.0.3. */
    async addComputer(): Promise<Computer> {
        const namespace = await Namespace.open(this.centre);
        const number = this.computers.push(namespace) + 1;
        const socket = `socket${number}`;
        this.centre.ip(
            `link add ${socket} type veth peer name ${ADAPTER} netns ${namespace.id}`,
            `link set ${socket} master switch`,
        );
        namespace.ip(`link set ${ADAPTER} up`);
        const computer = new Computer(namespace, this.centre, socket);
        await computer.plugCable();
        computer.changeAddress(`${SUBNET.prefix}.0.${number}`);
        return computer;
    }

    close(): void {
        for (const namespace of [...this.computers, this.centre]) namespace.close();
    }
}
