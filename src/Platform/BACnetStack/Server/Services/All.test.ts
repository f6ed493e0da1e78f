/*
 * Throws damaged requests at a simulated site and checks that it keeps answering. Sound request
 * bodies of the known services have up to three octets overwritten before they are sent. A
 * confirmed request must get one of the expected answers, while an unconfirmed one must merely not
 * throw. All runs share one site, so what earlier requests changed is still there for later ones.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { encode, type Type } from '../../Codec/Type';
import { confirmedServices, unconfirmedServices } from '../../Messages/Services';
import { messageCases } from '../../testing/MessageCases';
import { heldTypes } from '../Objects/All';
import { DEVICE_INSTANCE, Site } from '../testing/Site';
import { confirmedByChoice, isImplemented, unconfirmedByChoice } from './All';

interface Request {
    readonly isConfirmed: boolean;
    readonly choice: number;
    readonly body: Uint8Array;
}

/** A sound request of each service that the hosted devices know. */
const requests = messageCases.flatMap(({ service, part, value }): Request[] => {
    const isConfirmed = service in confirmedServices;
    const message = { ...confirmedServices, ...unconfirmedServices }[service];
    const known = isConfirmed ? confirmedByChoice : unconfirmedByChoice;
    // Leaves out the answers among the cases, and services that no handler is registered for.
    if (part !== 'request' || !known.has(message.choice)) return [];
    return [{ isConfirmed, choice: message.choice, body: encode(message.request as Type<unknown>, value) }];
});

it('an answer of its own kind meets every request with altered octets, and none upsets the device', () => {
    const site = new Site({ '2,1': { 85: 1, 81: false } });
    const { functions } = site;
    for (let service = 0; service < 49; service++) {
        if (isImplemented(service)) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    }
    for (const type of heldTypes.keys()) functions.AddObject(DEVICE_INSTANCE, type, 1);
    const alteration = fc.tuple(fc.nat(), fc.nat(255));
    fc.assert(
        fc.property(
            fc.constantFrom(...requests),
            fc.array(alteration, { maxLength: 3 }),
            ({ isConfirmed, choice, body }, altered) => {
                // The body is shared by all runs, so the octets are altered in a copy.
                const octets = body.slice();
                // The remainder keeps the place inside the body: place 12 in 5 octets is 2. For an
                // empty body it is NaN, and a typed array ignores that write.
                for (const [at, octet] of altered) octets[at % octets.length] = octet;
                // Of the aborts, only those whose reason begins with "seg" pass; any other fails
                // the test.
                if (isConfirmed) expect(site.askRaw(choice, octets)).toMatch(/(ComplexAck|SimpleAck|Error|Reject|Abort seg)/);
                else site.tellRaw(choice, octets);
            },
        ),
        { numRuns: 3000 },
    );
    // Looked at once after all runs, so a single logged line from any request fails the test.
    expect(site.device.log).toEqual([]);
});
