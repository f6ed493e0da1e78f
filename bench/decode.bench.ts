/*
 * Compares our decoder with tshark on the same made-up traffic. `message` builds each message from
 * its index alone, so a load has the same messages in every run. They are encoded first, decoded
 * in this process to JSON in a shared buffer, and then written as a capture for tshark to read.
 * Both rates are frames a second, so a ratio above 1 means that ours is faster.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { encodeApplicationValue } from '../src/Platform/BACnetStack/Codec/ApplicationValue';
import { utf8 } from '../src/Platform/BACnetStack/Codec/CharacterSets';
import { BACnetDecodeType, DecodeAs } from '../src/Platform/BACnetStack/DecodeAs';
import { messageFrame } from '../src/Platform/BACnetStack/testing/Frames';
import type { MessageCase } from '../src/Platform/BACnetStack/testing/MessageCases';
import { capture } from '../src/Platform/BACnetStack/testing/Tshark';
import type { Benchmark } from './Benchmark';

type Message = Pick<MessageCase, 'service' | 'part' | 'value'>;

/** What a busy site says: mostly polls with their answers, some changes of value, few announcements. */
function message(index: number): Message {
    // The last digit of the index picks the service and the tens pick the type, so each service
    // that names an object meets all five types: 23 gives type 3.
    const object = { type: [0, 2, 3, 5, 13][Math.floor(index / 10) % 5]!, instance: index % 5000 };
    const device = { type: 8, instance: index % 1000 };
    // The datatype must suit the type: 13 gets whole numbers from 1 to 4, 3 and 5 get 0 or 1, 0
    // and 2 get 0 to 99.6.
    const value = encodeApplicationValue(
        object.type === 13
            ? { datatype: 2, value: 1 + (index % 4) }
            : object.type > 2
              ? { datatype: 9, value: index % 2 }
              : { datatype: 4, value: (index % 997) / 10 },
    );
    const flags = encodeApplicationValue({ datatype: 8, value: [false, index % 50 === 0, false, false] });
    const name = encodeApplicationValue({ datatype: 7, value: utf8(`Floor ${index % 40} zone ${index % 12}`) });
    // Out of ten messages four are single reads or their answers, three are multiple reads or
    // answers, and one each is a change of value, an error and an announcement.
    switch (index % 10) {
        case 0:
        case 1:
            return { service: 'readProperty', part: 'request', value: { objectIdentifier: object, propertyIdentifier: 85 } };
        case 2:
        case 3:
            return {
                service: 'readProperty',
                part: 'ack',
                value: { objectIdentifier: object, propertyIdentifier: 85, propertyValue: value },
            };
        case 4: {
            const listOfPropertyReferences = [85, 111, 77].map(propertyIdentifier => ({ propertyIdentifier }));
            return {
                service: 'readPropertyMultiple',
                part: 'request',
                value: [{ objectIdentifier: object, listOfPropertyReferences }],
            };
        }
        case 5:
        case 6: {
            // The three properties that the request above asks for, in the same order.
            const listOfResults = [
                { propertyIdentifier: 85, result: { propertyValue: value } },
                { propertyIdentifier: 111, result: { propertyValue: flags } },
                { propertyIdentifier: 77, result: { propertyValue: name } },
            ];
            return { service: 'readPropertyMultiple', part: 'ack', value: [{ objectIdentifier: object, listOfResults }] };
        }
        case 7: {
            const listOfValues = [
                { propertyIdentifier: 85, value },
                { propertyIdentifier: 111, value: flags },
            ];
            const subscription = { subscriberProcessIdentifier: 1, initiatingDeviceIdentifier: device, timeRemaining: 300 };
            return {
                service: 'unconfirmedCovNotification',
                part: 'request',
                value: { ...subscription, monitoredObjectIdentifier: object, listOfValues },
            };
        }
        case 8:
            return { service: 'readProperty', part: 'error', value: { errorClass: 2, errorCode: 32 } };
        default: {
            const abilities = { maxApduLengthAccepted: 1476, segmentationSupported: 0, vendorId: 343 };
            return { service: 'iAm', part: 'request', value: { iAmDeviceIdentifier: device, ...abilities } };
        }
    }
}

const decode: Benchmark = load => {
    const count = load === 'full' ? 100_000 : 2_000;
    const frames = Array.from({ length: count }, (_, index) => messageFrame(message(index)));
    // One output area for all frames, each written over the last, so that no allocation of it is
    // timed.
    const area = Buffer.alloc(102_400);

    const start = performance.now();
    for (const { octets } of frames) {
        // Zero stands for failure. Without the throw, frames given up early would raise the rate.
        if (DecodeAs(BACnetDecodeType.JSON, octets, octets.length, area, area.length, 0) === 0)
            throw new Error('A frame was not decoded.');
    }
    const ours = count / ((performance.now() - start) / 1000);

    const folder = mkdtempSync(join(tmpdir(), 'bench-'));
    try {
        const file = join(folder, 'frames.pcapng');
        writeFileSync(file, capture(frames));
        // The clock starts after the file is written, but it includes the start of tshark, which
        // weighs more with 2,000 frames than with 100,000.
        const begun = performance.now();
        // Its output is dropped. `status` is null when tshark cannot be started, which throws as
        // well.
        const { status } = spawnSync('tshark', ['-r', file, '-T', 'json'], { stdio: 'ignore' });
        if (status !== 0) throw new Error('tshark did not read the capture.');
        const theirs = count / ((performance.now() - begun) / 1000);
        return [
            {
                name: 'frames decoded to the JSON tree',
                figure: ours,
                unit: 'a second',
                ratio: ours / theirs,
                yardstick: 'tshark -T json',
            },
        ];
    } finally {
        rmSync(folder, { recursive: true });
    }
};
export default decode;
