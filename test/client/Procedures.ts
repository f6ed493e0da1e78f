/*
 * Runs backups, restores and file transfers of a test client against one played device. A run
 * first registers its list of messages under a request id and then pushes its action; the page's
 * listener sorts progress messages into these lists. Waiting for the end moves the time on until
 * the latest message is no longer running.
 */
import { mkdtempSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import { StartTestClient } from '.';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { AnyProgressMessage } from '../../src/Common/Records/Procedures';
import type { DeviceDescription } from '../site';

type Mode = AnyProgressMessage['mode'];

const backupActions = [
    Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE,
    Names.EVENT_BACNET_CLIENT_CANCEL_BACKUP_RESTORE_PROCEDURE,
] as const;
const actions = {
    backup: backupActions,
    restore: backupActions,
    download: [Names.EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD, Names.EVENT_BACNET_CLIENT_CANCEL_FILE_DOWNLOAD],
    upload: [Names.EVENT_BACNET_CLIENT_START_FILE_UPLOAD, Names.EVENT_BACNET_CLIENT_CANCEL_FILE_UPLOAD],
} as const;

/** The client with one played device and an empty folder. All runs name the same `path` and File 1 unless told otherwise. */
export async function StartProcedureBench(description: DeviceDescription, { leaps = false } = {}) {
    const client = await StartTestClient([description]);
    const device = client.site.device(description.instance);
    const folder = mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'files-'));
    const path = join(folder, 'saved');
    const networkKey = client.keyOf(device.instance);
    const runs = new Map<string, AnyProgressMessage[]>();
    client.page.onMessage = (channel, payload) => {
        const message = payload as AnyProgressMessage;
        if (channel === Names.EVENT_BROKER_PROCEDURE_PROGRESS) runs.get(message.requestId)?.push(message);
    };

    /** A leap lets nothing that awaits go on before its end, and is far cheaper over hours of timeouts. */
    async function passTime() {
        await client.run(leaps ? 10 : 500);
        // Either way 500 ms pass: at once, or as 10 and 490.
        if (leaps) vi.advanceTimersByTime(490);
    }

    function start(mode: Mode, fields: object = {}) {
        const requestId = `run-${runs.size}`;
        const messages: AnyProgressMessage[] = [];
        // Registered before the push, because the listener drops messages of runs that it doesn't
        // know.
        runs.set(requestId, messages);
        const usual = { networkKey, deviceInstance: device.instance, fileInstance: 1, filePath: path, apduTimeoutMs: 1000 };
        client.push(actions[mode][0], { mode, ...usual, ...fields, _meta: { requestId } });
        return {
            messages,
            async refusal() {
                await client.run();
                return client.outcomeOf(requestId).results[0]?.reason;
            },
            /** Its final message. */
            async end() {
                // Uses `this`, so it must be called on the run and not taken out of it.
                const refusal = await this.refusal();
                if (refusal) throw new Error(refusal);
                // No message yet counts as running.
                while ((messages.at(-1)?.status ?? 'running') === 'running') await passTime();
                return messages.at(-1)!;
            },
        };
    }

    /** From the first request of this service on nobody passes us the token, as on a bus that is cut. Answers what mends it. */
    function loseTokenAt(serviceChoice: number): () => void {
        const { adapter, runtime } = client;
        const { SendMessage } = adapter;
        const noteSent = runtime.inFlight.noteSent.bind(runtime.inFlight);
        let isHeld = false;
        let isMended = false;
        Object.assign(adapter, { GetGap: () => (isHeld ? 'long' : undefined), Withdraw: () => () => true });
        adapter.SendMessage = (frame, length, ...to) => {
            // Once true it holds back all later frames too, until mended. Octet 6 has the PDU type
            // in its upper half, where 0 is a confirmed request, and octet 9 the service: this
            // fits a BACnet/IP frame without network addresses and an unsegmented request.
            isHeld ||= !isMended && frame[6]! >> 4 === 0 && frame[9] === serviceChoice;
            // A held frame is reported as sent in full, though it doesn't reach the wire.
            return isHeld ? length : SendMessage(frame, length, ...to);
        };
        runtime.inFlight.noteSent = (key, invokeId, service) => noteSent(key, invokeId, service, isHeld);
        return () => {
            // Stays true, so that the next request of this service doesn't start the trouble
            // again.
            isMended = true;
            isHeld = false;
        };
    }

    return {
        client,
        device,
        loseTokenAt,
        folder,
        path,
        start,
        run: (mode: Mode, fields?: object) => start(mode, fields).end(),
        cancel: (mode: Mode) => client.push(actions[mode][1], { networkKey }),
        onDisk: () => readdirSync(folder),
        /** The states of the ReinitializeDevice requests that the device has heard. */
        reinitialized: () => client.site.asked('reinitializeDevice').map(({ request }) => request.reinitializedStateOfDevice),
    };
}

export type ProcedureBench = Awaited<ReturnType<typeof StartProcedureBench>>;
