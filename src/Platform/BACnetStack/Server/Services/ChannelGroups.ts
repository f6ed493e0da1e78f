/*
 * Spreads the values of a WriteGroup request over the device's Channel objects. A Channel takes
 * part if the group is among its Control_Groups, and then receives each change that names its
 * channel number. The value goes through the writer's ordinary `write` to Present_Value, so the
 * usual checks for peers apply, and a refusal by one Channel doesn't keep the others from theirs.
 */
import { listOf } from '../../Codec/Constructed';
import { unsigned } from '../../Codec/Primitives';
import { decode } from '../../Codec/Type';
import { unconfirmedServices } from '../../Messages/Services';
import type { Hosting } from '../Hosting';
import type { HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { Refusal } from '../Model/Refusal';
import { CHANNEL } from '../Objects/Channel';
import { unconfirmed, type UnconfirmedService } from './Service';

function isInGroup(object: HostedObject, group: number, { reader }: Hosting): boolean {
    // A Channel without the property belongs to no group.
    const groups = reader.find(object, properties.controlGroups);
    return groups !== undefined && decode(listOf(unsigned), groups).includes(group);
}

/** Nobody hears of a Channel that refuses the value: the service has no answer (clause 15.11). */
function write(object: HostedObject, value: Uint8Array, priority: number, { writer }: Hosting): void {
    try {
        writer.write(object, { propertyIdentifier: properties.presentValue, value, priority });
    } catch (error) {
        // Only refusals are dropped. Any other error is a failure of the program and goes on to
        // the caller.
        if (!(error instanceof Refusal)) throw error;
    }
}

export const channelGroupServices: UnconfirmedService[] = [
    unconfirmed(unconfirmedServices.writeGroup, 40, ({ groupNumber, writePriority, changeList }, { device }, hosting) => {
        // Control_Groups has 0 in its unused places.
        if (groupNumber === 0) return;
        for (const object of device.objects.values()) {
            if (object.identifier.type !== CHANNEL || !isInGroup(object, groupNumber, hosting)) continue;
            const number = hosting.reader.find(object, properties.channelNumber);
            // Changes are written in the order of the list, so for one channel and priority the
            // last counts. With a `writePriority` of 10, a change with its own priority 8 is
            // written at 8, the others at 10.
            for (const { channel, overridingPriority = writePriority, value } of changeList) {
                if (number && channel === decode(unsigned, number)) write(object, value, overridingPriority, hosting);
            }
        }
    }),
];
