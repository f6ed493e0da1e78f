/*
 * Checks which BACnet service the read and write actions choose, what they refuse, and what they
 * record for a resend. Each test runs an action on a fresh ActionBench, which is told what the
 * device supports, and then looks at the service choices, the sent messages and the recorded
 * tasks. The write tests also hold the rule that a request is checked as a whole before its first
 * message goes out.
 */
import { describe, expect, it, vi } from 'vitest';
import { ActionBench } from '../testing/ActionBench';

/**
 * The confirmed service choices by which the tables below name a request.
 */
const [READ, READ_MULTIPLE, WRITE, WRITE_MULTIPLE] = [12, 14, 15, 16];
const read = (propertyIdentifier: number) => ({ objectType: 2, objectInstance: 5, propertyIdentifier });
/**
 * A valid write of one Real; a case overrides just the fields it is about.
 */
const write = (fields = {}) => ({ ...read(85), dataType: 4, value: '1', ...fields });
/**
 * The length counts characters of "a", one byte each in UTF-8, so the sizes expected below can be
 * worked out from it.
 */
const text = (length: number) => write({ propertyIdentifier: 28, dataType: 7, value: 'a'.repeat(length) });

describe('ReadProperty', () => {
    // Two properties go by 14 when the services are unknown, and by 12 when the known services
    // lack 14 or a mode asks for single reads. An explicit serviceMode "multiple" beats both
    // readMode and a service list without 14.
    it.each<[number[], object, number[] | undefined, number]>([
        [[104], {}, undefined, READ],
        [[8], {}, [READ], READ_MULTIPLE],
        [[85], { serviceMode: 'multiple', readMode: 'readProperty' }, [READ], READ_MULTIPLE],
        [[85, 77], {}, undefined, READ_MULTIPLE],
        [[85, 77], {}, [READ_MULTIPLE], READ_MULTIPLE],
        [[85, 77], {}, [READ, WRITE], READ],
        [[85, 77], { readMode: 'readProperty' }, [READ_MULTIPLE], READ],
        [[85, 77], { serviceMode: 'single' }, [READ_MULTIPLE], READ],
    ])('reads %j %j from a device with the services %j by service %i', (properties, modes, services, choice) => {
        const bench = new ActionBench().knows({ services });
        expect(bench.run('SendReadProperty', { properties: properties.map(read), ...modes }).ok).toBe(true);
        expect(bench.choices).toEqual([choice]);
        // Two properties read by service 12 don't go out together: by the end of the run there is
        // one request, and its recorded task holds one property.
        expect(bench.recorded[0]?.parameters.properties).toHaveLength(choice === READ ? 1 : properties.length);
    });
});

describe('WriteProperty', () => {
    // With unknown services two writes go out singly, whereas two reads would share a message. An
    // explicit mode is followed even when the device doesn't list the service.
    it.each<[number, string | undefined, number[] | undefined, number[]]>([
        [1, undefined, [WRITE_MULTIPLE], [WRITE]],
        [2, '', [WRITE_MULTIPLE], [WRITE_MULTIPLE]],
        [2, 'auto', undefined, [WRITE, WRITE]],
        [2, 'auto', [READ_MULTIPLE, WRITE], [WRITE, WRITE]],
        [2, 'single', [WRITE_MULTIPLE], [WRITE, WRITE]],
        [1, 'multiple', [WRITE], [WRITE_MULTIPLE]],
    ])('sends %i writes as %j to a device with the services %j by %j', (count, serviceMode, services, choices) => {
        const bench = new ActionBench().knows({ services });
        const properties = [write(), text(3)].slice(0, count);
        bench.run('SendWriteProperty', { properties, serviceMode, _meta: { requestId: 'r' } });
        expect(bench.choices).toEqual(choices);
        // A resend repeats what its own request wrote, and no more.
        expect(bench.recorded.flatMap(({ parameters }) => parameters.properties)).toEqual(properties);
        // `toEqual` takes an undefined entry and an absent one as equal, so single writes pass
        // whether or not the flag is there.
        const writePropertyMultiple = choices[0] === WRITE_MULTIPLE || undefined;
        for (const { parameters } of bench.recorded) expect(parameters._meta).toEqual({ requestId: 'r', writePropertyMultiple });
    });

    // The limits are tried one step outside: 4194304 is 2 to the power 22, 2147483648 is one above
    // the largest signed 32-bit integer, and 128 two-byte letters make 256 bytes. 1e-46 is a
    // number, but it lies below the smallest single-precision value above zero, about 1.4e-45.
    it.each<[object, string]>([
        [{ objectInstance: '5abc' }, 'objectInstance must be an integer'],
        [{ objectInstance: '' }, 'objectInstance must be an integer'],
        [{ objectInstance: 4194304 }, 'objectInstance=4194304 is out of range.'],
        [{ objectType: 1024 }, 'objectType=1024 is out of range.'],
        [{ usePropertyArrayIndex: true, propertyArrayIndex: -1 }, 'propertyArrayIndex must be'],
        [{ usePriority: true, priority: 17 }, 'priority must be an integer in range 1..16'],
        [{ dataType: 13 }, 'dataType=13 is out of range.'],
        [{ dataType: 0, value: '0' }, 'A Null value takes no data.'],
        [{ dataType: 1, value: 'yes' }, 'Boolean must be true or false.'],
        [{ dataType: 3, value: '2147483648' }, 'Signed value must be'],
        [{ value: '21,5' }, 'Real must be a number'],
        [{ value: '1e-46' }, 'Real must be a number'],
        [{ dataType: 6, value: 'ABC' }, 'The OctetString must be whole bytes of hex'],
        [{ dataType: 7, value: undefined }, 'It has no value.'],
        [{ dataType: 7, value: 'é'.repeat(128) }, 'The CharacterString is 256 bytes; the Brindor can write at most 255.'],
        [text(200), 'The WriteProperty request would be 216 octets, more than the 206'],
        [{ dataType: 10, value: '2026-02-30' }, "Date doesn't exist"],
        [{ dataType: 10, value: '2026-13-01' }, '"2026-13-01" can\'t be written as this data type.'],
    ])('sends none of three writes when the last has %j', (fields, words) => {
        const bench = new ActionBench().knows({ maxApdu: 206 });
        // The faulty write comes last, so an empty link proves that the two good ones waited until
        // all three were checked.
        const { ok, reason } = bench.run('SendWriteProperty', { properties: [write(), write(), write(fields)] });
        expect(ok).toBe(false);
        expect(reason).toMatch(/^Write 3 of 3 \(/);
        expect(reason).toContain(words);
        expect(bench.link.sent).toEqual([]);
    });

    it('refuses a batch that does not fit one message, though each of its writes would', () => {
        const bench = new ActionBench();
        // Each text takes 264 octets with its object identifier and tags, so six take 1584 before
        // the request header. Sent singly, each stays far below 1476.
        const properties = Array(6).fill(text(250));
        expect(bench.run('SendWritePropertyMultiple', { properties }).reason).toContain(
            'would be 1588 octets, more than the 1476',
        );
        expect(bench.run('SendWritePropertyMultiple', { properties, serviceMode: 'single' }).ok).toBe(true);
    });

    it('does not call it a success when the stack refuses one write of several', () => {
        const bench = new ActionBench();
        // The stub fails the first call and then lets the real method run, so the second write
        // does go out.
        vi.spyOn(bench.stack, 'SendWriteProperty').mockReturnValueOnce(false);
        expect(bench.run('SendWriteProperty', { properties: [write(), text(1)] })).toEqual({
            ok: false,
            reason: 'Write 1 of 2 (analog-value 5, present-value) did not go out; the others were sent.',
        });
        // The one recorded task is for the write that went out; the refused one leaves none.
        expect(bench.recorded).toHaveLength(1);
    });
});
