import { ref, shallowRef, watch } from 'vue';
import { DescribeBroadcastDestination } from '../../../../Common/RequestEnvelope';
import { logger } from '../../../bridge';
import {
    FILLED_FROM,
    GetBACnetCommandDefinition,
    GetFieldDefinitionsForCommand,
    PlainCopy,
    type CommandDefinition,
    type CommandForm,
} from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { ActiveNetworkType, LocalDeviceInstances } from '../../../stores/Brindor';
import { KEPT_VIEWS } from '../PageContract';
import { DestinationKeyOf } from '../Pages/PageDestination';
import { BuildContextOverrides, FormatDestination, type OpeningOptions } from './Context';
import { BuildDefaultParameterState } from './DefaultForm';
import * as Destination from './Destination';

const FIRST_PAGE = 'SendWhoIs';
/** What is typed here goes along to every page that begins anew. */
const PATIENCE_KEYS = ['timeoutMs', 'retryCount'];
/** Under this key a page with a view of its own says that its user has put something into it. */
export const VIEW_IN_USE = 'viewInUse';

const pick = (form: CommandForm, takes: (key: string) => boolean): CommandForm =>
    Object.fromEntries(Object.entries(form).filter(([key, value]) => value != null && takes(key)));
const destinationIn = (form: CommandForm) => pick(form, key => Destination.DESTINATION_KEYS.has(key));

interface PageForm {
    form: CommandForm;
    /** What it would hold if neither its user nor the window's opener had given it anything. */
    start: CommandForm;
    /** Its one device, which it sends to again when a broadcast is switched off. Without one that is the last choice. */
    home?: CommandForm;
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
    let home: CommandForm | undefined;
    /** The pages that hold something and are not on show. */
    const kept = new Map<CommandDefinition, PageForm>();
    /** The one device that was chosen last. That of the BBMD pages, locked to a network type, means nothing to the others. */
    const chosen = new Map<CommandDefinition['lockedNetworkType'], CommandForm>();
    let hasChosenHere = false;
    let patience: CommandForm = {};

    /** Where a page sends to that nobody has given a destination. */
    function destinationFor({ lockedNetworkType }: CommandDefinition, node: CommandForm): CommandForm {
        const destination = chosen.get(lockedNetworkType) ?? chosen.get(null) ?? destinationIn(node);
        // In front of a routed device stands its router, which may be a BBMD too.
        const isNoBbmd = lockedNetworkType !== destination.networkType || Number(destination.destinationNetwork) > 0;
        return lockedNetworkType && isNoBbmd ? {} : destination;
    }

    function begin(page: CommandDefinition, { context = {}, parameterOverrides = {} }: OpeningOptions): CommandForm {
        const node = BuildContextOverrides(context);
        const destination = destinationFor(page, node);
        // What one of our own devices tells goes to another one.
        const isSender = page.sendAsFollowsTree && LocalDeviceInstances.value.includes(Number(node.deviceInstance));
        const isNodeMeant = isSender || Destination.IsSameDevice(destination, node);
        const object = isNodeMeant ? pick(node, key => !Destination.DESTINATION_KEYS.has(key)) : {};
        const form = {
            ...BuildDefaultParameterState(page, { ...object, ...destination, ...patience }, isNodeMeant ? context : {}),
            ...PlainCopy(parameterOverrides),
        };
        if (Destination.OpensOnBroadcast(page)) Destination.StartBroadcast(form, page);
        else Destination.EndBroadcast(form);
        Destination.SettleDestination(form);
        return form;
    }

    function beginAsOpened(page: CommandDefinition): PageForm {
        const { commandName, parameterOverrides, context } = opening();
        const home = Destination.OpensOnBroadcast(page) ? undefined : destinationFor(page, BuildContextOverrides(context));
        if (page.name === commandName) {
            const form = begin(page, { context, parameterOverrides });
            if (form[FILLED_FROM]) form[FILLED_FROM] = PlainCopy(form);
            return { form, start: begin(page, {}), home };
        }
        const form = begin(page, { context });
        return { form, start: PlainCopy(form), home };
    }

    function enter(page: CommandDefinition): void {
        const entered = kept.get(page) ?? beginAsOpened(page);
        kept.delete(page);
        hasChosenHere = false;
        ({ start, home } = entered);
        selectedCommand.value = page;
        parameterState.value = { ...entered.form };
    }

    function leave(): void {
        const page = selectedCommand.value;
        const left = { form: parameterState.value, start, home };
        if (holdsSomething(page, left)) kept.set(page, left);
        if (!hasChosenHere) return;
        const destination = destinationIn(left.form);
        Destination.EndBroadcast(destination);
        const key = DestinationKeyOf(destination);
        if (!key || DescribeBroadcastDestination(key)) return;
        if (!page.lockedNetworkType) chosen.clear();
        chosen.set(page.lockedNetworkType, destination);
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

    /** Fields that the user can't change stay as their page has them. */
    function changeDestination(page: CommandDefinition, form: CommandForm, change: () => void): void {
        const fixed = GetFieldDefinitionsForCommand(page.name).filter(field => field.readOnlyReason);
        const values = Object.fromEntries(fixed.map(({ key }) => [key, form[key]]));
        change();
        // On BACnet/SC this is how a device on the same network is reached, and no route.
        if (form.networkType === 'SC' && !Number(form.destinationNetwork)) delete values.destinationAddress;
        Object.assign(form, values);
    }

    /** What the pages hold stays, but its target was left with the network: until there is a new one, it can't be sent. */
    function leaveNetwork(): void {
        leave();
        chosen.clear();
        patience = {};
        for (const [page, { form }] of kept) {
            const fresh = begin(page, {});
            for (const key of Destination.DESTINATION_KEYS) form[key] = fresh[key];
            changeDestination(page, form, () => Destination.EndBroadcast(form));
            // A page that leaves no choice was meant for the whole of that network.
            if (Destination.HasDestination(form)) kept.delete(page);
            // Begun anew, a page on which only a device was chosen would go to the selected one.
            else kept.set(page, { form, start: {}, home: {} });
        }
        forgetPasswords();
    }

    /** To be called when the network may be another one, though the window's node and the kind of network are as before. */
    function StartOnNetwork(): void {
        leaveNetwork();
        enter(selectedCommand.value);
    }

    function SetField(key: string, value: unknown): void {
        const before = { ...parameterState.value };
        const form = parameterState.value;
        const page = selectedCommand.value;
        form[key] = value;
        // A procedure has a time of its own.
        if (PATIENCE_KEYS.includes(key) && !page.fieldOverrides[key]) patience[key] = value;
        if (!Destination.DESTINATION_KEYS.has(key)) return;
        hasChosenHere = true;
        forgetPasswords();
        // A device that had only followed him here is now his choice for this page.
        if (key === 'destinationDevice' && value) start[key] = '';
        if (key === 'broadcast' && value) {
            const own = destinationIn(before);
            Destination.EndBroadcast(own);
            if (Destination.HasDestination(own)) home = own;
        }
        const returnsTo = home ?? destinationFor(page, BuildContextOverrides(opening().context));
        changeDestination(page, form, () => Destination.FollowChange(form, key, before, returnsTo));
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
        [selectedCommand.value, { form: parameterState.value, start }],
        ...kept,
    ];

    return { selectedCommand, parameterState, SelectCommand, SetField, StartOnNetwork, PagesInUse };
}
