import { BrokerNames } from '../../Common/BrokerNames';
import { ROUTES } from '../../Common/Link';
import type { HostChannels } from './Host';

const toClient = new Set<string>(ROUTES.filter(({ to }) => to.includes('bacnetClient')).map(({ channel }) => channel));

/** Once the client has stopped, a message to it is not taken: the host alone would take it, and nobody would answer. */
export function WithStoppedClient(host: HostChannels): HostChannels {
    let hasStopped = false;
    host.on(BrokerNames.EVENT_FRONTEND_BACNET_CLIENT_STOPPED, () => (hasStopped = true));
    return { ...host, send: (channel, payload) => !(hasStopped && toClient.has(channel)) && host.send(channel, payload) };
}
