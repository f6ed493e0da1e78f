/*
 * Takes the report that the BACnet client could not start, logs it, shows one fatal message and
 * ends the program with exit code 1. The flag isShowingErrorDialog in the program's state is set
 * before the message and not cleared here, so a further report is logged and goes no further.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import type { Program } from '../Program';
import { fieldsOf, logger, textOf } from './RequestHandlersShared';

const CLOSING = 'The application will now close.';

/**
 * Only the phase 'module_loading' gets the list of likely causes; any other phase, or none, gets
 * the general text. Blank lines part the paragraphs, while the causes are joined by single line
 * breaks and so stay together as one list.
 */
function describeFailure(phase: unknown, message: string): string {
    if (phase !== 'module_loading')
        return [
            'The BACnet client failed to start properly. This may be due to configuration issues.',
            `Error: ${message}`,
            'Please check the application logs for more detailed information.',
            CLOSING,
        ].join('\n\n');
    const causes = [
        'This may be caused by:',
        '• The native MS/TP thread module (MSTPThread) is missing',
        '• The build is incomplete',
        "• The system's runtime libraries are missing",
    ];
    return [
        'The BACnet client failed to load required modules. This typically indicates missing native dependencies.',
        `Error: ${message}`,
        causes.join('\n'),
        'Please make sure the application was built completely.',
        CLOSING,
    ].join('\n\n');
}

/** Without its protocol stack the program is of no use: it says why, and ends. */
export function RegisterClientStartupErrorHandler({ shell, state, showFatal, exit }: Program): void {
    shell.listen(BrokerNames.EVENT_BACNET_CLIENT_STARTUP_ERROR, (_, payload) => {
        // Written out before the flag is looked at, so that the log also holds what a duplicate
        // report said.
        const data = JSON.stringify(payload);
        logger.error('=== BACnet Client startup error IPC event received ===');
        logger.error(`Error data received: ${data}`);
        logger.error(`isShowingErrorDialog flag: ${state.isShowingErrorDialog}`);
        if (state.isShowingErrorDialog) return logger.error('Error dialog already showing, ignoring duplicate error event');
        // Set before the box opens, so that a report arriving while it is up already counts as a
        // duplicate.
        state.isShowingErrorDialog = true;
        const { phase, message } = fieldsOf(payload);
        logger.error(`Processing BACnet Client startup error from renderer process: ${data}`);
        logger.error('About to show error dialog to user');
        // A report with an empty message still gives a full text, with the line "Error: unknown".
        showFatal('BACnet Client Startup Error', describeFailure(phase, textOf(message) || 'unknown'));
        logger.error('Error dialog completed, forcing application exit');
        void exit(1);
    });
}
