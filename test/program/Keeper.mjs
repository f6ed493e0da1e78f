import { createSocket } from 'node:dgram';
import { connect, createServer } from 'node:net';

// Holds a network namespace for as long as the test lives, and opens sockets in it. A socket stays in the namespace in
// which it was made, so the test can use it as its own.
const open = {
    udp: (host, port, hand) => createSocket({ type: 'udp4', reuseAddr: true }).bind(port, host, hand),
    tcp: (host, port, hand) => connect(port, host, hand),
    server: (host, port, hand) => createServer().listen(port, host, hand),
};
process.on('message', ({ id, kind, host, port }) => {
    const hand = () => process.send({ id }, socket, () => kind !== 'tcp' && socket.close());
    const socket = open[kind](host, port, hand);
    socket.on('error', error => process.send({ id, error: error.message }));
});
process.on('disconnect', () => process.exit());
process.on('SIGINT', () => undefined);
process.send({ id: 0 });
