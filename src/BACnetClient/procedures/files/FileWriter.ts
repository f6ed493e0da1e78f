/*
 * Replaces the whole content of a File object on a device, whether it is a stream of octets or a
 * list of records. It creates the file if it is missing and otherwise empties it, then writes part
 * after part, each from where the last acknowledged one ended. When a part seems too large, the
 * chunk is halved and the same position is tried again. Along the way it notes the harm done to
 * the device's file, which an upload that fails reports to the user. Each request that changes
 * something also brings its own way to find out whether it took effect.
 */
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { TagBytes as OctetStringTagLength } from '../../actions/properties/writeRequestSize';
import type { Procedure } from '../Procedure';
import { MIN_CHUNK_BYTES, Stop } from '../Procedure';
import type { ConfirmedReply } from '../replies/ConfirmedReplies';
import {
    DescribeReply,
    HasLeft,
    IsAnswer,
    IsAtomicWriteFileAck,
    IsError,
    MayHaveActed,
    ReadNumberValue,
    ReplyTooLarge,
} from '../replies/ConfirmedReplies';
import type { FileContent, FilePlace } from './FileReader';
import { AccessOf, FileLabel, ReadFileAccess, SizeOf } from './FileReader';

const { FILE_SIZE, RECORD_COUNT } = PROPERTY;

/**
 * What a record takes up in a request: its octets and the tag in front of them.
 */
export const EncodedLength = ({ length }: Buffer): number => OctetStringTagLength(length) + length;

/** As many records as the chunk holds, and the first whatever its length. */
function groupAt(records: Buffer[], start: number, chunkBytes: number): Buffer[] {
    // The first record is taken before any comparison, so a group is never empty and the write
    // always advances. With encoded lengths of 200 each and a chunk of 480, two fit at 400 and the
    // third would make 600.
    let end = start + 1;
    for (let used = EncodedLength(records[start]!); end < records.length; end++) {
        used += EncodedLength(records[end]!);
        if (used > chunkBytes) break;
    }
    return records.slice(start, end);
}

/**
 * Measures what counts against the chunk, so records include their tags here. SizeOf leaves them
 * out and serves for progress.
 */
const octetsOf = (part: FileContent): number =>
    Array.isArray(part) ? part.reduce((sum, record) => sum + EncodedLength(record), 0) : part.length;

const IsAck = ({ kind }: ConfirmedReply): boolean => kind === 'complexAck' || kind === 'simpleAck';

/** A record can't be split. */
const canBeLess = (part: FileContent): boolean => part.length > 1 && octetsOf(part) > MIN_CHUNK_BYTES;

/**
 * From untouched to written. "Perhaps truncated" stands for a request whose effect isn't known.
 */
export type Harm = 'none' | 'perhaps truncated' | 'truncated' | 'written';

/** Puts content in the place of all that a File object holds. */
export class FileWriter {
    /** The most that has happened to the device's file so far. */
    harm: Harm = 'none';
    private readonly instance: number;
    private readonly size: number;
    private readonly place: FilePlace;

    constructor(
        private readonly run: Procedure,
        place: Omit<FilePlace, 'bytesTotal'>,
        private readonly content: FileContent,
    ) {
        this.instance = place.fileInstance;
        this.size = SizeOf(content);
        this.place = { ...place, bytesTotal: this.size };
    }

    async RestoreFile(name: string | null): Promise<void> {
        const { run, instance, content, size } = this;
        run.CheckCancelled();
        run.Info('files', `Writing ${FileLabel(instance, name)}, ${size} octets.`, { ...this.place, bytesDone: 0 });
        // Read for two purposes: an unknown object means that the file must be created, and
        // otherwise the number tells truncate what is there.
        const sizeReply = await run.ReadFileProperty(instance, FILE_SIZE);
        if (IsError(sizeReply, 'unknownObject')) await this.create();
        else {
            const [theirs, ours] = [await ReadFileAccess(run, instance), AccessOf(content)];
            // Checked before emptying, so a mismatch costs the device nothing.
            if (theirs !== ours) Stop(`File ${instance} is ${theirs} access on the device but ${ours} access in the backup.`);
            run.isUnderWay = true;
            await this.truncate(ReadNumberValue(sizeReply));
        }
        await this.writeAll();
    }

    /**
     * The harm and the run's own mark are set together, so the run doesn't count as having changed
     * nothing once the file may be affected.
     */
    private note(harm: Harm): void {
        this.harm = harm;
        this.run.done = 'partly';
    }

    private async create(): Promise<void> {
        const { run, instance } = this;
        run.Info('files', `File ${instance} doesn't exist. Creating it.`);
        const send = async () => {
            const answer = await run.client.CreateFileObject(instance, AccessOf(this.content));
            // Marked inside the sending function, so it holds even if the procedure stops before
            // create sees a reply.
            if (IsAck(answer) || MayHaveActed(answer)) run.done = 'partly';
            return answer;
        };
        const reply = await run.Request(send, {
            async lookForEffect() {
                // Any File object has an access method, so an answer with a value shows that the
                // file exists now. An error other than an unknown object leaves the question open.
                const found = await run.ReadFileProperty(instance, PROPERTY.FILE_ACCESS_METHOD);
                if (IsError(found, 'unknownObject')) return 'not done';
                return found.kind === 'complexAck' ? 'done' : 'unknown';
            },
        });
        if (!IsAck(reply)) Stop(`File ${instance} doesn't exist and couldn't be created.`, reply);
    }

    private async truncate(currentSize: number | null): Promise<void> {
        const { run, instance, content, size } = this;
        // The same octets in another number of records have the same File_Size.
        if (currentSize === size && !Array.isArray(content)) return;
        let reply = await this.empty('WriteFileSize', currentSize);
        if (reply.kind === 'simpleAck') return;
        // An unknown size counts as longer. With 900 octets on the device and 800 to write, the
        // last 100 would remain; with 500 there, writing covers them all.
        let isLonger = currentSize === null || currentSize > size;
        if (Array.isArray(content)) {
            reply = await this.empty('WriteRecordCount', currentSize);
            if (reply.kind === 'simpleAck') return;
            // Records are replaced one by one, so their number decides what would remain, not the
            // size in octets.
            const records = ReadNumberValue(await run.ReadFileProperty(instance, RECORD_COUNT));
            isLonger = records === null || records > content.length;
        }
        // Reached only when no attempt to empty the file was acknowledged or found to have worked.
        if (isLonger) Stop(`Couldn't truncate File ${instance} before writing it, so old data would remain.`, reply);
        run.Warn(
            'files',
            `Couldn't truncate File ${instance}. It is no longer than what is being written, so writing that replaces all of it. ${DescribeReply(reply)}`,
        );
    }

    private empty(by: 'WriteFileSize' | 'WriteRecordCount', currentSize: number | null): Promise<ConfirmedReply> {
        const { run, instance, content } = this;
        const send = async () => {
            const answer = await run.client[by](instance, 0);
            if (answer.kind === 'simpleAck') this.note('truncated');
            else if (MayHaveActed(answer)) this.note('perhaps truncated');
            return answer;
        };
        // Chosen by the content, not by the request: for records, the count is read even after an
        // attempt through the file size.
        const length = Array.isArray(content) ? RECORD_COUNT : FILE_SIZE;
        // Asked again, a device may erase again, and be silent for as long.
        const lookForEffect = async () => {
            // A zero proves something only if the size wasn't zero before; with an unknown earlier
            // size it is accepted.
            const left = await this.waitUntilHeard(`Truncating File ${instance}`, length);
            // Some devices give 0 whatever the file holds.
            if (ReadNumberValue(left) !== 0 || currentSize === 0) return 'not done';
            this.note('truncated');
            return 'done';
        };
        return run.Request(send, { lookForEffect });
    }

    /** A device that erases may be silent to everything. One that stays so ends the run. */
    private async waitUntilHeard(doing: string, property: number = FILE_SIZE): Promise<ConfirmedReply> {
        const reply = await this.run.ReadFileProperty(this.instance, property);
        // An error from the device can still be returned here, so callers must look at the value
        // they get.
        return IsAnswer(reply) ? reply : Stop(`${doing} failed.`, reply);
    }

    private async writeAll(): Promise<void> {
        const { run, instance, content } = this;
        const unit = Array.isArray(content) ? 'record' : 'octet';
        // The position advances only after an acknowledgement. For 1000 octets and a chunk of 480,
        // the parts start at 0, 480 and 960, the last with 40. Empty content sends no write at
        // all.
        for (let position = 0, bytesDone = 0; position < content.length;) {
            const part = Array.isArray(content)
                ? groupAt(content, position, run.chunkBytes)
                : content.subarray(position, position + run.chunkBytes);
            const reply = await this.write(position, part, `${unit} ${position}`);
            if (IsAtomicWriteFileAck(reply)) {
                // The largest part that got through, which write uses to judge a silence. The last
                // part is often smaller and mustn't lower it.
                run.takenBytes = Math.max(run.takenBytes, octetsOf(part));
                // A part's length is in octets for a stream and in records for a list, the same
                // unit as the position.
                position += part.length;
                bytesDone += SizeOf(part);
                run.Info('files', `Wrote ${position} of ${content.length} ${unit}s of File ${instance}.`, {
                    ...this.place,
                    bytesDone,
                });
            } else if (this.writesLess(part, reply)) {
                run.Warn(
                    'files',
                    `File ${instance} didn't take the write at ${unit} ${position}. Writing ${run.chunkBytes} octets at a time. ${DescribeReply(reply)}`,
                );
            } else Stop(`Writing File ${instance} at ${unit} ${position} failed.`, reply);
        }
    }

    /**
     * Not a mere question: its last condition halves the run's chunk, so that is tried only when
     * the reply and the part allow it. The warning in writeAll then shows the new size.
     */
    private writesLess(part: FileContent, reply: ConfirmedReply): boolean {
        const isTooLarge = ReplyTooLarge(reply) || MayHaveActed(reply);
        return isTooLarge && canBeLess(part) && this.run.HalveChunk(octetsOf(part));
    }

    private async write(start: number, part: FileContent, where: string): Promise<ConfirmedReply> {
        const { run, instance } = this;
        const send = async () => {
            const answer = await run.client.WriteFile(instance, start, part);
            // Noted as soon as a request has left, since even one without an answer may have
            // changed the file.
            if (HasLeft(answer)) this.note('written');
            return answer;
        };
        const lookForEffect = async () => {
            await this.waitUntilHeard(`Writing File ${instance} at ${where}`);
            // The same data in the same place does no harm, and no size tells for certain that it is there.
            return 'not done' as const;
        };
        // A router drops what its other network can't carry, so silence to this alone may mean "too large", but for a size that
        // has got through before.
        const isDoubtful = canBeLess(part) && octetsOf(part) > run.takenBytes;
        // Spreading false adds nothing, so silentMs is present only for a doubtful part.
        const patience = { lookForEffect, ...(isDoubtful && { silentMs: 0 }) };
        const reply = await run.Request(send, patience);
        // This one error earns a single repeat of the same data. The second reply is returned
        // whatever it says, so a device that keeps refusing can't hold the run here.
        if (!IsError(reply, 'invalidConfigurationData')) return reply;
        run.Warn('files', `The device called the data at ${where} of File ${instance} invalid. Sending it again.`);
        return run.Request(send, patience);
    }
}
