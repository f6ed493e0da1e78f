/*
 * Puts one network and one link error into the stores, then compares the wording in the footer, on
 * the Connect page and, when the connection is lost, in the offline note. The settings, the
 * Brindor state and the network state are filled before anything is mounted, so all the components
 * draw on the same situation.
 */
import { DOMWrapper, enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, it } from 'vitest';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import type { KnownNetworkName, NetworkErrorCode } from '../../../Common/Records/Network';
import { FakeBridge } from '../../bridge/testing';
import ConnectPage from '../../Components/Connect/ConnectPage.vue';
import { useBrindorStore } from '../../stores/Brindor';
import { useNetworkStateStore } from '../../stores/NetworkState';
import OfflineNote from '../Body/OfflineNote.vue';
import ConnectionStatus from './ConnectionStatus.vue';

// The Connect page is attached to the shared document body, where one left from an earlier row
// could be found first.
enableAutoUnmount(afterEach);

const REASON = 'Check the cable.';
const PRIMARY = "Devices that are at the primary hub don't answer.";
const RETRIES = 'The connection to the hub was lost. The Brindor keeps trying to join again.';

// The heading and its explanation are joined without a space, as text() returns them: "No token"
// and REASON give "No tokenCheck the cable." Rows without a note expect none.
it.each<[KnownNetworkName, NetworkErrorCode, { footer: string[]; connectPage: string; note?: string }]>([
    [
        'BACnetIP',
        'CONNECTION_LOST',
        { footer: ['BACnet/IP is away', REASON], connectPage: `Network away${REASON}`, note: REASON },
    ],
    ['BACnetIP', 'NO_TOKEN', { footer: ['BACnet/IP is away', REASON], connectPage: `Network away${REASON}` }],
    [
        'BACnetSC',
        'CONNECTION_LOST',
        {
            footer: ['BACnet/SC', 'Connecting through BACnet/SC…'],
            connectPage: `Connecting${RETRIES}`,
            note: 'The connection was lost, and the Brindor keeps trying to restore it.',
        },
    ],
    ['BACnetSC', 'FAILOVER_HUB', { footer: ['BACnet/SC', REASON], connectPage: `At the failover hub${PRIMARY}` }],
    ['BACnetMSTP', 'NO_TOKEN', { footer: ['BACnet MS/TP', REASON], connectPage: `No token${REASON}` }],
    ['BACnetMSTP', 'UNHEARD', { footer: ['BACnet MS/TP', REASON], connectPage: `Nobody heard${REASON}` }],
])('what ails the link is said wherever one looks (%s, %s)', async (networkName, code, said) => {
    // The key of the tested network comes last in the settings: for BACnetIP it overrides the
    // disabled entry, for the others that entry stays, so one network is enabled. Only
    // CONNECTION_LOST leaves no active transport and the state at connecting.
    setActivePinia(createPinia());
    const isDown = code === 'CONNECTION_LOST';
    const network = { BACnetIP: { enabled: false }, [networkName]: { enabled: true, primaryHub: 'wss://10.0.0.5:4443' } };
    FakeBridge({ settings: { network } });
    const activeTransport = isDown ? null : networkName;
    useBrindorStore().applyState({ brindor: { instance: 7, name: '' }, activeTransport } as BrindorState);
    useNetworkStateStore().applyStateChange({
        ...{ networkName, enabled: true, state: isDown ? 'connecting' : 'connected' },
        error: { code, message: REASON },
    });
    const footer = mount(ConnectionStatus).get('button');
    mount(ConnectPage, { attachTo: document.body });
    await flushPromises();
    // toEqual treats an undefined note like a missing one, which suits the rows where the link is
    // up. The note's fixed opening is cut off; if its wording differed, replace would leave it in
    // and the comparison would fail.
    expect({
        footer: [footer.text(), footer.attributes('aria-description')],
        connectPage: new DOMWrapper(document.body).get('.state [role=status]').text(),
        note: isDown ? mount(OfflineNote).text().replace('Not connected: these values were read earlier. ', '') : undefined,
    }).toEqual(said);
});
