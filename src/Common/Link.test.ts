import { expect, it } from 'vitest';
import type { ChannelEndpoint } from '../Broker/Types';
import { BrokerNames as N } from './BrokerNames';
import { MaySend, type Link } from './Link';

it('keeps a page from the channels of the client window and the main process', () => {
    const maySend = MaySend('frontend');
    expect(maySend(N.EVENT_BROKER_BACNET_QUEUE_PUSH)).toBe(true);
    const others = [
        N.EVENT_BROKER_COMMAND_RESULT,
        N.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH,
        N.EVENT_BACNET_CLIENT_STARTUP_ERROR,
        N.EVENT_STATS_CLEAR,
        N.EVENT_REFERENCE_GUIDE_LOG,
        'made:up',
    ];
    expect(others.filter(maySend)).toEqual([]);
});

/** These never run: the type check fails when one of their lines compiles. */
export function misuseInMain(main: ChannelEndpoint): void {
    // @ts-expect-error no such channel
    main.listen('broker:NoSuch', () => undefined);
    // @ts-expect-error a text for a number
    main.handle(N.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH, () => '7');
    // @ts-expect-error a payload that was not checked
    main.listen(N.EVENT_MAIN_OPEN_WEB, (_, address: string) => address);
}

export async function misuse(page: Link<'frontend'>): Promise<string> {
    // @ts-expect-error a wrong payload
    page.send(N.EVENT_MAIN_OPEN_WEB, 5);
    // @ts-expect-error no payload
    page.send(N.EVENT_BROKER_BACNET_QUEUE_PUSH);
    // @ts-expect-error another window's channel
    page.send(N.EVENT_BACNET_CLIENT_READY);
    // @ts-expect-error the sender's name of a message in place of the one it arrives with
    page.on(N.EVENT_BROKER_COMMAND_RESULT, () => undefined);
    // @ts-expect-error a request sent as a message
    page.send(N.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH);
    // @ts-expect-error a wrong answer
    return await page.invoke(N.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH);
}
