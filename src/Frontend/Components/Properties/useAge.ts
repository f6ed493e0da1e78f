import { computed } from 'vue';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { useClock } from '../../../PageCommon/SharedClock';
import { RelativeAge, StaleAge } from '../../../PageCommon/Values/StaleValue';
import { ApplicationSettings } from '../../bridge';
import { AnsweredAt } from '../../Common/Values/PropertyNodes';
import { GetLocalization } from '../../lang/Localization';

/** In seconds, unless the settings say otherwise. */
const DATA_AGE_LIMIT = 300;

/** How old a property's value is, moving on with the shared clock. */
export function useAge(property: () => PropertyNode | null | undefined) {
    const now = useClock();
    const readAt = computed(() => AnsweredAt(property()));
    const limit = () => (ApplicationSettings.settings.dataAgeLimit || DATA_AGE_LIMIT) * 1000;
    return {
        ageText: computed(() => RelativeAge(readAt.value, now.value, GetLocalization('Frontend.Time.LastUpdated.Now'))),
        /** The sharper limit, for the one value that people take for live. */
        staleAge: computed(() => StaleAge(readAt.value, now.value)),
        oldData: computed(() => StaleAge(readAt.value, now.value, limit()) !== null),
    };
}
