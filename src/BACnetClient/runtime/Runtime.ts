import type { Settings } from '../../Common/Host/Settings';
import type { ActionTable } from '../contracts';
import type { InboundContext } from '../inbound/InboundContext';
import type { BACnetWindowMessenger } from './BACnetWindowMessenger';

/** All that a client is made of. The collaborators come last, so that they are looked up when called, never sooner. */
export interface Runtime extends InboundContext {
    messenger: BACnetWindowMessenger;
    actions: ActionTable;
    settings: Pick<Settings, 'load' | 'settings'>;
    NoticeSleepOrMove(): void;
}
