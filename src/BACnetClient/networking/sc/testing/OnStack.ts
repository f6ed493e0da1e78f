/*
 * Joins a BacnetScAdapter to a protocol stack through the send and receive callbacks, and ticks
 * that stack every 5 ms until `end` is called.
 */
import { CreateBACnetStack } from '../../../../Platform/BACnetStack';
import { BacnetScAdapter, type BacnetScAdapterDependencies } from '../BacnetScAdapter';

const TICK_MS = 5;
const BACNET_SC_PORT = 57;

/** The link and the protocol layer, joined as in the client window. */
export function AdapterOnStack(messenger: BacnetScAdapterDependencies['messenger']) {
    const stack = CreateBACnetStack();
    const adapter = new BacnetScAdapter({ stack, messenger });
    stack.RegisterCallbackSendMessage(adapter.SendMessage.bind(adapter));
    stack.RegisterCallbackRecvMessage((...areas: unknown[]) => {
        const length = adapter.RecvMessage(...(areas as Parameters<BacnetScAdapter['RecvMessage']>));
        const port = areas[7] as Uint8Array;
        // Overwrites the one octet that the adapter has set with a 32-bit little-endian number: 57
        // becomes 39 00 00 00 in hex. The area therefore needs four octets.
        if (length) new DataView(port.buffer, port.byteOffset).setUint32(0, BACNET_SC_PORT, true);
        return length;
    });
    const ticks = setInterval(() => stack.Tick(), TICK_MS);
    // The stack keeps ticking until the disconnect is done.
    return { adapter, stack, end: async () => (await adapter.Disconnect(), clearInterval(ticks)) };
}
