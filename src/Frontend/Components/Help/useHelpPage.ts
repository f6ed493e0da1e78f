/*
 * Loads help pages as text into refs for a component to render. A change of the requested page and
 * a call of LoadHelpPage take the same path: the refs are reset, the text is fetched, then either
 * the source or the failure flag is set. A counter shared by all loads decides whose result may
 * still be written.
 */
import { ref, watch } from 'vue';
import { messageOf } from '../../../Common/Unknown';
import { StripFrontMatter } from '../../../PageCommon/BACnetReference/PagePreparation';
import { HelpPageUrl } from '../../../PageCommon/HelpContent';
import { logger } from '../../bridge';

/** The help page shown: the one asked for, until a link leads on. Of overlapping loads only the latest counts. */
export function useHelpPage(requested: () => string) {
    const address = ref('');
    const source = ref('');
    const isLoading = ref(true);
    const hasFailed = ref(false);
    const notice = ref('');
    let generation = 0;

    // Null stands for a failed load, because an empty string is a valid page.
    async function fetchText(page: string): Promise<string | null> {
        try {
            const reply = await fetch(HelpPageUrl(page, './reference'));
            return reply.ok ? await reply.text() : null;
        } catch (error) {
            logger.warn(`Help page ${page} could not be loaded: ${messageOf(error)}`);
            return null;
        }
    }

    async function LoadHelpPage(page: string): Promise<void> {
        const own = ++generation;
        address.value = page;
        isLoading.value = true;
        hasFailed.value = false;
        notice.value = source.value = '';
        const text = await fetchText(page);
        // A later call has raised the counter meanwhile and owns the refs now, so this one leaves
        // even isLoading alone.
        if (own !== generation) return;
        if (text === null) hasFailed.value = true;
        else source.value = StripFrontMatter(text);
        isLoading.value = false;
    }

    // An empty request loads nothing, so at the start isLoading stays true until a page is asked
    // for.
    watch(requested, page => page && void LoadHelpPage(page), { immediate: true });

    return { address, source, isLoading, hasFailed, notice, LoadHelpPage };
}
