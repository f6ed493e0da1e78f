/*
 * Words the class and code of a BACnet Error by looking their numbers up in the enumeration
 * tables, so both halves read alike.
 */
import { NumberOf, type PacketNode } from '../../../Common/Packet';
import { StartCase } from '../../../Common/TextTransforms';
import { BACnetEnumerations } from '../../bridge';
import { Join } from './Words';

function partText(error: PacketNode | undefined, part: 'ErrorClass' | 'ErrorCode'): string {
    const number = NumberOf(error, part);
    // Compared with undefined, since 0 is a number to look up too. One without a name still shows
    // in its brackets.
    if (number === undefined) return 'Unknown';
    return Join([StartCase(BACnetEnumerations.GetNameByValue(number, `BACnet${part}`) || ''), `(${number})`], ' ');
}

export const ErrorCodeText = (error: PacketNode | undefined): string => partText(error, 'ErrorCode');

export const ErrorText = (error: PacketNode | undefined): string =>
    `Error Class: ${partText(error, 'ErrorClass')}, Error Code: ${ErrorCodeText(error)}`;
