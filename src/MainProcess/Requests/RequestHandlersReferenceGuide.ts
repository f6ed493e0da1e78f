import { BrokerNames } from '../../Common/BrokerNames';
import { loggerObj } from '../../Common/Host/Logger';
import { isLogLevel } from '../../Common/LogLine';
import type { MessageListener } from '../../Platform/Shell';
import type { Program } from '../Program';
import { BringMainWindowForward, fieldsOf, ListenOrTell, textOf } from './RequestHandlersShared';

const guideLogger = loggerObj.child({ label: 'ReferenceGuide' });
const MAX_LOGGED_LENGTH = 2000;

export function RegisterReferenceGuideHandlers(program: Program): void {
    const { shell, services } = program;

    ListenOrTell(program, BrokerNames.EVENT_REFERENCE_GUIDE_OPEN, 'Failed to open the Reference Guide', payload => {
        const { path, anchor } = fieldsOf(payload);
        const topic = payload == null ? null : { path: textOf(path), anchor: textOf(anchor) };
        return program.services.referenceGuide.Open(topic);
    });

    /** Other windows have no business on these channels. */
    const fromGuide = (listener: (payload: unknown) => void): MessageListener => {
        return (from, payload) => void (services.referenceGuide.IsGuideSender(from) && listener(payload));
    };
    shell.listen(
        BrokerNames.EVENT_REFERENCE_GUIDE_READY,
        fromGuide(() => services.referenceGuide.OnReady()),
    );
    shell.listen(
        BrokerNames.EVENT_REFERENCE_GUIDE_FOCUS_BRINDOR,
        fromGuide(() => void BringMainWindowForward(program)),
    );
    shell.listen(
        BrokerNames.EVENT_REFERENCE_GUIDE_LOG,
        fromGuide(payload => {
            const { level, message } = fieldsOf(payload);
            guideLogger[isLogLevel(level) ? level : 'info'](textOf(message).slice(0, MAX_LOGGED_LENGTH));
        }),
    );
}
