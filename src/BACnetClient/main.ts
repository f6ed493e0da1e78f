import { BrokerNames } from '../Common/BrokerNames';
import { loggerObj, SetUpLogger } from '../Common/Host/Logger';
import { IpcLogTransport } from '../Common/Logger';
import type { CommandResult, Task } from '../Common/Tasks';
import type { Link } from '../Common/Link';
import { channels as endpoint } from '../Platform/Shell/NodeWindowSide';

const channels: Link<'bacnetClient'> = endpoint;

SetUpLogger(IpcLogTransport((channel, line) => channels.send(channel, line)));
const logger = loggerObj.child({ label: 'BACnetClient' });

/** No network is connected in this version: a request is answered at once, so that nobody waits for it. */
function refuseTask(task: Task): void {
    const { requestId } = task.parameters._meta ?? task._meta ?? {};
    channels.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, task);
    if (!requestId) return;
    channels.send(BrokerNames.EVENT_BROKER_COMMAND_RESULT, {
        requestId,
        ok: false,
        reason: "This version can't send requests to the network yet.",
        action: task.action,
        timeStamp: new Date().toISOString(),
    } satisfies CommandResult);
}

channels.on(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH, refuseTask);
channels.on(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSING, () => channels.send(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSED));

channels.send(BrokerNames.EVENT_BACNET_CLIENT_READY);
logger.debug('Ready');
channels.send(BrokerNames.EVENT_MAIN_WINDOW_READY, 'bacnet-client');
