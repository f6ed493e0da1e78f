/*
 * Checks that a failure takes away a subnet only if nothing has left for it since the last Note.
 */
import { expect, it } from 'vitest';
import { Subnets } from './Subnets';

it('has asked where something could leave at first, whatever fails there later', () => {
    const adapters = { wlan0: ['10.48.0.2/255.255.255.0'], eth0: ['10.47.0.2/255.255.255.0'], eth1: ['10.49.0.2/255.255.255.0'] };
    const subnets = new Subnets(() => new Map(Object.entries(adapters)));
    const asked = () => ['10.48.0.9', '10.47.0.9', '10.49.0.9', '192.168.7.7'].map(host => subnets.HasAsked(host, '10.48.0.2'));
    expect(subnets.Note('10.48.0.2')).toEqual(['10.47.0.255', '10.49.0.255']);
    for (const host of ['10.48.0.2', '10.47.0.255']) subnets.NoteSent(host);
    for (const host of ['10.48.0.2', '10.47.0.255', '10.49.0.255']) subnets.NoteFailure(host);
    expect(asked()).toEqual([true, true, false, true]);
    subnets.Note('10.48.0.2');
    subnets.NoteFailure('10.48.0.2');
    expect(asked()).toEqual([false, true, true, false]);
});
