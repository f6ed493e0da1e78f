/** Lighting and colour commands as one line. */
import { Member } from '../../../Common/Packet';
import { Text, type MaybeNode } from './BasicLabels';
import { Sentence } from './DecodedValueText';
import { Join } from './Words';

const COMMAND_MEMBERS = [
    ['TargetLevel', 'level', ''],
    ['TargetColorTemperature', 'colour temperature', ' K'],
    ['RampRate', 'ramp', '/s'],
    ['StepIncrement', 'step', ''],
    ['FadeTime', 'fade', ' ms'],
    ['Priority', 'priority', ''],
] as const;

/** "fadeToColor" and "fade-to-color" as "Fade to color". */
export const ToWords = (name: unknown): string => Sentence(name || '');

export function XyColorLabel(node: MaybeNode): string {
    const x = Text(node, 'XCoordinate');
    const y = Text(node, 'YCoordinate');
    return x && y ? `x ${x}, y ${y}` : '';
}

/** The tree holds only what was on the wire, so a 0 is meant: a fade to level 0 turns the light off. */
export const CommandLabel = (node: MaybeNode): string =>
    Join([
        ToWords(Text(node, 'Operation')),
        XyColorLabel(Member(node, 'TargetColor')),
        ...COMMAND_MEMBERS.map(([member, word, unit]) => Member(node, member) && `${word} ${Text(node, member)}${unit}`),
    ]);
