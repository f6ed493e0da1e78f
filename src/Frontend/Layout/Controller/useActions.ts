/*
 * Routes what the property pane and the event topics ask for to an opened page, a read or a
 * notification. A pane's request goes through HandleAction, which looks its name up in a table;
 * topics either join it there or call the pages directly. A write takes the longest path: its
 * prefill is built first, then the page that suits the value is chosen, and a value that hasn't
 * been read is asked for instead of opening a page.
 */
import type { NumberOrText } from '../../../Common/Tasks';
import { CleanupReadParametersFromContext, SendReadProperty } from '../../BACnetActions/Senders';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { useTopic } from '../../composables/useTopic';
import { NotificationsInstance } from '../../stores/Notifications';
import { BuildWritePrefill, type WriteContext } from './CommandContext';
import { WritePageFor } from './WritePages';
import type { Pages } from './usePages';

/** What the property pane asks of the window. */
export interface PanelAction {
    /**
     * A name in the table of useActions; one that isn't there is ignored without a log entry.
     */
    action: string;
    /** The selected key when absent. */
    path?: string;
    /**
     * Its path goes before the outer one for a refresh or a write. The index is the property to
     * read, not the element of an array, which is arrayIndex.
     */
    context?: WriteContext & { path?: string; index?: NumberOrText };
    deviceName?: string;
    objectName?: string;
    recordCount?: number | null;
}

interface ActionsOptions {
    pages: Pages;
    /**
     * A function, so that each request gets the key selected at that moment.
     */
    selectedKey: () => string;
    HandleDiscoverDevice: (deviceKey: string) => void;
}

/**
 * An anchor counts only with a path: without one the event carries null.
 */
function OpenReference({ path, anchor = '' }: { path?: string; anchor?: string } = {}): void {
    logger.info(`Opening the BACnet Reference Guide${path ? ` at ${path}${anchor && `#${anchor}`}` : ''}`);
    MessageChannels.send(EventNames.EVENT_REFERENCE_GUIDE_OPEN, path ? { path, anchor } : null);
}

/**
 * Names the notification when it is pushed and again when the drawer is told what to highlight, so
 * both must use the same text.
 */
const MUST_BE_READ = 'read-before-write';

/** A value that the device has refused would be asked for again and again. */
function readBeforeWrite(path: string, index: number, page: string, isRefused: boolean): void {
    if (!isRefused) SendReadProperty(CleanupReadParametersFromContext({ path, index }));
    NotificationsInstance.push(MUST_BE_READ, {
        type: 'warning',
        ...(isRefused
            ? {
                  heading: "The device doesn't send what it holds",
                  message: `To write it without having seen it, open Commands and choose ${page}.`,
              }
            : {
                  heading: 'Its value must be read first',
                  message:
                      'Writing it starts from what the device holds. It is being read now: choose Write again once the value shows.',
              }),
        isDismissable: true,
    });
    // Comes after the push, so that the entry exists when the drawer is asked to highlight it.
    emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: MUST_BE_READ });
}

/** Turns the requests of panes and topics into an opened page or a read. */
export function useActions({ pages, selectedKey, HandleDiscoverDevice }: ActionsOptions) {
    // From the pane this gets the path as its filter, since each action is called with the path
    // first. The topic passes a filter of its own, and none gives an empty one.
    const openActivityLog = (initialFilter = '') => pages.HandleDialogEvent({ name: 'ActivityLog', options: { initialFilter } });

    const actions: Record<string, (path: string, request: PanelAction) => void> = {
        viewActivityLog: openActivityLog,
        discoverDevice: HandleDiscoverDevice,
        refresh(path, { context }) {
            // Compared with undefined because 0 is a property identifier too.
            if (context?.index === undefined) return;
            SendReadProperty(CleanupReadParametersFromContext({ path: context.path ?? path, index: context.index }));
        },
        eventInformation(path, { deviceName = '' }) {
            logger.debug(`Opening Active events for ${path}`);
            pages.OpenDialog('EventInformation', path, { deviceName });
        },
        logViewer(path, { objectName = '', recordCount = null }) {
            logger.debug(`Opening the Log Viewer for ${path}`);
            pages.OpenDialog('LogViewer', path, { objectName, recordCount });
        },
        readRange(path) {
            logger.debug(`Opening Read Range for ${path}`);
            pages.OpenCommands(path, { commandName: 'SendReadRange' });
        },
        // Three outcomes: a page of its own for the value, a read when that page would open empty,
        // or Write Property with the prefill. A present value held as a Real, for example, has a
        // datatype and no array index, so no special page is chosen and it goes to Write Property.
        write(path, { context = {} }) {
            const key = context.path || path;
            const prefillWriteProperty = BuildWritePrefill(key, context);
            // Without a property both are undefined, which counts as not yet read rather than
            // refused.
            const { PropertyValue, PropertyAccessError } = context.property ?? {};
            const page = WritePageFor(prefillWriteProperty, PropertyValue);
            if (page && 'unread' in page)
                return readBeforeWrite(key, prefillWriteProperty.propertyIdentifier, page.unread, !!PropertyAccessError);
            pages.OpenCommands(key, page ?? { commandName: 'SendWriteProperty', prefillWriteProperty });
        },
    };

    // An empty path falls back to the selected key as a missing one does.
    const HandleAction = (request: PanelAction): void => actions[request.action]?.(request.path || selectedKey(), request);

    function HandleNextStep(step: 'scan' | 'commands' | 'virtualDevices'): void {
        if (step === 'scan') pages.OpenDiscover();
        else pages.HandleDialogEvent(step === 'commands' ? 'BACnetCommandCatalog' : '#virtual-devices');
    }

    useTopic('commands:open', ({ path, commandName, parameterOverrides = {} }) => {
        const key = path || selectedKey();
        logger.info(`Opening ${commandName || 'Commands'} for ${key}`);
        pages.OpenCommandsFromPage(key, { commandName, parameterOverrides });
    });
    useTopic('activityLog:open', ({ filter }) => openActivityLog(filter));
    // Brings only a path, so the viewer opens with an empty object name and a record count of
    // null.
    useTopic('logViewer:open', ({ path }) => HandleAction({ action: 'logViewer', path }));
    useTopic('reference:open', OpenReference);

    return { HandleAction, HandleNextStep };
}
