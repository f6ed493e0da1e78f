import { CONTEXT, TagReader } from '../Codec/TagReader';
import { readFrame, type NetworkType } from '../Frame/Frame';
import { confirmedServices } from './Services';

/** The context tag of the password, which is the last parameter of both. */
const passwordTags = new Map<number, number>([
    [confirmedServices.deviceCommunicationControl.choice, 2],
    [confirmedServices.reinitializeDevice.choice, 1],
]);
const ASTERISK = 0x2a;

/** A frame as it may be shown: itself, or a copy with its password overwritten, and all that can't be told from one. */
export function withoutPassword(networkType: NetworkType, octets: Uint8Array): Uint8Array {
    const { apdu, body } = readFrame(networkType, octets) ?? {};
    if (apdu?.kind !== 'confirmedRequest' || !body) return octets;
    const tag = passwordTags.get(apdu.service);
    if (tag === undefined) return octets;
    let start = body.offset;
    if (!apdu.segment) {
        const tags = new TagReader(octets, body.offset, body.end);
        for (let before = 0; before < tag; before++) if (tags.key === CONTEXT + before) tags.enter();
        // The character set stays.
        start = tags.key === CONTEXT + tag ? tags.enter() + 1 : tags.offset;
    }
    return Uint8Array.from(octets).fill(ASTERISK, start);
}
