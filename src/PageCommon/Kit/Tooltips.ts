const SHOW_AFTER_MS = 500;
const GAP = 4;
const MAY_HAVE_TIP = '[data-tip], .k-cut, .k-table td, .k-table th';

/** The nearest element with something to say: its `data-tip`, or its whole text where that is cut off. */
function findTip(target: Element): { owner: Element; text: string } | undefined {
    for (let owner = target.closest(MAY_HAVE_TIP); owner; owner = owner.parentElement?.closest(MAY_HAVE_TIP) ?? null) {
        const text = owner.getAttribute('data-tip') || (owner.scrollWidth > owner.clientWidth ? owner.textContent.trim() : '');
        if (text) return { owner, text };
    }
    return undefined;
}

/** Over whatever is there: nothing moves for it. */
export function PlaceBeside(owner: Element, tip: HTMLElement): void {
    const box = owner.getBoundingClientRect();
    const left = box.left + (Math.min(box.width, 320) - tip.offsetWidth) / 2;
    const fitsBelow = box.bottom + 2 * GAP + tip.offsetHeight <= innerHeight;
    tip.style.left = `${Math.max(GAP, Math.min(left, innerWidth - tip.offsetWidth - GAP))}px`;
    tip.style.top = `${fitsBelow ? box.bottom + GAP : box.top - GAP - tip.offsetHeight}px`;
}

/**
 * One tooltip for the whole window, so that a row of a long list pays nothing for having one.
 * It shows for the pointer and for the keyboard's focus. Answers what stops it.
 */
export function StartTooltips(): () => void {
    const tip = Object.assign(document.createElement('div'), { className: 'k-tooltip', role: 'tooltip' });
    const listening = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;

    function hide(): void {
        clearTimeout(timer);
        tip.remove();
    }

    function show(target: Element): void {
        const found = target.isConnected ? findTip(target) : undefined;
        if (!found) return;
        tip.textContent = found.text;
        document.body.append(tip);
        PlaceBeside(found.owner, tip);
    }

    function schedule({ type, target }: Event): void {
        hide();
        if (!(target instanceof Element) || (type === 'focusin' && !target.matches(':focus-visible'))) return;
        timer = setTimeout(show, SHOW_AFTER_MS, target);
    }

    const options = { capture: true, passive: true, signal: listening.signal };
    for (const type of ['pointerover', 'focusin']) window.addEventListener(type, schedule, options);
    for (const type of ['pointerout', 'pointerdown', 'focusout', 'keydown', 'scroll'])
        window.addEventListener(type, hide, options);
    return () => {
        listening.abort();
        hide();
    };
}
