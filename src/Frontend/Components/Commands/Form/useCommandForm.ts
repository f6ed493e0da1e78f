import { ref, shallowRef, watch } from 'vue';
import { logger } from '../../../bridge';
import {
    AddressOf,
    FILLED_FROM,
    GetBACnetCommandDefinition,
    GetFieldDefinitionsForCommand,
    KeyOf,
    PlainCopy,
    type CommandDefinition,
    type CommandForm,
    type Destination,
} from '../../../Common/Commands';
import { FormatDestination } from '../../../Common/Wording/BasicLabels';
import { textOf } from '../../../Common/Wording/Words';
import { ActiveNetworkType, LocalDeviceInstances } from '../../../stores/Brindor';
import { KEPT_VIEWS } from '../PageContract';
import { BuildContextOverrides, type OpeningOptions } from './Context';
import { BuildDefaultParameterState } from './DefaultForm';
import * as Destinations from './Destination';

const FIRST_PAGE = 'SendWhoIs';
/** What is typed here goes along to every page that begins anew. */
const PATIENCE_KEYS = ['timeoutMs', 'retryCount'];
/** Under this key a page with a view of its own says that its user has put something into it. */
export const VIEW_IN_USE = 'viewInUse';

const pick = (form: CommandForm, takes: (key: string) => boolean): CommandForm =>
    Object.fromEntries(Object.entries(form).filter(([key, value]) => value != null && takes(key)));
const destinationIn = (form: CommandForm) => form.destination as Destination;

interface PageForm {
    form: CommandForm;
    /** What it would hold if neither its user nor the window's opener had given it anything. */
    start: CommandForm;
    /** What it held before its user gave it anything. */
    opened: CommandForm;
    /** None yet on a page that opened on a broadcast: its home is the last choice, when its user first changes where it sends to. */
    memory?: Destinations.Memory;
}

/** What was typed and taken back again counts as never typed. */
const asText = (value: unknown) =>
    typeof value === 'object' && value ? JSON.stringify(value) : textOf(value === false ? '' : value);

/** One answer for all that may have been typed, chosen or gathered on a page, and for what its opener brought. */
function holdsSomething(page: CommandDefinition, { form, start }: PageForm): boolean {
    const keys = [VIEW_IN_USE, ...GetFieldDefinitionsForCommand(page.name).map(({ key }) => key)];
    return keys.some(key => asText(form[key]) !== asText(start[key]));
}

/**
 * The form of the page on show. A page that holds something comes back with it and with its target, which is the destination and
 * the object there: what is held for one is never sent to another. Any other page begins anew, with the destination that its user
 * chose last.
 */
export function useCommandForm(opening: () => OpeningOptions) {
    const named = () => GetBACnetCommandDefinition(opening().commandName ?? '');
    const selectedCommand = shallowRef(named() ?? GetBACnetCommandDefinition(FIRST_PAGE)!);
    const parameterState = ref<CommandForm>({});
    let start: CommandForm = {};
    let opened: CommandForm = {};
    let memory: PageForm['memory'];
    /** The pages that hold something and are not on show. */
    const kept = new Map<CommandDefinition, PageForm>();
    /** The one device that was chosen last. That of the BBMD pages, locked to a network type, means nothing to the others. */
    const chosen = new Map<CommandDefinition['lockedNetworkType'], Destination>();
    let chosenHere: Destination | undefined;
    let patience: CommandForm = {};

    const networkOf = ({ lockedNetworkType }: CommandDefinition) => lockedNetworkType ?? ActiveNetworkType.value ?? 'IP';

    /** Where a page sends to that nobody has given a destination. */
    function destinationFor(page: CommandDefinition, node: CommandForm): Destination {
        const { lockedNetworkType } = page;
        const destination =
            chosen.get(lockedNetworkType) ?? chosen.get(null) ?? Destinations.AddressOfNode(node, networkOf(page));
        const { networkType, destinationNetwork } = AddressOf(destination);
        // In front of a routed device stands its router, which may be a BBMD too.
        const isNoBbmd = lockedNetworkType !== networkType || Number(destinationNetwork) > 0;
        return lockedNetworkType && isNoBbmd ? Destinations.Nowhere(lockedNetworkType) : destination;
    }

    function begin(page: CommandDefinition, { context = {}, parameterOverrides = {} }: OpeningOptions): CommandForm {
        const node = BuildContextOverrides(context);
        const home = destinationFor(page, node);
        // What one of our own devices tells goes to another one.
        const isSender = page.sendAsFollowsTree && LocalDeviceInstances.value.includes(Number(node.deviceInstance));
        const isNodeMeant = isSender || Destinations.IsSameDevice(home, node);
        const object = isNodeMeant ? pick(node, key => !Destinations.DESTINATION_KEYS.has(key)) : {};
        const form = {
            ...BuildDefaultParameterState(page, { ...object, ...patience }, isNodeMeant ? context : {}),
            ...PlainCopy(parameterOverrides),
        };
        let destination = Destinations.OpensOnBroadcast(page)
            ? Destinations.OwnBroadcast(page, AddressOf(home).networkType)
            : home;
        for (const [key, value] of Object.entries(parameterOverrides))
            if (Destinations.DESTINATION_KEYS.has(key))
                ({ destination } = Destinations.Change(destination, key, value, Destinations.MemoryFrom(home)));
        Destinations.Show(form, Destinations.FitTo(page, destination));
        return form;
    }

    function beginAsOpened(page: CommandDefinition): PageForm {
        const { commandName, parameterOverrides, context } = opening();
        const isNamed = page.name === commandName;
        const form = begin(page, { context, ...(isNamed && { parameterOverrides }) });
        if (form[FILLED_FROM]) form[FILLED_FROM] = PlainCopy(form);
        const memory = Destinations.OpensOnBroadcast(page) ? undefined : Destinations.MemoryFrom(destinationIn(form));
        return { form, start: isNamed ? begin(page, {}) : PlainCopy(form), opened: PlainCopy(form), memory };
    }

    function enter(page: CommandDefinition): void {
        const entered = kept.get(page) ?? beginAsOpened(page);
        kept.delete(page);
        chosenHere = undefined;
        ({ start, opened, memory } = entered);
        selectedCommand.value = page;
        parameterState.value = { ...entered.form };
    }

    function leave(): void {
        const page = selectedCommand.value;
        const left = { form: parameterState.value, start, opened, memory };
        if (holdsSomething(page, left)) kept.set(page, left);
        if (!chosenHere || !KeyOf(chosenHere) || Destinations.IsForMany(chosenHere)) return;
        if (!page.lockedNetworkType) chosen.clear();
        chosen.set(page.lockedNetworkType, chosenHere);
    }

    /** They were typed for the device that was the destination then. */
    function forgetPasswords(): void {
        for (const form of [parameterState.value, ...[...kept.values()].map(page => page.form)])
            for (const key of Object.keys(form)) if (/password/i.test(key)) form[key] = '';
    }

    function SelectCommand(name: string): void {
        const page = GetBACnetCommandDefinition(name);
        if (!page || page === selectedCommand.value) return;
        // The page would come back to a device for which it holds nothing any more.
        if (!KEPT_VIEWS.includes(selectedCommand.value.customPageComponent ?? '')) delete parameterState.value[VIEW_IN_USE];
        leave();
        enter(page);
    }

    /** What the pages hold stays, but its target was left with the network: until there is a new one, it can't be sent. */
    function leaveNetwork(): void {
        leave();
        chosen.clear();
        patience = {};
        for (const [page, { form, opened }] of kept) {
            const home = Destinations.Nowhere(networkOf(page));
            Destinations.Show(form, home);
            // A page that leaves no choice was meant for the whole of that network.
            if (Destinations.OnlyBroadcasts(page)) kept.delete(page);
            // Begun anew, a page on which only a device was chosen would go to the selected one.
            else kept.set(page, { form, start: {}, opened, memory: Destinations.MemoryFrom(home) });
        }
        forgetPasswords();
    }

    /** To be called when the network may be another one, though the window's node and the kind of network are as before. */
    function StartOnNetwork(): void {
        leaveNetwork();
        enter(selectedCommand.value);
    }

    function SetField(key: string, value: unknown): void {
        const form = parameterState.value;
        const page = selectedCommand.value;
        if (!Destinations.DESTINATION_KEYS.has(key)) {
            form[key] = value;
            // A procedure has a time of its own.
            if (PATIENCE_KEYS.includes(key) && !page.fieldOverrides[key]) patience[key] = value;
            return;
        }
        forgetPasswords();
        // A device that had only followed him here is now his choice for this page.
        if (key === 'destinationDevice' && value) start[key] = '';
        memory ??= Destinations.MemoryFrom(destinationFor(page, BuildContextOverrides(opening().context)));
        ({ destination: chosenHere, memory } = Destinations.Change(destinationIn(form), key, value, memory));
        Destinations.Show(form, Destinations.FitTo(page, chosenHere));
    }

    enter(selectedCommand.value);
    // Also when the node is gone already: a device that was chosen since then goes with its network too.
    watch(opening, () => {
        leaveNetwork();
        const page = named();
        // Whoever asks for a page with values expects those values, not the ones of an earlier visit.
        if (page) kept.delete(page);
        enter(page ?? selectedCommand.value);
        const form = parameterState.value;
        const connection = `${textOf(form.networkType)} ${textOf(form.connectionString)}`;
        const route = FormatDestination(form.destinationNetwork, form.destinationAddress) || '(local)';
        logger.debug(`Commands window: new context, destination now ${route} on ${connection}`);
    });
    watch(ActiveNetworkType, StartOnNetwork);

    /** That on show, and those that come back with what they hold. */
    const PagesInUse = (): [CommandDefinition, PageForm][] => [
        [selectedCommand.value, { form: parameterState.value, start, opened, memory }],
        ...kept,
    ];

    return { selectedCommand, parameterState, SelectCommand, SetField, StartOnNetwork, PagesInUse };
}
