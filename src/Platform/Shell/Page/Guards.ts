import type { Tell } from './Setup';

/** The page's own reload passes; should it come to nothing, a later close asks again. */
const RELOAD_MS = 1000;
/** How long a window may stay below its least size: until the user lets go of its edge. */
const RESIZE_MS = 250;

const withoutHash = (address: string) => address.split('#')[0];

/** The browser asks the page before it closes the window; the main process answers in its place. */
function askBeforeClose(): { letReloadPass(): void } {
    let reloading = false;
    addEventListener('beforeunload', event => {
        if (!reloading) event.preventDefault();
    });
    return {
        letReloadPass() {
            reloading = true;
            setTimeout(() => (reloading = false), RELOAD_MS);
        },
    };
}

interface NavigateEvent extends Event {
    hashChange: boolean;
    destination: { url: string; sameDocument: boolean };
}

/** The window stays on its page: no navigation away from it, no new window, no dropped file. */
export function guardNavigation(tell: Tell): void {
    const { letReloadPass } = askBeforeClose();
    const { navigation } = window as unknown as { navigation: EventTarget };
    navigation.addEventListener('navigate', event => {
        const { hashChange, destination, cancelable } = event as NavigateEvent;
        if (hashChange || destination.sameDocument) return;
        if (withoutHash(destination.url) === withoutHash(location.href)) return letReloadPass();
        if (!cancelable) return; // the main process refuses it by itself
        event.preventDefault();
        tell('navigation', destination.url);
    });

    window.open = (address = 'about:blank') => {
        tell('newWindow', new URL(String(address), location.href).href);
        return null;
    };
    const onLink = (event: MouseEvent) => {
        const link = event.composedPath().find(node => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
        if (!link?.href) return;
        const staysHere = ['', '_self', '_top', '_parent'].includes(link.target);
        if (staysHere && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
        event.preventDefault();
        tell('newWindow', link.href);
    };
    addEventListener('click', onLink, true);
    addEventListener('auxclick', event => event.button === 1 && onLink(event), true);

    for (const kind of ['dragover', 'drop'] as const) {
        addEventListener(kind, event => {
            if (event.defaultPrevented) return; // the page takes the file itself
            event.preventDefault();
            if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
        });
    }
}

/** The browser puts a page to sleep that nobody has looked at for long, unless it holds a lock. */
export function stayAwake(): void {
    const forever = () => new Promise(() => undefined);
    navigator.locks.request('awake', { mode: 'shared' }, forever).catch(() => undefined); // the browser's error page may have none
}

/** Refusals are the browser's; the main process only learns of them. */
export function reportPermissions(tell: Tell): void {
    const observer = new ReportingObserver(
        reports => {
            for (const { body } of reports) tell('permission', (body as unknown as { featureId: string }).featureId);
        },
        { types: ['permissions-policy-violation'], buffered: true },
    );
    observer.observe();
}

const BACK_BUTTON = 3;

/** A program's window has no zoom by accident, and no Back or Forward. */
export function guardPointer(): void {
    addEventListener('wheel', event => event.ctrlKey && event.preventDefault(), { passive: false });
    addEventListener('mouseup', event => event.button >= BACK_BUTTON && event.preventDefault(), true);
}

export function reportState(tell: Tell, least?: { width: number; height: number }): void {
    addEventListener('focus', () => tell('focus', true));
    addEventListener('blur', () => tell('focus', false));
    document.addEventListener('visibilitychange', () => tell('visibility', !document.hidden));
    if (!least) return;
    let timer = 0;
    let told = '';
    addEventListener('resize', () => {
        clearTimeout(timer);
        timer = window.setTimeout(() => {
            const isTooSmall = outerWidth < least.width || outerHeight < least.height;
            const size = isTooSmall ? `${outerWidth} x ${outerHeight}` : '';
            // the same size again: the window manager lets it have no more
            if (isTooSmall && size !== told) tell('tooSmall', undefined);
            told = size;
        }, RESIZE_MS);
    });
}
