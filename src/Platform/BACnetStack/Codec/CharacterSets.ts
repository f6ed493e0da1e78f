export interface CharacterString {
    /** 0 UTF-8, 1 DBCS, 2 JIS C 6226, 3 UCS-4, 4 UCS-2, 5 ISO 8859-1. */
    characterSet: number;
    octets: Uint8Array;
}

/** DBCS strings begin with the number of an IBM or Microsoft code page (clause 20.2.9). */
const codePages: Record<number, string> = {
    874: 'windows-874',
    932: 'shift_jis',
    936: 'gbk',
    949: 'euc-kr',
    950: 'big5',
    1250: 'windows-1250',
    1251: 'windows-1251',
    1252: 'windows-1252',
    1253: 'windows-1253',
    1254: 'windows-1254',
    1255: 'windows-1255',
    1256: 'windows-1256',
    1257: 'windows-1257',
    1258: 'windows-1258',
};

/** The upper half of code page 850, which no decoder of the platform has. */
const page850 =
    'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0';

const lenientUtf8 = new TextDecoder('utf-8', { ignoreBOM: true });
const strictUtf8 = new TextDecoder('utf-8', { ignoreBOM: true, fatal: true });

export const utf8TextOf = (octets: Uint8Array): string => lenientUtf8.decode(octets);

export function utf8(text: string): CharacterString {
    return { characterSet: 0, octets: new TextEncoder().encode(text) };
}

/** What the octets say; those that mean nothing in their character set read as replacement characters. */
export function textOf({ characterSet, octets }: CharacterString): string {
    switch (characterSet) {
        case 0:
            // Set 0 was ANSI X3.4 before it became UTF-8, and old devices send ISO 8859-1 under it.
            try {
                return strictUtf8.decode(octets);
            } catch {
                return latin1(octets);
            }
        case 1: {
            const page = ((octets[0] ?? 0) << 8) | (octets[1] ?? 0);
            const decoder = codePages[page];
            if (decoder) return new TextDecoder(decoder).decode(octets.subarray(2));
            return latin1(octets.subarray(2)).replace(/[\x80-\xff]/g, letter =>
                page === 850 ? page850.charAt(letter.charCodeAt(0) - 0x80) : '\ufffd',
            );
        }
        case 2:
            // The codes of JIS C 6226 are those of EUC-JP without the high bits.
            return new TextDecoder('euc-jp').decode(octets.map(octet => octet | 0x80));
        case 3:
            return ucs4(octets);
        case 4:
            return new TextDecoder('utf-16be', { ignoreBOM: true }).decode(octets);
        default:
            return latin1(octets);
    }
}

function latin1(octets: Uint8Array): string {
    return Array.from(octets, octet => String.fromCharCode(octet)).join('');
}

function ucs4(octets: Uint8Array): string {
    const view = new DataView(octets.buffer, octets.byteOffset, octets.length);
    let text = '';
    for (let at = 0; at + 4 <= octets.length; at += 4) {
        const code = view.getUint32(at);
        text += code > 0x10ffff || (code >= 0xd800 && code < 0xe000) ? '\ufffd' : String.fromCodePoint(code);
    }
    return octets.length % 4 === 0 ? text : `${text}\ufffd`;
}
