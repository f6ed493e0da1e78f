import { IsChange } from '../../../Common/ActionClassification';
import type { PropertyElement } from '../../../Common/Tasks';
import { Capitalise } from '../../../Common/TextTransforms';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import type { CommandResultEntry, ReadValue } from '../../Components/Commands/Results/CommandResultEntry';
import { GetBACnetCommandDefinition } from '../Commands';
import { IsWriteAction } from '../Commands/WriteActions';
import { ElementIdentity, PropertyIdentity } from '../Values/Elements';
import { ProgressText } from './ProcedureTexts';
import { RefusalName } from './ReplyText';
import { IsMixed, StateOf, STATES, type RequestState } from './RequestStates';
import { NamesIn, SentText, SentTo, StationText } from './RequestText';
import { Join, Plural, Preview } from './Words';

const MAY_BE_DONE = 'It may still have taken effect.';
const MAY_BE_PENDING = 'It may come into force only with "Activate changes" or a restart.';

/** What a device was found to hold after a write, and why that may be another value than was written. */
export const HeldAfter = ({ readBack = [], outranked = {} }: CommandResultEntry): ReadValue[] =>
    readBack.map(({ element, value }) => {
        const commanding = outranked[PropertyIdentity(element)];
        return { element, value: commanding ? `${value} (priority ${commanding} still commands it)` : value };
    });

/** What a device holds, of what a request has named. It needs no name where that was one value. */
export function SaysText(values: readonly ReadValue[] = [], asked: readonly PropertyElement[] = []): string {
    const told = new Set(values.map(({ element }) => ElementIdentity(element)));
    const others = asked.filter(element => !told.has(ElementIdentity(element)));
    const names = NamesIn([...values.map(({ element }) => element), ...others]);
    const texts = values.map(({ value }, at) => (names.length > 1 ? `${names[at]} = ${value}` : value));
    return texts.length > 0 ? `The device says ${Preview(texts)}.` : '';
}

function answerText({ reply, replies, fates }: CommandResultEntry): string {
    if (replies) return Plural(replies.length, 'reply', 'replies');
    const isOne = fates.every(fate => fate.reply === fates[0]?.reply);
    return isOne ? (reply?.answer ?? '') : Plural(fates.length, 'answer');
}

/** Of a confirmed request "Sent" means that the device has accepted it. */
const silenceOf = ({ commandName }: CommandResultEntry) =>
    GetBACnetCommandDefinition(commandName)?.reply === 'None' ? "Devices don't answer this request." : '';

const refusalOf = ({ reply }: CommandResultEntry) =>
    reply?.explanation && Join([RefusalName(reply.decoded), reply.explanation], '. ');

/** What has become of each value, in two halves: what is done or may be, and what isn't. */
function partsOf(entry: CommandResultEntry): [string, string] {
    const { action, fates, payload } = entry;
    const names = NamesIn(payload.properties ?? []);
    const done = IsWriteAction(action) ? 'written' : 'read';
    const those = (how: string, ...wanted: RequestState['isDone'][]) => {
        const named = names.filter((_, at) => wanted.includes((STATES[fates[at]!.state] as RequestState).isDone));
        return named.length > 0 ? `${Capitalise(`${how}${done}`)}: ${Preview(named)}` : '';
    };
    const device = StationText(SentTo(entry));
    return [
        Join([Join([those('', true), those('perhaps ', 'perhaps', 'partly')], '. '), device && `(${device})`], ' '),
        those('not ', false),
    ];
}

/** A Network Port keeps most of what is written to it for its next activation (clause 12.56). */
function mayBePending({ action, payload }: CommandResultEntry): boolean {
    const values = payload.properties ?? (payload.propertyIdentifier === undefined ? [] : [payload]);
    return IsChange({ action }) && values.some(({ objectType }) => Number(objectType) === OBJECT_TYPE.NETWORK_PORT);
}

export interface Telling extends RequestState {
    /** What was sent or, of a list that was carried out in part, what of it is done. */
    sent: string;
    /** What came of it: what the device says by now, or why not. */
    news: string;
    /** Of a change that may be done, though nothing says so, or that may only be pending. */
    doubt?: string;
}

/** All that is said of a request, wherever that is. */
export function TellingOf(entry: CommandResultEntry): Telling {
    const state = StateOf(entry);
    const { isDone } = state;
    const says = SaysText(HeldAfter(entry), entry.payload.properties);
    const why = Join([refusalOf(entry), entry.reason], ' ');
    if (isDone === undefined) return { ...state, sent: SentText(entry), news: says || why || ProgressText(entry) };
    const pending = mayBePending(entry) ? MAY_BE_PENDING : '';
    if (isDone === true) {
        const news = says || answerText(entry) || why || silenceOf(entry);
        return { ...state, sent: SentText(entry), news: Join([news, pending], ' '), doubt: pending };
    }
    if (IsMixed(entry)) {
        const [sent, rest] = partsOf(entry);
        return { ...state, sent, news: Join([rest && `${rest}.`, why, says, pending], ' '), doubt: pending };
    }
    const doubt = isDone === 'perhaps' && IsChange(entry) ? MAY_BE_DONE : '';
    return { ...state, sent: SentText(entry), news: Join([doubt, says, why], ' '), doubt };
}

/** The same in one text, for where nothing else tells which request it was. */
export function OutcomeText(entry: CommandResultEntry): string {
    const { label, sent, news } = TellingOf(entry);
    const page = entry.formParameters && GetBACnetCommandDefinition(entry.commandName)?.title;
    return Join([Join([label, Join([page, sent])], IsMixed(entry) ? '. ' : ': '), news], '. ');
}
