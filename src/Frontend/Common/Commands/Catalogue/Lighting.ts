/*
 * Describes the pages for lights: one unconfirmed group write, and three constructed writes for
 * lighting commands, color commands and xy colors. The constructed writes start out aimed at a
 * light object but may be turned to a Channel, so they share the overrides and the check in
 * orChannel. Small helpers keep the fields that recur in several sections alike. The sections are
 * passed to the page functions, and Category makes the definitions from the drafts.
 */
import { BOUNDS, MAX_UINT32 } from '../../../../Common/taskParameters';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { IsValueIn, type CommandForm } from '../Conditions';
import { COMMAND_CATEGORIES } from '../Definitions';
import { CHANNEL_OBJECT_TYPE, CHANNEL_WRITE_OVERRIDES, IsHalfGiven, ValueFields } from './Blocks';
import * as F from './Fields';
import { Category, constructedWrite, target, unconfirmed, type More } from './Pages';

/**
 * Shared by both command sections, which differ only in the enumeration they name. Operations
 * outside the enumeration can still be entered up to the bounds of uint16.
 */
const operation = (enumName: string) => F.enumerated('operation', 'Operation', enumName, F.orOther(BOUNDS.uint16), F.preset(1));
/**
 * One definition that two sections hold, so a change here reaches both commands. The upper end,
 * 86,400,000 ms, is 24 hours.
 */
const fadeTime = F.number('fadeTime', 'Fade time (ms)', F.range(100, 86_400_000), F.optional);
/**
 * Chromaticity coordinates are fractions from 0 to 1. They're required unless the caller adds
 * F.optional, as the color command does; a plain xy color needs both.
 */
const coordinate = (key: string, label: string, ...traits: F.Trait[]) => F.real(key, label, F.range(0, 1), ...traits);
const DEFAULTS_APPLY = "Fill in what the operation needs. For a field left empty the object's own default counts.";

/**
 * Two boxes cover three cases for the delay: nothing said, delays apply, delays skipped. The
 * second box only shows once the first is ticked. In the command sections all fields but the
 * operation may stay empty, because which of them count depends on the operation chosen. The
 * priority in a row of the channel list likewise waits for that row's own flag.
 */
export const sections = F.DefineSections({
    WRITE_GROUP: [
        'Group write',
        '',
        [
            F.number('groupNumber', 'Control group', F.range(1, MAX_UINT32), F.preset(1)),
            F.number('writePriority', 'Priority', BOUNDS.priority, F.preset(16)),
            F.list('changeList', 'Channels', [
                F.number('channel', 'Channel number', BOUNDS.uint16),
                F.flag('useOverridingPriority', 'Own priority'),
                F.number('overridingPriority', 'Priority', BOUNDS.priority, F.withFlag('useOverridingPriority')),
                ...ValueFields(),
            ]),
            F.flag('useInhibitDelay', 'Say whether delays apply'),
            F.flag('inhibitDelay', "Skip the Channels' delays", F.withFlag('useInhibitDelay')),
        ],
    ],
    LIGHTING_COMMAND: [
        'Lighting command',
        DEFAULTS_APPLY,
        [
            operation('BACnetLightingOperation'),
            F.real('targetLevel', 'Target level (%)', F.range(0, 100), F.optional),
            F.real('rampRate', 'Ramp rate (% a second)', F.range(0.1, 100), F.optional),
            F.real('stepIncrement', 'Step (%)', F.range(0.1, 100), F.optional),
            fadeTime,
            F.number('commandPriority', 'Command priority', BOUNDS.priority, F.optional),
        ],
    ],
    COLOR_COMMAND: [
        'Color command',
        DEFAULTS_APPLY,
        [
            operation('BACnetColorOperation'),
            coordinate('targetColorX', 'Target color x', F.optional),
            coordinate('targetColorY', 'Target color y', F.optional),
            F.number('targetColorTemperature', 'Target color temperature (K)', BOUNDS.uint32, F.optional),
            fadeTime,
            F.number('colorRampRate', 'Ramp rate (K a second)', F.range(1, 30000), F.optional),
            F.number('colorStepIncrement', 'Step (K)', F.range(1, 30000), F.optional),
        ],
    ],
    XY_COLOR: [
        'Color',
        'A point of the CIE 1931 diagram. Daylight white is x 0.3127, y 0.329.',
        [coordinate('x', 'x'), coordinate('y', 'y')],
    ],
});

/**
 * Returns the message to show, or an empty text when there's nothing to object to. Only a Channel
 * is tested: with its type chosen and property 380 left over from the lighting page's default, the
 * message appears, and with property 85 it goes away. Other object types pass with whatever
 * property is entered.
 */
const checkChannel = (form: Readonly<CommandForm>) =>
    IsValueIn(form.objectType, [CHANNEL_OBJECT_TYPE]) && !IsValueIn(form.propertyIdentifier, [PROPERTY.PRESENT_VALUE])
        ? 'A Channel takes this value in its Present_Value: choose the property Present Value (85).'
        : '';
/**
 * Sets other properties than target does, so the two can be spread in either order. A page that
 * brings its own fieldOverrides or crossFieldCheck replaces the one given here.
 */
const orChannel: More = { fieldOverrides: CHANNEL_WRITE_OVERRIDES, crossFieldCheck: checkChannel };

/**
 * The object type and property passed to target are only where the form starts. The group write
 * has none, since it addresses a control group by number instead of an object.
 */
export const pages = Category(COMMAND_CATEGORIES.LIGHTING, [
    unconfirmed(
        ['SendWriteGroup', 'Write Group', 'WriteGroup'],
        'Writes to the Channel objects of a control group, in many devices at once.',
        [sections.WRITE_GROUP],
        {
            sendWarning: 'Every device that hears this and belongs to the group carries it out. None of them answers.',
        },
    ),
    constructedWrite(
        ['SendWriteLightingCommand', 'Write Lighting Command', 'lightingCommand'],
        'Fades, ramps, steps or blinks a Lighting Output, or the lights of a Channel.',
        sections.LIGHTING_COMMAND,
        { ...target(54, 380), ...orChannel },
    ),
    constructedWrite(
        ['SendWriteColorCommand', 'Write Color Command', 'colorCommand'],
        'Fades or steps the color or color temperature of a light.',
        sections.COLOR_COMMAND,
        {
            ...target(63, 4194334),
            ...orChannel,
            // Stands after orChannel and so replaces its check, which is why checkChannel is
            // called again at the end. A pair that is half filled in is reported first: x 0.3127
            // with y empty gives that message, while both or neither goes on to the Channel test.
            crossFieldCheck: form =>
                IsHalfGiven(form.targetColorX, form.targetColorY)
                    ? 'Give both x and y of the target color, or neither.'
                    : checkChannel(form),
        },
    ),
    constructedWrite(
        ['SendWriteXyColor', 'Write xy Color', 'xyColor'],
        'Sets the color of a Color object, or of the lights of a Channel.',
        sections.XY_COLOR,
        { ...target(63, PROPERTY.PRESENT_VALUE), ...orChannel },
    ),
]);
