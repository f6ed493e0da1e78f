/** A Notification Class's Recipient_List: who is told, of what and when. */
import { BitsOf, BooleanOf, HexOf, ListOf, Member, NumberOf, ObjectIdOf } from '../../../Common/Packet';
import { WEEKDAY_ABBREVIATIONS } from '../../../Common/BACnetDateFormat';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { TimeParameter } from '../../Common/Values/ScheduleEditing';
import { Text, type MaybeNode } from '../../Common/Wording/BasicLabels';
import { FormatRecipient } from '../../Common/Wording/ReferenceText';
import { FromToLabel } from '../../Common/Wording/ValueLabels';
import { Join } from '../../Common/Wording/Words';
import type { Renderer } from './Contract';
import { ListButtons } from './ListElementEditing';
import { SheetRenderer, TableOr } from './Sheet';

const OBJECT_TYPE_NOTIFICATION_CLASS = OBJECT_TYPE.NOTIFICATION_CLASS;
/**
 * In the order of the bits in Transitions, which ElementRow also relies on when it takes the bits
 * apart. Reordering the names would describe the wrong transitions.
 */
const TRANSITION_NAMES = ['to off-normal', 'to fault', 'to normal'];
const EVERY_DAY = 'Every day';

/** Every transition, at any time; the device is left for the user to type. */
export const NEW_DESTINATION_ROW = Object.freeze({
    recipientForm: 'device',
    recipientDeviceInstance: '',
    recipientNetworkNumber: '',
    recipientMacAddress: '',
    processIdentifier: 1,
    issueConfirmedNotifications: false,
    toOffnormal: true,
    toFault: true,
    toNormal: true,
    validDays: 'b1111111',
    fromTime: '00:00:00.00',
    toTime: '23:59:59.99',
});

/**
 * Picks the names whose bit is set. For the transitions, true, false, true gives 'to off-normal'
 * and 'to normal'. Missing or empty bits read 'Unknown', which is kept apart from none being set.
 * A bit string shorter than the names counts its absent bits as unset, and bits beyond the names
 * are ignored.
 */
function FormatBits(bits: boolean[] | undefined, names: readonly string[], all: string, none: string): string {
    if (!bits?.length) return 'Unknown';
    const set = names.filter((_name, index) => bits[index]);
    // The text for all is returned without a fallback, because RestrictionText passes '' there on
    // purpose and must not get the text for none instead.
    return set.length === names.length ? all : Join(set) || none;
}

/**
 * 'Always' needs both every day and an empty label for the hours. RestrictionText compares with
 * that exact word, so the two must change together.
 */
function FormatWhen(destination: MaybeNode): string {
    const days = FormatBits(BitsOf(destination, 'ValidDays'), WEEKDAY_ABBREVIATIONS, EVERY_DAY, 'no days');
    const hours = FromToLabel(destination);
    return days === EVERY_DAY && !hours ? 'Always' : Join([days, hours]);
}

/** What of its class's alarms a destination is told, and when; empty for all of them at any time. */
export function RestrictionText(destination: MaybeNode): string {
    // The empty text for all makes a destination that takes all three transitions say nothing
    // about them.
    const transitions = FormatBits(BitsOf(destination, 'Transitions'), TRANSITION_NAMES, '', 'no transitions');
    const when = FormatWhen(destination);
    // Compared below as text, which follows the order of time because the hours come first and are
    // padded: '22:00:00.00' > '06:00:00.00' is true and adds the remark, '08:00:00.00' >
    // '17:00:00.00' is false.
    const [from, to] = [Text(destination, 'FromTime'), Text(destination, 'ToTime')];
    // Taken literally, no time is both after ten in the evening and before six.
    const never = from > to ? ' (which some devices take for no time at all)' : '';
    return Join([transitions, when === 'Always' ? '' : `${when}${never} by the device's clock`]);
}

/**
 * Turns a decoded destination into the flat row that NEW_DESTINATION_ROW also has, with the same
 * keys, so that adding and removing use one shape. The form is 'device' if the recipient holds a
 * device identifier and 'address' otherwise. The fields of the other form stay empty, and a
 * network number of 0 is kept because only a missing one is replaced.
 */
function ElementRow(destination: MaybeNode) {
    const device = ObjectIdOf(destination, 'Recipient', 'Device');
    const address = Member(destination, 'Recipient', 'Address');
    // The defaults cover both absent bits and a bit string of fewer than three, so the row holds
    // real booleans.
    const [toOffnormal = false, toFault = false, toNormal = false] = BitsOf(destination, 'Transitions') ?? [];
    return {
        recipientForm: device ? 'device' : 'address',
        recipientDeviceInstance: device?.instance ?? '',
        recipientNetworkNumber: NumberOf(address, 'NetworkNumber') ?? '',
        recipientMacAddress: HexOf(address, 'MacAddress') ?? '',
        processIdentifier: NumberOf(destination, 'ProcessIdentifier'),
        issueConfirmedNotifications: !!BooleanOf(destination, 'IssueConfirmedNotifications'),
        toOffnormal,
        toFault,
        toNormal,
        validDays: Text(destination, 'ValidDays'),
        fromTime: TimeParameter(Member(destination, 'FromTime')),
        toTime: TimeParameter(Member(destination, 'ToTime')),
    };
}

/**
 * The row index given to the action is used to look up destinations, so the rows must stay one for
 * each destination and in the same order. Where ListButtons gives nothing, the table has no action
 * and there is no add button.
 */
const Destination = SheetRenderer({ layout: 'wide', reads: ['Destination'] }, source => {
    const destinations = ListOf(source.value, 'Destination');
    const recipientOf = (destination: MaybeNode) => FormatRecipient(Member(destination, 'Recipient'));
    const buttons = ListButtons(source, {
        objectType: OBJECT_TYPE_NOTIFICATION_CLASS,
        propertyIdentifier: PROPERTY.RECIPIENT_LIST,
        elementShape: 'destination',
    });
    return [
        TableOr('No recipients. Nothing is notified when this class raises an event.', {
            columns: ['Recipient', 'Process', 'Notifications', 'Transitions', 'When'],
            mono: [0, 1],
            rows: destinations.map(destination => [
                recipientOf(destination),
                Text(destination, 'ProcessIdentifier') || '-',
                BooleanOf(destination, 'IssueConfirmedNotifications') ? 'Confirmed' : 'Unconfirmed',
                FormatBits(BitsOf(destination, 'Transitions'), TRANSITION_NAMES, 'All', 'none'),
                FormatWhen(destination),
            ]),
            action:
                buttons &&
                (index =>
                    buttons.remove(
                        `Remove ${recipientOf(destinations[index])} from the Recipient List`,
                        ElementRow(destinations[index]),
                    )),
        }),
        buttons?.add('Add recipient', NEW_DESTINATION_ROW),
    ];
});

export const recipientRenderers: Record<string, Renderer> = { Destination };
