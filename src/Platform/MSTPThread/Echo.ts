/** Two of the longest frames: more can't be on its way through an adapter. */
const MAX_EXPECTED = 1100;

/**
 * Some adapters hand back what we send. Those octets are no sign of life of our successor, so they are taken out: what begins
 * like our last frames is held back until it differs.
 */
export class Echo {
    private expected = Buffer.alloc(0);
    private matched = 0;

    expect(frame: Uint8Array): void {
        const all = Buffer.concat([this.expected, frame]);
        this.expected = this.matched === 0 && all.length > MAX_EXPECTED ? Buffer.from(frame) : all;
    }

    /** What others have sent. */
    remove(octets: Uint8Array): Uint8Array {
        let at = 0;
        while (at < octets.length && this.matched < this.expected.length && octets[at] === this.expected[this.matched]) {
            at++;
            this.matched++;
        }
        const isEcho = this.matched === this.expected.length;
        if (!isEcho && at === octets.length) return new Uint8Array();
        const held = isEcho ? [] : [this.expected.subarray(0, this.matched)];
        this.expected = Buffer.alloc(0);
        this.matched = 0;
        return Buffer.concat([...held, octets.subarray(at)]);
    }
}
