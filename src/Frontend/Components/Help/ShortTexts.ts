import { shallowRef } from 'vue';
import { messageOf } from '../../../Common/Unknown';
import { logger } from '../../bridge';

/** One line for each property, for an installation whose reference can't be read. */

type ShortTexts = Readonly<Record<string, string>>;

const texts = shallowRef<ShortTexts>({});
let reading: Promise<void> | undefined;

async function read(): Promise<void> {
    try {
        const reply = await fetch('./HelpText.json');
        if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
        const { en } = (await reply.json()) as { en: { propertyIdentifier: ShortTexts } };
        texts.value = en.propertyIdentifier;
    } catch (error) {
        logger.warn(`The short help texts could not be read: ${messageOf(error)}`);
    }
}

/** Empty until the texts are there, and for a property without one. */
export function ShortTextOf(propertyIdentifier: number | string): string {
    reading ??= read();
    return texts.value[Number(propertyIdentifier)] ?? '';
}
