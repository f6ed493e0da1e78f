/** What the Connect page says about where things stand. In each, the first rule that applies wins. */
import type { Tone } from '../../../PageCommon/Kit';
import { TransportLabel } from '../../Common/NetworkSelection';
import { TextsOfTrouble, type LinkTrouble } from '../../Common/Wording/LinkTroubles';
import { Plural } from '../../Common/Wording/Words';
import type { useBrindorStore } from '../../stores/Brindor';
import type { ConnectPageState } from './useConnectPage';

type Brindor = ReturnType<typeof useBrindorStore>;

export function Introduction({ connectReason, isFirstRun, activeTransport, brindorInstance }: Brindor): string {
    // Checked before the active transport, so a first run gets the welcome even if a connection is
    // already up.
    if (connectReason === 'first-run' || isFirstRun) {
        return 'Welcome. Give the Brindor a device instance and choose the network it connects through.';
    }
    if (activeTransport) return `Connected through ${TransportLabel(activeTransport)} as device ${brindorInstance}.`;
    return connectReason === 'no-network' ? 'Choose the network to connect to.' : '';
}

export function Status(
    page: ConnectPageState,
    { saveProblem, activeTransport }: Brindor,
    trouble: LinkTrouble | undefined,
): { tone?: Tone; badge: string; line?: string } {
    // The const assertion keeps the tone as the literal 'warning', which the return type asks for.
    const warn = (badge: string, line: string) => ({ tone: 'warning', badge, line }) as const;
    if (page.busy)
        return { tone: 'info', badge: 'Connecting', line: `Connecting through ${TransportLabel(page.pendingTransport)}…` };
    if (saveProblem) return warn('Not saved', saveProblem);
    if (page.networkProblem) return warn('Check the settings', page.networkProblem);
    // A link that is down outranks unapplied changes. Trouble on a link that still works waits
    // until the last line, after the hints to apply.
    if (trouble?.isDown) return TextsOfTrouble(trouble);
    // Without an error the tone is undefined, so merely not being connected isn't shown as a
    // failure.
    if (!activeTransport) return { tone: page.error && 'danger', badge: 'Not connected' };
    if (activeTransport !== page.selectedTransport) {
        return warn('Not applied', `${TransportLabel(page.selectedTransport)} is selected: apply to switch.`);
    }
    if (page.instance.identityChanged) return warn('Not applied', 'Device instance changed: apply to use it.');
    if (page.goesAnotherWay)
        return warn('Not applied', `The settings of ${TransportLabel(activeTransport)} were changed: apply to use them.`);
    return trouble ? TextsOfTrouble(trouble) : { tone: 'success', badge: 'Connected' };
}

/** `procedures` as sentences begin with them. */
export function InterruptWarning(discovering: boolean, monitored: number, procedures: readonly string[]): string {
    // Conditions that don't hold leave false behind, which the filter removes before the parts are
    // joined.
    const parts = [
        discovering && 'stops the discovery in progress',
        monitored > 0 && `interrupts ${Plural(monitored, 'monitored point')}`,
    ].filter(Boolean);
    const cut = procedures.map(subject => `${subject} is still running, and reconnecting breaks it off.`);
    // With a discovery running, nothing monitored and 'The restore of device 7' as the one
    // procedure, this gives 'The restore of device 7 is still running, and reconnecting breaks it
    // off. Reconnecting stops the discovery in progress.' With nothing to interrupt it is the
    // empty text.
    return [...cut, parts.length > 0 && `Reconnecting ${parts.join(' and ')}.`].filter(Boolean).join(' ');
}
