/*
 * Checks that a device's instance is found at a second address, and that a key without a usable
 * instance finds nothing.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, onTestFinished, test } from 'vitest';
import { FakeBridge } from '../../bridge/testing';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { HeardElsewhere } from './HeardElsewhere';

// The address is paired with a heard device 0, so a missing instance taken for 0 would be noticed.
test.each([
    ['a device', '7', 7, true],
    ['an address, which names none', '', 0, false],
    ['a device without an instance', '4194303', 4194303, false],
])('tells where else %s is heard, if that can be told', (_, asked, heard, isTold) => {
    FakeBridge();
    setActivePinia(createPinia());
    // The tree is shared by the module, unlike the new Pinia.
    onTestFinished(() => deviceTree.Clear());
    const elsewhere = `/IP/10.0.0.2:47808/0//${heard}`;
    deviceTree.InsertDevice(elsewhere, heard);
    deviceTree.NoteHeard(elsewhere);
    expect(HeardElsewhere(`/IP/10.0.0.1:47808/0/${asked && `/${asked}`}`)).toBe(isTold ? elsewhere : undefined);
});
