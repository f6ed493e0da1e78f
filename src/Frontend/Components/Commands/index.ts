/*
 * Registers the command catalog as a fullscreen dialog under the name BACnetCommandCatalog; the
 * call must come before that dialog is opened.
 */
import { GetLocalization } from '../../lang/Localization';
import { DeclareDialog } from '../../stores/DialogRegistry';
import CommandCatalog from './CommandCatalog.vue';

export function DeclareCommandsDialog(): void {
    DeclareDialog('BACnetCommandCatalog', CommandCatalog, {
        type: 'BACnetCommand',
        title: GetLocalization('dialogs.BACnetCommandCatalog.title', 'en', 'BACnet Commands'),
        fullscreen: true,
    });
}
