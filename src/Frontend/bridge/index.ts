/** All that the main window reaches of the program around it. Nothing else of the page reads the window's objects. */
import { CreateEnumerations } from '../../Common/BACnetEnumerations';
import { CreatePropertyOrdering } from '../../Common/PropertyOrdering';
import { defaultBACnetEnumerations } from '../../Enumerations/NameTables';
import { defaultPropertyOrdering } from '../../Enumerations/PropertyOrdering';
import { ApplicationSettings } from './ApplicationSettings';
import { HasHost, logger, pageStart } from './Host';
import { ListHost } from './HostLists';

export { BrokerNames as EventNames } from '../../Common/BrokerNames';
export { IS_PRERELEASE } from '../../Common/BuildSettings';
export { networkKeyDecoder as NetworkKeyDecoder } from '../../Common/NetworkKey';
export * as TextTransforms from '../../Common/TextTransforms';
export { ApplicationSettings } from './ApplicationSettings';
export { AutoUpdate } from './AutoUpdate';
export { BacnetScRoute } from './BacnetScRoute';
export { FileDialogs } from './FileDialogs';
export { IsLogging, logger } from './Host';
export { globalSettings, NETWORK_INTERFACES_EVENT } from './HostLists';
export { MessageChannels } from './MessageChannels';
export { MonitorListSettings } from './MonitorListSettings';
export { PushToCloud } from './PushToCloud';
export { TestSequenceFile } from './TestSequenceFile';

/**
 * Undefined when the module was loaded without a host, as is the platform below.
 */
export const IS_DEV = pageStart?.isDev;
export const PLATFORM = pageStart?.platform;
/**
 * The start record's names go first; the built-in table serves when there is no record or it
 * brings none.
 */
export const BACnetEnumerations = CreateEnumerations(() => pageStart?.enumerations ?? defaultBACnetEnumerations);
Object.assign(globalThis, { BACnetEnumerations }); // where the shared value text looks for the user's names
export const PropertyOrdering = CreatePropertyOrdering(() => pageStart?.propertyOrdering ?? defaultPropertyOrdering);

/**
 * Needs a host, else the first request throws. The settings are loaded with a blocking call, so
 * they are there on return. The adapters and serial ports come later: their lists are still empty
 * then, and views follow them as they fill.
 */
export function SetUpBridge(): void {
    ApplicationSettings.load();
    logger.debug('ApplicationSettings loaded');
    void ListHost();
}

// In the window the host was set while Host was imported, so the page is set up before an importer
// of this module runs. Without one, whoever calls SetHost calls SetUpBridge afterwards, as
// FakeBridge does.
if (HasHost()) SetUpBridge();
