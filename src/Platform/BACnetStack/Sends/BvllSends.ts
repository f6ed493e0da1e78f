import { EncodeError } from '../Codec/DecodeError';
import type { BvllContent, BvllFunction } from '../Frame/Bvll';
import { always, made, octets, u16, type Arguments, type GivenBy, type MeaningOf } from './Arguments';
import { send, type Send } from './Send';

/** Only BACnet/IP has these messages. */
const port = always(56);
const bbmd = octets('connection', 6, 6);
/** More don't fit one message. */
const MOST_ENTRIES = 149;

function bvll<F extends BvllFunction, const A extends Arguments>(
    name: F,
    parts: A & (MeaningOf<A> extends BvllContent<F> & { connection: Uint8Array } ? A : never),
) {
    return send(parts as A, false, (values, outbox) =>
        outbox.sendBvll((values as { connection: Uint8Array }).connection, name, values as BvllContent<F>),
    );
}

const entry = made([octets('address', 6, 6), octets('mask', 4, 4)], ({ address, mask }) => Buffer.concat([address, mask]));

/** For one stack, which keeps the entries of the table that is being built. */
export function bvllSends() {
    let table: Uint8Array[] = [];
    const takeTable = () => {
        const entries = table;
        table = [];
        return entries;
    };
    const build: Send<GivenBy<[typeof entry]>, boolean> = {
        refused: false,
        run(_outbox, ...given) {
            // A refused entry drops the whole table: half a table would cut networks off.
            const entries = takeTable();
            const added = entry.read(...given);
            if (entries.length === MOST_ENTRIES) throw new EncodeError(`The table takes ${MOST_ENTRIES} entries.`);
            table = [...entries, added];
            return true;
        },
    };
    const target = made([port, bbmd], values => values);
    const write: Send<GivenBy<[typeof target]>, boolean> = {
        refused: false,
        run(outbox, ...given) {
            const entries = Buffer.concat(takeTable());
            const { connection } = target.read(...given);
            if (entries.length === 0) throw new EncodeError('The table has no entries.');
            return outbox.sendBvll(connection, 'writeBroadcastDistributionTable', { entries });
        },
    };
    return {
        SendRegisterForeignDevice: bvll('registerForeignDevice', [port, u16('timeToLive'), bbmd]),
        SendReadBroadcastDistributionTable: bvll('readBroadcastDistributionTable', [port, bbmd]),
        SendReadForeignDeviceTable: bvll('readForeignDeviceTable', [port, bbmd]),
        BuildWriteBroadcastDistributionTable: build,
        SendWriteBroadcastDistributionTable: write,
        SendDeleteForeignDeviceTableEntry: bvll('deleteForeignDeviceTableEntry', [
            port,
            octets('foreignDeviceAddress', 6, 6),
            bbmd,
        ]),
    };
}
