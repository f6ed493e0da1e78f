import { leavesOf, treeOf, type Leaf } from './Frames';
import { tsharkDecode, type JudgedFrame, type Judgement } from './Tshark';

/**
 * Asks tshark about all frames in one run. For each frame: its complaints, and every value of our decoded tree that tshark
 * does not show alike. Empty lists are what a test wants.
 */
export function judge(frames: readonly JudgedFrame[]): string[][] {
    return tsharkDecode(frames).map((judgement, index) => [...judgement.complaints, ...disagreements(frames[index]!, judgement)]);
}

function disagreements(frame: JudgedFrame, { fields, lines }: Judgement): string[] {
    const [name, pdu] = Object.entries(treeOf(frame))[0]!;
    if (!name.endsWith('PDU') || name === 'NPDU') return [];
    // The tree has the failed write twice.
    const { FirstFailedWriteAttempt: _again, ...apdu } = pdu as Leaf;
    const found: string[] = [];
    const service = apdu._serviceChoice ?? apdu._serviceAckChoice ?? apdu._errorChoice;
    const itsService = lines.find(line => line.includes('Service Choice: ')) ?? '';
    if (service && !letters(itsService).includes(letters(service))) found.push(`${service} is ${itsService}`);
    const invokeId = apdu._invokeId ?? apdu._originalInvokeId;
    if (invokeId !== fields['bacapp.invoke_id']?.[0]) found.push(`invoke id ${invokeId}`);
    const values = valuesOf(lines);
    for (const leaf of leavesOf(apdu)) {
        const at = values.findIndex(value => isAlike(leaf, value));
        if (at < 0) found.push(`${JSON.stringify(leaf)} is not among ${JSON.stringify(values.map(([label]) => label))}`);
        else values.splice(at, 1);
    }
    if (values.length > 0) found.push(`only tshark has ${JSON.stringify(values.map(([label]) => label))}`);
    return found;
}

/** The lines of each primitive value. tshark has a value's tag right below its first line. */
function valuesOf(lines: readonly string[]): string[][] {
    const isTag = (line: string | undefined) => line !== undefined && /^(Context|Application) Tag: .*Length/.test(line);
    const starts = lines.flatMap((_, at) => (isTag(lines[at + 1]) ? [at] : []));
    return starts.map((start, index) => lines.slice(start, starts[index + 1]));
}

const letters = (text: string) => text.toLowerCase().replace(/[^a-z]/g, '');

/** How tshark writes what is no finite number. */
const notFinite: Readonly<Record<string, RegExp>> = { Infinity: / inf\b/, '-Infinity': / -inf\b/, NaN: /nan\b/ };

/** Whether tshark's lines tell the value of a leaf. */
function isAlike(leaf: Leaf, [label = '', ...below]: string[]): boolean {
    const { _text = '', _value } = leaf;
    // A moment without any of its fields.
    if (/^(Date|Time): any$/.test(label)) return _text === (label.startsWith('Date') ? 'Any, Any, Any, Any' : '**:**:**.**');
    const numbers = (label.match(/-?\d+(\.\d+)?(e[+-]?\d+)?/gi) ?? []).map(Number);
    switch (leaf._datatype) {
        case '0':
            return /null|none/i.test(label);
        case '1':
            return new RegExp(_text, 'i').test(label);
        case '2':
        case '3':
            return numbers.includes(Number(_value)) || Number(_value) === seconds(label);
        case '4':
        case '5':
            return (
                notFinite[_value!]?.test(label) ??
                numbers.some(number => Math.abs(number - Number(_value)) <= Math.abs(number) * 1e-5)
            );
        case '6':
            return isOctetString(_text.slice(2), [label, ...below]);
        case '7':
            return _text === '********' || label.includes(_text);
        case '8': {
            const bits = [..._text.slice(1)].map(bit => (bit === '1' ? 'T' : 'F')).join('');
            // A Present_Value has its bits without brackets.
            return label.includes(`(${bits})`) || label.endsWith(`(bit string): ${bits}`);
        }
        case '9':
            return label.includes(`(${_value})`) || label.endsWith(` ${_value}`);
        case '10':
            if (_text === 'Any, Any, Any, Any') return /\bany$/.test(label);
            return [leaf._yearFull, leaf._day].every(part => part === undefined || numbers.includes(Number(part)));
        case '11':
            if (_text === '**:**:**.**') return /\bany$/.test(label);
            return [leaf._hour, leaf._minute, leaf._second].every(part =>
                label.match(/\d+/g)?.some(text => Number(text) === Number(part)),
            );
        default:
            return label.includes(`, ${leaf._objectInstance}`);
    }
}

/** A WeekNDay is put into words, an address of BACnet/IP is written with dots. */
function isOctetString(hex: string, lines: readonly string[]): boolean {
    const dotted = [...Buffer.from(hex.slice(0, 8), 'hex')].join('.');
    return lines.some(
        line =>
            line.toLowerCase().replace(/[: ]/g, '').includes(hex.toLowerCase()) ||
            (hex.length === 12 && line.includes(dotted)) ||
            (hex.length === 6 && / month/.test(line)),
    );
}

/** Lifetimes are shown as hours, minutes and seconds. */
function seconds(label: string): number | undefined {
    const parts = /\(hh\.mm\.ss\): (\d+)\.(\d+)\.(\d+)/.exec(label);
    return parts ? Number(parts[1]) * 3600 + Number(parts[2]) * 60 + Number(parts[3]) : undefined;
}
