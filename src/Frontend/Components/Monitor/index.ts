/*
 * Registers the settings editor as a dialog, with its title looked up at the time of the call.
 */
import { GetLocalization } from '../../lang/Localization';
import { DeclareDialog } from '../../stores/DialogRegistry';
import EditSettings from './EditSettings.vue';

export function DeclareMonitorSettings(): void {
    DeclareDialog('MonitorListEditSettings', EditSettings, { title: GetLocalization('dialogs.MonitorList.EditSettings.title') });
}
