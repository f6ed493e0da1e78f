import { Member, MembersOf, type PacketNode } from '../../../Common/Packet';
import { SpacedWords } from './Words';

export interface ErrorParts {
    /** The node with `ErrorClass` and `ErrorCode`. */
    error: PacketNode | null;
    /** Of an error that says more than its class and code. */
    complex: PacketNode | null;
    complexName: string;
}

const ERROR_MEMBERS = ['Error', 'ErrorType'];

const errorIn = (node: PacketNode | null | undefined, names: string[]) =>
    names.map(name => Member(node, name)).find(error => error?.ErrorClass);

export function FindBACnetError(errorPdu: PacketNode | null | undefined): ErrorParts {
    const plain = errorIn(errorPdu, ['Error']);
    for (const { name, node } of plain ? [] : MembersOf(errorPdu)) {
        const error = errorIn(node, ERROR_MEMBERS);
        if (error) return { error, complex: node, complexName: name };
    }
    return { error: plain ?? null, complex: null, complexName: '' };
}

/** What a complex error says beside its class and code, such as "First Failed Element Number". */
export const ComplexErrorFields = (errorPdu: PacketNode | null | undefined): [label: string, value: string][] =>
    MembersOf(FindBACnetError(errorPdu).complex)
        .filter(({ name, isList }) => !isList && !ERROR_MEMBERS.includes(name))
        .map(({ name, node }) => [SpacedWords(name), String(node._text ?? node._value ?? JSON.stringify(node))]);
