import { DeclareDialog } from '../../stores/DialogRegistry';
import NetworkMap from './NetworkMap.vue';

/**
 * Registers the dialog when called, with a fixed title that isn't localized.
 */
export const DeclareNetworkMap = (): void => DeclareDialog('NetworkMap', NetworkMap, { title: 'Networks', fullscreen: true });
