import type { Answers, ToMain } from '../Common/Link';
import type { AppWindow, MessageListener } from '../Platform/Shell';

/** The main process's end of the channels. What arrives can be anything: it is the listener's to check. */
export interface ChannelEndpoint {
    listen(channel: ToMain, listener: MessageListener): void;
    unlisten(channel: ToMain, listener: MessageListener): void;
    handle<C extends keyof Answers>(
        channel: C,
        handler: (from: AppWindow, payload: unknown) => Answers[C] | Promise<Answers[C]>,
    ): void;
}

/** The windows that the broker carries messages between. */
export interface BrokerWindows {
    frontend?: AppWindow;
    bacnetClient?: AppWindow;
    monitorListWindow?: AppWindow;
    referenceGuide?: AppWindow;
}
