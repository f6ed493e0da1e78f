/*
 * Runs the main window's data against the test client, with the fake bridge between them. What the
 * window sends goes through host.onSend to the client after a delay; what the client posts comes
 * back through page.onMessage to the bridge. Both directions are joined before useMainData() runs,
 * so messages from its setup find their way. Time is virtual: until() and scan() move the clock,
 * so fake timers must be in place.
 */
import { createPinia, setActivePinia } from 'pinia';
import { onTestFinished, vi } from 'vitest';
import { effectScope, ref } from 'vue';
import { ROUTES } from '../../src/Common/Link';
import { EventNames } from '../../src/Frontend/bridge';
import { FakeBridge } from '../../src/Frontend/bridge/testing';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { useMainData } from '../../src/Frontend/Layout/Controller/useMainData';
import { useNetworkStateStore } from '../../src/Frontend/stores/NetworkState';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { StartTestClient } from '../client';
import type { DeviceDescription } from '../site';

/**
 * Undefined for a channel without a route: towards the client such a message is dropped, towards
 * the window it keeps its own channel name.
 */
const arrivesAs = (channel: string) => ROUTES.find(route => route.channel === channel)?.arrivesAs;

/** The main window's data, without its views, joined to the real client and played devices in virtual time. */
export async function StartMainData(devices: DeviceDescription[], settings: object = {}) {
    const client = await StartTestClient(devices);
    const host = FakeBridge({ settings });
    const { tell } = client as { tell(channel: string, payload: unknown): void };
    const { deliver } = host as { deliver(channel: string, payload: unknown): void };
    /** How long a message to the client is on its way; undefined when it never arrives. */
    const road: { delayMs?: number } = { delayMs: 0 };

    host.onSend = (channel, payload) => {
        const name = arrivesAs(channel);
        // The delay is read at sending, so a later change leaves messages under way alone. Even 0
        // needs the clock to move.
        if (name && road.delayMs !== undefined) setTimeout(tell, road.delayMs, name, payload);
    };
    client.page.isStanding = true; // the page reports for itself
    client.page.onMessage = (channel, payload) => {
        // Object() turns null or undefined into an empty object, so the destructuring can't throw.
        const { action, parameters } = Object(payload) as { action: string; parameters: unknown };
        if (channel === EventNames.EVENT_BROKER_MESSAGE_QUEUE_PUSH) deliver(action, parameters);
        else if (channel === EventNames.EVENT_BROKER_SEND_BACNET_ERROR)
            deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { error: payload });
        else deliver(arrivesAs(channel) ?? channel, payload);
    };

    setActivePinia(createPinia());
    useNetworkStateStore().setNetworkConnectionState('BACnetIP', true);
    const selectedKey = ref('');
    // Collects the watchers and computed values made outside a component, so that scope.stop() can
    // end them.
    const scope = effectScope();
    const data = scope.run(() => useMainData({ selectedKey, shownKey: () => selectedKey.value }))!;
    DeviceHealthPoller.Pause();
    onTestFinished(() => {
        data.properties.Clear();
        data.deviceTree.Clear();
        NotificationsInstance.clear();
        scope.stop();
    });

    /** Lets virtual time pass until the condition holds. */
    async function until(holds: () => unknown, limitMs = 300_000): Promise<void> {
        // Looks before time passes. With limitMs 100 it looks at 0, 50, 100 and 150, and throws at
        // 150 if the condition still fails.
        for (let passed = 0; !holds(); passed += 50) {
            if (passed > limitMs) throw new Error(`Waited in vain for ${String(holds)}`);
            await vi.advanceTimersByTimeAsync(50);
        }
    }
    const everything = { devices: true, devicesObjectsAndProperties: true, networks: { BACnetIP: { enabled: true } } };

    return {
        ...data,
        client,
        host,
        road,
        selectedKey,
        until,
        everything,
        /** Runs a scan to its end, and answers what the user is told. */
        async scan(options: Parameters<typeof data.SendDiscover>[0] = {}) {
            data.SendDiscover({ ...everything, ...options });
            // The first look comes at once, so loading must be set by the time SendDiscover()
            // returns.
            await until(() => !data.discovery.loading);
            return NotificationsInstance.list.get('reports');
        },
    };
}
