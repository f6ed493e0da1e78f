import { createSocket } from 'node:dgram';
import { connect } from 'node:net';

// Holds a network namespace for as long as the test lives, and opens sockets in it. A socket stays in the namespace in
// which it was made, so the test can use it as its own.
process.on('message', ({ id, kind, host, port }) => {
    const hand = () => process.send({ id }, socket, () => kind === 'udp' && socket.close());
    const socket =
        kind === 'udp' ? createSocket({ type: 'udp4', reuseAddr: true }).bind(port, host, hand) : connect(port, host, hand);
    socket.on('error', error => process.send({ id, error: error.message }));
});
process.on('disconnect', () => process.exit());
process.on('SIGINT', () => undefined);
process.send({ id: 0 });
