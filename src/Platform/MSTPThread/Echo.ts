/** Two of the longest frames: more can't be on its way through an adapter. */
const MAX_EXPECTED = 1100;
/** From the preamble to our address: no other station begins so. */
const OURS_FROM = 5;

/**
 * Some adapters hand back what we send. Those octets are no sign of life of our successor, so they are taken out: what begins
 * like our last frames is held back until it differs.
 */
export class Echo {
    private expected: Uint8Array[] = [];
    /** Octets of the first one that have come back. */
    private matched = 0;

    expect(frame: Uint8Array): void {
        const length = this.expected.reduce((sum, { length }) => sum + length, frame.length);
        this.expected = this.matched === 0 && length > MAX_EXPECTED ? [frame] : [...this.expected, frame];
    }

    /** What others have sent. */
    remove(octets: Uint8Array): Uint8Array {
        for (let at = 0; at < octets.length;) {
            const [frame] = this.expected;
            if (!frame) return octets.subarray(at);
            const isSame = octets[at] === frame[this.matched];
            if (isSame) {
                at++;
                this.matched++;
            }
            if (isSame && this.matched < frame.length) continue;
            // An echo may lack its end: with its beginning handed on, the reply behind it would be lost.
            const isEcho = isSame || this.matched >= OURS_FROM;
            const held = frame.subarray(0, this.matched);
            this.expected = isEcho ? this.expected.slice(1) : [];
            this.matched = 0;
            if (!isEcho) return Buffer.concat([held, octets.subarray(at)]);
        }
        return new Uint8Array();
    }
}
