/*
 * Narrows the command catalogue by a filter text, turns pages into navigation groups and picks the
 * one to open. The functions share no state: the grouping and the pick work on whatever list they
 * are given, in its order.
 */
import type { NavGroup } from '../../../PageCommon/Kit';
import { COMMAND_CATEGORY_ORDER, GetBACnetCommandDefinitions, type CommandDefinition } from '../../Common/Commands';

/**
 * Joined with spaces, so a text can also match across the end of one field and the start of the
 * next.
 */
const searchText = ({ title, name, category, description, nativeFunction, backendEvent }: CommandDefinition) =>
    [title, name, category, description, nativeFunction, backendEvent].filter(Boolean).join(' ').toLowerCase();

/** `wanted` is in lower case. In the order of the navigation. */
export function FilterCommands(wanted: string): CommandDefinition[] {
    const matches = GetBACnetCommandDefinitions().filter(page => searchText(page).includes(wanted));
    // A page whose category is missing from the order drops out here, even if it matched.
    return COMMAND_CATEGORY_ORDER.flatMap(category => matches.filter(page => page.category === category));
}

/**
 * Groups stand in the order in which their categories first appear in `pages`.
 */
export const GroupCommands = (pages: readonly CommandDefinition[]): NavGroup<string>[] =>
    [...new Set(pages.map(({ category }) => category))].map(label => ({
        label,
        items: pages
            .filter(({ category }) => category === label)
            .map(({ name, title, description }) => ({ value: name, label: title, note: description })),
    }));

/** The page that Enter in the filter opens: a title counts before a word in some other page's description. */
export function BestMatch(pages: readonly CommandDefinition[], wanted: string): CommandDefinition | undefined {
    // Each test goes through all pages before a weaker one gets its turn: for "read", a page
    // titled "Read" wins over an earlier "Read Range". `wanted` must be in lower case here too.
    const titled = (test: (title: string) => boolean) => pages.find(({ title }) => test(title.toLowerCase()));
    return (
        titled(title => title === wanted) ??
        pages.find(({ name }) => name.toLowerCase().replace(/^send/, '') === wanted) ??
        titled(title => title.startsWith(wanted)) ??
        titled(title => title.includes(wanted)) ??
        pages[0]
    );
}
