import { GetLocalization } from '../../lang/Localization';
import type { Services } from '../../Layout/Services';
import { DeclareDialog } from '../../stores/DialogRegistry';
import { useMonitorListWatchersStore as store } from '../../stores/monitorStore';
import EditSettings from './EditSettings.vue';

/** Declares the settings dialog, and answers what tree and toolbar need of the monitor list. */
export function InstallMonitorList(): NonNullable<Services['monitorList']> {
    DeclareDialog('MonitorListEditSettings', EditSettings, { title: GetLocalization('dialogs.MonitorList.EditSettings.title') });
    return {
        addPath: key => store().addPath(key),
        addPaths: keys => store().addPaths(keys),
        removeDevicePaths: deviceKeys => store().removeDevicePaths(deviceKeys),
        OpenMonitorList: () => store().OpenMonitorList(),
    };
}
