import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { NetworkOf } from '../../../../Common/Networks';
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import { DestinationOf, type CommandForm } from '../../../Common/Commands';
import { FormatDestination } from '../../../Common/Wording/BasicLabels';
import { ObjectTypeTitle } from '../../../Common/Wording/PropertyNames';
import { textOf } from '../../../Common/Wording/Words';
import { IsSameDevice } from './Destination';
import type { PageState } from './FieldRules';

/** What the window was opened with. */
export interface OpeningOptions {
    /** What the key of the tree's node says, as the main window has taken it apart. */
    context?: CommandForm;
    commandName?: string;
    /** For the named page only. */
    parameterOverrides?: CommandForm;
}

export interface Chip {
    label: string;
    value: string;
}

export const WithoutEmptyChips = (chips: Record<string, unknown>): Chip[] =>
    Object.entries(chips).flatMap(([label, value]) => (textOf(value) === '' ? [] : { label, value: textOf(value) }));

/** What the node puts into the form of every page. */
export function BuildContextOverrides(context: CommandForm = {}): CommandForm {
    const { networkType, connectionString, destinationNetwork, destinationAddress, deviceInstance } = context;
    const { objectType, objectInstance } = context;
    const overrides = {
        ...{ networkType, connectionString, destinationNetwork, destinationAddress, deviceInstance, objectType, objectInstance },
        monitoredObjectType: objectType,
        monitoredObjectInstance: objectInstance,
    };
    return Object.fromEntries(Object.entries(overrides).filter(([, value]) => value != null && value !== false));
}

export const FormatObjectContext = (type: unknown, instance: unknown): string =>
    type == null || instance == null ? '' : `${ObjectTypeTitle(Number(type))} (${textOf(instance)})`;

const OBJECT = ['objectType', 'objectInstance', 'monitoredObjectType', 'monitoredObjectInstance'] as const;

/** Where the page sends to, be it a broadcast, takes the place of the node that the window was opened on. */
export function ShownContext(context: CommandForm | undefined, form: CommandForm): CommandForm | undefined {
    const { physicalLayer, ...device } = networkKeyDecoder.GetNetworkObject(textOf(form.destinationDevice));
    const isForNode = IsSameDevice(DestinationOf(form, true), context ?? {});
    if (physicalLayer && !isForNode) return { ...device, networkType: physicalLayer, objectType: null };
    if (!context?.connectionString) return context;
    if (!isForNode) {
        const { networkType, connectionString, destinationNetwork, destinationAddress } = form;
        return { networkType, connectionString, destinationNetwork, destinationAddress };
    }
    const node = BuildContextOverrides(context);
    return OBJECT.every(key => textOf(form[key]) === textOf(node[key])) ? context : { ...context, objectType: null };
}

/** Nothing that contradicts what the page sends: its own view names further objects, or other devices than its form. */
export function ContextChips({ page, form }: PageState, node: CommandForm | undefined): Chip[] {
    if (!page.sections.includes('networkTarget')) return [];
    const context = ShownContext(node, form) ?? {};
    const routed = FormatDestination(context.destinationNetwork, context.destinationAddress);
    const namesObject = !page.customPageComponent && context.objectType !== OBJECT_TYPE.DEVICE;
    return WithoutEmptyChips({
        Network: NetworkOf(context.networkType)?.label,
        Connection: context.connectionString,
        ...(routed ? { 'Routed to': routed } : { Address: context.destinationAddress || '' }),
        Device: context.deviceInstance,
        Object: namesObject ? FormatObjectContext(context.objectType, context.objectInstance) : '',
    });
}
