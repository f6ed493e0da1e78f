import { ref, shallowRef, watch } from 'vue';
import { logger } from '../../../bridge';
import {
    GetBACnetCommandDefinition,
    GetFieldDefinitionsForCommand,
    PARAMETER_SECTIONS,
    PlainCopy,
    type CommandDefinition,
    type CommandForm,
} from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { ActiveNetworkType } from '../../../stores/Brindor';
import { BuildContextOverrides, FormatDestination, type OpeningOptions } from './Context';
import { BuildDefaultParameterState } from './DefaultForm';
import * as Destination from './Destination';

const FIRST_PAGE = 'SendWhoIs';
const { NETWORK_TARGET, NPDU_ROUTING, CONFIRMED_APDU } = PARAMETER_SECTIONS;

/** What follows the user from page to page. Every other key belongs to one page. */
const ENVELOPE_PARAMETER_KEYS = new Set([
    'networkKey',
    ...[NETWORK_TARGET, NPDU_ROUTING, CONFIRMED_APDU].flatMap(({ fields }) => fields.map(({ key }) => key)),
]);
const DESTINATION_KEYS = new Set(['destinationDevice', ...Destination.FIELDS_LOCKED_BY_DEVICE_SELECTION]);

const pick = (form: CommandForm, takes: (key: string) => boolean): CommandForm =>
    Object.fromEntries(Object.entries(form).filter(([key, value]) => value != null && takes(key)));

const routeOf = (form: CommandForm) => FormatDestination(form.destinationNetwork, form.destinationAddress) || '(local)';

/** The form of the page on show: what it starts with, what follows the user to the next page, and what waits for their return. */
export function useCommandForm(opening: () => OpeningOptions) {
    const named = () => GetBACnetCommandDefinition(opening().commandName ?? '');
    const selectedCommand = shallowRef(named() ?? GetBACnetCommandDefinition(FIRST_PAGE)!);
    const parameterState = ref<CommandForm>({});
    const pageMemory = new Map<string, CommandForm>();
    let followingValues: CommandForm = {};
    let contextOverrides = BuildContextOverrides(opening().context);
    let deviceBeforeBroadcastPage = '';
    /** Set while the BBMD pages are shown, which alone are locked to a network type: their address means nothing to the others. */
    let beforeLockedPage: { envelope: CommandForm; device: string } | undefined;

    /** A page that broadcasts by nature opens on its own broadcast, whatever the page before left. */
    function startBroadcast(form: CommandForm, { defaultParameters }: CommandDefinition): void {
        deviceBeforeBroadcastPage = textOf(form.destinationDevice) || deviceBeforeBroadcastPage;
        const isMstp = form.networkType === 'MSTP';
        Object.assign(form, isMstp && { connectionString: Destination.MSTP_BROADCAST }, {
            destinationDevice: '',
            broadcast: !isMstp,
            destinationNetwork: defaultParameters.destinationNetwork,
            destinationNetworkBroadcast: defaultParameters.destinationNetworkBroadcast === true,
            destinationNetworkAll: false,
            destinationAddress: '',
        });
    }

    function aimAtOneDevice(form: CommandForm): void {
        const wasBroadcast = Destination.EndBroadcast(form);
        form.destinationDevice ||= deviceBeforeBroadcastPage;
        deviceBeforeBroadcastPage = '';
        if (Destination.ApplyChosenDevice(form) || !wasBroadcast) return;
        if (Destination.RestoreContextDestination(form, contextOverrides))
            logger.debug(`Restored the context destination ${routeOf(form)} after a broadcast page`);
    }

    /** The envelope that the next page starts from. */
    function carryTo(page: CommandDefinition, envelope: CommandForm): CommandForm {
        if (page.lockedNetworkType) beforeLockedPage ??= { envelope, device: deviceBeforeBroadcastPage };
        if (page.lockedNetworkType || !beforeLockedPage) return envelope;
        const before = beforeLockedPage;
        beforeLockedPage = undefined;
        deviceBeforeBroadcastPage = before.device;
        return before.envelope;
    }

    function enter(page: CommandDefinition, envelope: CommandForm): void {
        const { context = {}, commandName, parameterOverrides = {} } = opening();
        let overrides = { ...contextOverrides, ...carryTo(page, envelope) };
        // In front of a routed device stands its router, which may be a BBMD too.
        const isNoBbmd = page.lockedNetworkType !== overrides.networkType || Number(overrides.destinationNetwork) > 0;
        if (page.lockedNetworkType && isNoBbmd) {
            overrides = pick(overrides, key => !DESTINATION_KEYS.has(key));
            deviceBeforeBroadcastPage = '';
        }
        const form = {
            ...BuildDefaultParameterState(page, overrides, context),
            ...(page.name === commandName && PlainCopy(parameterOverrides)),
            ...pageMemory.get(page.name),
        };
        if (Destination.SendsToOneDevice(page)) aimAtOneDevice(form);
        else if (page.defaultParameters.broadcast === true) startBroadcast(form, page);
        Destination.SettleDestination(form);
        selectedCommand.value = page;
        parameterState.value = form;
    }

    function rememberPage(): void {
        const { name } = selectedCommand.value;
        // A procedure has a timeout of its own: it neither takes nor replaces the one that follows the user.
        const kept = new Set(GetFieldDefinitionsForCommand(name).flatMap(field => (field.ignoresContext ? field.key : [])));
        for (const key of DESTINATION_KEYS) kept.delete(key);
        const follows = (key: string) => ENVELOPE_PARAMETER_KEYS.has(key) && !kept.has(key);
        const own = pick(parameterState.value, key => !follows(key) && !(key in contextOverrides));
        pageMemory.set(name, PlainCopy(own));
        followingValues = { ...pick(followingValues, key => kept.has(key)), ...pick(parameterState.value, follows) };
    }

    /** They were typed for the device that was the destination then. */
    function forgetPasswords(): void {
        for (const form of [parameterState.value, ...pageMemory.values()])
            for (const key of Object.keys(form)) if (/password/i.test(key)) form[key] = '';
    }

    function SelectCommand(name: string): void {
        const page = GetBACnetCommandDefinition(name);
        if (!page || page === selectedCommand.value) return;
        rememberPage();
        enter(page, followingValues);
    }

    /** The destination starts again from the opening's node; what the user typed into the pages' own fields stays. */
    function restart(page: CommandDefinition): void {
        contextOverrides = BuildContextOverrides(opening().context);
        deviceBeforeBroadcastPage = '';
        beforeLockedPage = undefined;
        forgetPasswords();
        enter(page, {});
    }

    function SetField(key: string, value: unknown): void {
        const before = { ...parameterState.value };
        parameterState.value[key] = value;
        if (!DESTINATION_KEYS.has(key)) return;
        const form = parameterState.value;
        forgetPasswords();
        const fixed = GetFieldDefinitionsForCommand(selectedCommand.value.name).filter(field => field.readOnlyReason);
        const kept = fixed.map(field => [field.key, form[field.key]] as const);
        Destination.FollowChange(form, key, before, contextOverrides);
        Object.assign(form, Object.fromEntries(kept));
    }

    restart(selectedCommand.value);
    // Also when the node is gone already: a device that was chosen since then goes with its network too.
    watch(opening, now => {
        rememberPage();
        // Whoever asks for a page with values expects those values, not the ones of an earlier visit.
        if (now.commandName) pageMemory.delete(now.commandName);
        restart(named() ?? selectedCommand.value);
        const form = parameterState.value;
        const connection = `${textOf(form.networkType)} ${textOf(form.connectionString)}`;
        logger.debug(`Commands window: new context, destination now ${routeOf(form)} on ${connection}`);
    });
    watch(ActiveNetworkType, () => {
        rememberPage();
        restart(selectedCommand.value);
    });

    return { selectedCommand, parameterState, SelectCommand, SetField };
}
