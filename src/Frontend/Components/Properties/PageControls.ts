/** What the pages offer beyond their values. A new button or control is one row here. */
import { Activity, BellRing, ChartLine, Eye, ScanEye, ScrollText, Search } from '@lucide/vue';
import { h, type Component, type FunctionalComponent, type VNode } from 'vue';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { KitButton, KitIconButton } from '../../../PageCommon/Kit';
import { NetworkKeyDecoder } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { LOG_VIEWER_OBJECT_TYPES } from '../../Common/Logs/LogViewerModel';
import { IsMultiStateQuickWritable, ReadUnsigned } from '../../Common/Values/MultiStateQuickWrite';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import { MarkedText } from '../Renderers/LineRenderer';
import BinaryValueQuickWrite from './BinaryValueQuickWrite.vue';
import ColorSwatch from './ColorSwatch.vue';
import FileDownloadButton from './FileDownloadButton.vue';
import FileUploadButton from './FileUploadButton.vue';
import MultiStateQuickWrite from './MultiStateQuickWrite.vue';
import { PropertyText, type ActionRecord, type ObjectPage } from './ObjectPage';

/** Opens a page of the commands window for the device that the object lies in. */
export function OpenCommand({ path }: ObjectPage, commandName: string, parameterOverrides: Record<string, unknown>): void {
    // A path that yields no device key is passed on as it is.
    emitter.emit('commands:open', { path: NetworkKeyDecoder.GetDeviceNetworkKey(path) || path, commandName, parameterOverrides });
}

/** Beside the hero's value; in an object's or a device's action bar; at the end of a row of the object summary. */
export type ControlPlace = 'hero' | 'objectBar' | 'deviceBar' | 'summaryRow';

/**
 * The two callbacks are named as Vue names listeners, so a parent binds them as the events
 * `handleAction` and `refresh`.
 */
interface ControlHost {
    page: ObjectPage;
    onHandleAction?: (record: ActionRecord) => void;
    onRefresh?: () => void;
}

/**
 * One row of the table below. Place, object type and `when` must all agree before `draw` is
 * called, so `draw` can rely on them.
 */
interface PageControl {
    place: ControlPlace;
    /** All types, when absent. */
    objectTypes?: readonly number[];
    when?: (page: ObjectPage) => boolean;
    draw: (host: ControlHost) => VNode;
}

/** `press` answers what it asks of the main window, or acts by itself. */
const button =
    (label: string, icon: Component, tip: string, press: (page: ObjectPage) => ActionRecord | void): PageControl['draw'] =>
    ({ page, onHandleAction }) => {
        // A `press` that acts by itself returns nothing, and then no event goes out. Adding to the
        // monitoring list works this way, while "View log" returns a record.
        function onClick(): void {
            const record = press(page);
            if (record) onHandleAction?.(record);
        }
        return h(KitButton, { icon, tip, onClick }, () => label);
    };

/**
 * A device key adds the device, any other key the single object. The store is fetched at the press
 * and not when the module loads, because a Pinia store needs the application's Pinia to be active.
 */
function Monitor({ path }: ObjectPage): void {
    const store = useMonitorListWatchersStore();
    if (NetworkKeyDecoder.IsDeviceNetworkKey(path)) store.addDevice(path);
    else store.addPath(path);
}

/**
 * The object is added first, so the list already holds it when it opens.
 */
function MonitorAndShow(page: ObjectPage): void {
    Monitor(page);
    useMonitorListWatchersStore().OpenMonitorList();
}

/**
 * Within one place the controls are drawn in the order of these rows. For a Trend Log that gives
 * the monitoring button, then "View Activity Log", then "View log"; moving a row moves its button.
 */
const PAGE_CONTROLS: readonly PageControl[] = [
    {
        place: 'hero',
        objectTypes: [OBJECT_TYPE.BINARY_VALUE],
        draw: ({ page }) => h(BinaryValueQuickWrite, { path: page.path, objectProperties: page.properties }),
    },
    {
        place: 'hero',
        // There is no `objectTypes` here because the function gets the type along with the
        // properties and decides on both.
        when: ({ objectType, properties }) => IsMultiStateQuickWritable(objectType, properties),
        draw: ({ page }) => h(MultiStateQuickWrite, { path: page.path, objectProperties: page.properties }),
    },
    {
        place: 'hero',
        objectTypes: [OBJECT_TYPE.FILE],
        // Compared strictly with 0: a size that hasn't been read isn't 0, so the page doesn't call
        // a file empty before it knows.
        when: ({ properties }) => ReadUnsigned(properties, PROPERTY.FILE_SIZE) === 0,
        draw: () => h(MarkedText, { line: { text: 'Empty file', mark: 'bad' } }),
    },
    {
        place: 'hero',
        objectTypes: [OBJECT_TYPE.COLOR, OBJECT_TYPE.COLOR_TEMPERATURE],
        // `properties` may be missing as a whole, and then the swatch gets an undefined property.
        draw: ({ page }) => h(ColorSwatch, { objectType: page.objectType, property: page.properties?.[PROPERTY.PRESENT_VALUE] }),
    },
    {
        place: 'objectBar',
        objectTypes: [OBJECT_TYPE.FILE],
        // The name and the type are read from the properties at each draw, so a later reply that
        // brings them reaches the button.
        draw: ({ page }) =>
            h(FileDownloadButton, {
                path: page.path,
                objectName: PropertyText(page, 'object-name'),
                fileType: PropertyText(page, 'file-type'),
            }),
    },
    {
        place: 'objectBar',
        objectTypes: [OBJECT_TYPE.FILE],
        // A finished upload asks the page for a refresh, since the values shown were read before
        // the file changed. The download has no such callback, as it leaves the device's file
        // alone.
        draw: ({ page, onRefresh }) => h(FileUploadButton, { path: page.path, onUploaded: onRefresh }),
    },
    {
        place: 'objectBar',
        // The choice is made at each draw, because the key of a device and that of an object
        // differ in both the wording and what gets added. `button` returns a draw function, hence
        // the second call with `host`.
        draw: host =>
            NetworkKeyDecoder.IsDeviceNetworkKey(host.page.path)
                ? button('Add all Devices Objects to Monitoring List', Eye, 'Start Monitoring this Device', Monitor)(host)
                : button('Add Object to Monitoring List', Eye, 'Start Monitoring this Object', Monitor)(host),
    },
    {
        place: 'deviceBar',
        draw: button(
            'Add all objects to monitoring list',
            ScanEye,
            'Add every object on this device to the monitoring list',
            MonitorAndShow,
        ),
    },
    {
        place: 'summaryRow',
        // A row of the summary has room for an icon only, so the words become its label. It acts
        // on the row's own page, not on the selected key.
        draw: ({ page }) =>
            h(KitIconButton, {
                icon: ChartLine,
                label: 'Add this object to the monitoring list',
                small: true,
                onClick: () => MonitorAndShow(page),
            }),
    },
    {
        place: 'objectBar',
        draw: button('View Activity Log', Activity, 'View activity log filtered to this object', ({ path }) => ({
            action: 'viewActivityLog',
            path,
        })),
    },
    {
        place: 'objectBar',
        objectTypes: [OBJECT_TYPE.DEVICE],
        draw: button('Active events', BellRing, "Read this device's active events with GetEventInformation", page => ({
            action: 'eventInformation',
            path: page.path,
            deviceName: PropertyText(page, 'object-name'),
        })),
    },
    {
        place: 'objectBar',
        objectTypes: LOG_VIEWER_OBJECT_TYPES,
        draw: button('View log', ScrollText, "Read this log's records with ReadRange and show them as a table", page => ({
            action: 'logViewer',
            path: page.path,
            objectName: PropertyText(page, 'object-name'),
            recordCount: ReadUnsigned(page.properties, PROPERTY.RECORD_COUNT),
        })),
    },
    {
        place: 'objectBar',
        objectTypes: [OBJECT_TYPE.AUDIT_LOG],
        draw: button('Audit Log Query…', Search, 'Open Commands, Audit Log Query, for this Audit Log', page =>
            OpenCommand(page, 'SendAuditLogQuery', { auditLogInstance: NetworkKeyDecoder.GetObjectInstance(page.path) }),
        ),
    },
];

/**
 * Goes through the whole table for one place and draws what fits the page. It keeps no state of
 * its own, so a change of the page's type or properties is enough to change the set of buttons.
 */
export const PageControls: FunctionalComponent<ControlHost & { place: ControlPlace }> = host =>
    PAGE_CONTROLS.map(({ place, objectTypes, when, draw }) => {
        // An unknown type becomes NaN, which matches no object type, so a row with a list isn't
        // offered. A row without a list yields undefined here, which `?? true` turns into an offer
        // for all types.
        const isForType = objectTypes?.includes(host.page.objectType ?? NaN) ?? true;
        const isOffered = place === host.place && isForType && (when?.(host.page) ?? true);
        // A control that isn't offered leaves null in its position instead of being filtered out.
        // The positions stay the same between draws, so Vue doesn't take one control for its
        // neighbour when another appears.
        return isOffered ? draw(host) : null;
    });
// Declared so that Vue hands over the two listeners as props. Undeclared, they would count as
// attributes to pass to a root element, and this component draws a list that has no single root.
PageControls.props = ['place', 'page', 'onHandleAction', 'onRefresh'];
