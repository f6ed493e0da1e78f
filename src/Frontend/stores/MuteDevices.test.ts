/*
 * Announces a device that has answered nothing, once for each shape of key: it counts as mute at a
 * direct BACnet/IP address, but not behind a router, on a trunk or at a hub.
 */
import { expect, onTestFinished, test } from 'vitest';
import { FakeBridge } from '../bridge/testing';
import { deviceTree } from './DeviceTreeDatabase';
import { IsMute, NoteAnnounced } from './MuteDevices';

test.each([
    ['/IP/10.0.0.5:47808/0//7', true],
    ['/IP/10.0.0.5:47808/5/0A/7', false],
    ['/MSTP/12/0//7', false],
    [`/SC/${encodeURIComponent('wss://hub.example:4443')}/0/0A/7`, false],
])('an I-Am from %s tells that its device is only out of reach: %s', (deviceKey, isMute) => {
    FakeBridge();
    onTestFinished(() => deviceTree.Clear());
    deviceTree.InsertDevice(deviceKey, 7);
    NoteAnnounced(deviceKey);
    expect(IsMute(deviceKey)).toBe(isMute);
});
