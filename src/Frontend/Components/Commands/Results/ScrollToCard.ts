/** What a new card may still need below it: what a refusal adds to it, and the toast that tells of that. */
export const CARD_ROOM = 170;

/** Of the form above a new card this much stays in sight: Send and the last fields, to which one goes back. */
const FORM_ROOM = 240;
/** Of a page that has sent a list: Send alone. */
const SEND_ROOM = 80;
const MARGIN = 8;
/** Of a card: how the request went, and to whom. */
const HEAD = 56;

const topOf = (element: Element) => element.getBoundingClientRect().top;

/** How far the card reaches out of its page, together with that room below it. */
function overflow(card: Element, room: number): number {
    const area = card.closest('.k-scroll');
    return area ? card.getBoundingClientRect().bottom + room - area.getBoundingClientRect().bottom : 0;
}

/** Scrolls as little as shows the card, and answers whether that has moved the page. So much above the card stays in sight. */
function scroll(card: Element, room: number, above: number): boolean {
    const area = card.closest('.k-scroll');
    if (!area) return false;
    const before = area.scrollTop;
    const top = topOf(card) - topOf(area);
    area.scrollTop += top < 0 ? top - MARGIN : Math.max(0, Math.min(overflow(card, room), top - above));
    return area.scrollTop !== before;
}

export const LacksRoom = (card: Element): boolean => overflow(card, CARD_ROOM) > 0;

/**
 * With the room that it may still need, so that the form stays where it is when the answer comes. Who sends one request after another
 * goes back to the fields that he was in: the last one stays in sight as long as the card's head does too, and the others as long as
 * the whole card does.
 */
export function ScrollToNewCard(card: Element, fields: readonly Element[]): boolean {
    const height = card.closest('.k-scroll')?.clientHeight ?? 0;
    const kept = fields
        .filter(field => field.isConnected)
        .map(field => topOf(card) - topOf(field) + MARGIN)
        .filter((toField, at) => toField + (at === 0 ? HEAD : card.clientHeight + MARGIN) < height);
    return scroll(card, CARD_ROOM, Math.max(Math.min(FORM_ROOM, window.innerHeight * 0.4), ...kept));
}

/** Of a list one looks at the answers: they have as much room as leaves Send in sight. */
export const ScrollToNewList = (card: Element): boolean => scroll(card, CARD_ROOM, SEND_ROOM);

/** A toast that covers the card says the same, and goes. */
export const ScrollToCard = (card: Element): boolean => scroll(card, MARGIN, MARGIN);
