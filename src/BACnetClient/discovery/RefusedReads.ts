import { loggerObj } from '../../Common/Host/Logger';
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../Common/NetworkKey';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import { TASK_ACTIONS } from '../../Common/TaskActions';
import { IsFlagSet } from '../../Common/taskParameters';
import { RunsOf, type PropertyElement, type TaskMeta } from '../../Common/Tasks';
import type { InFlightTable, Messenger } from '../contracts';
import { AgedMap } from '../requests/AgedMap';
import { BACNET_PROPERTY_IDENTIFIER_ALL, BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST } from './DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST } from './DiscoveryCapabilities';
import type { FollowUp, FollowUps } from './FollowUps';
import type { NetworkObject, Reader } from './PropertyReads';
import { ObjectAt, ReadOneByOne, ReadPropertyList, ReadStandardProperties } from './PropertyReads';

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

/** The list of a forgotten one is read in short pieces once more than it must. */
const MAX_DEVICES_WITH_WHOLE_LIST = 10_000;

const isWholeObjectList = (element: PropertyElement): boolean =>
    Number(element.propertyIdentifier) === BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST && !IsFlagSet(element.usePropertyArrayIndex);

/** A request for several objects goes under the key of their device. */
function objectOf(networkKey: string, element: PropertyElement): NetworkObject {
    const [objectType, objectInstance] = [Number(element.objectType), Number(element.objectInstance)];
    const objectKey = networkKeyDecoder.UpdateNetworkKey(
        networkKey,
        false,
        false,
        false,
        false,
        false,
        objectType,
        objectInstance,
    );
    return ObjectAt(objectKey || networkKey, objectType, objectInstance);
}

/** Queues smaller reads in place of one that a device has refused, or left without an answer. */
export class RefusedReads {
    private count = 0;
    /** The keys of those that have answered the last read of their Object_List in one piece, be it late. */
    private readonly withWholeList = new AgedMap<string, true>(MAX_DEVICES_WITH_WHOLE_LIST);

    constructor(
        private readonly core: Reader & {
            messenger: Pick<Messenger, 'BACnetQueuePush'>;
            inFlight: Pick<InFlightTable, 'mayLoseLong'>;
        },
        private readonly followUps: FollowUps,
    ) {}

    /** A fallback counts even where the run has asked for it already: the user need not hear of the refusal then either. */
    replace({ action, parameters }: RequestData, meta: TaskMeta | undefined): number {
        if (action !== TASK_ACTIONS.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY) {
            logger.debug(`Segmentation fallback skipped for non-read-property request. action=${action ?? ''}`);
            return 0;
        }
        if (!parameters?.networkKey || !parameters.properties?.length) {
            logger.debug('Segmentation fallback skipped for malformed read-property request.');
            return 0;
        }
        const { networkKey, properties } = parameters;
        const fallbacks = properties.flatMap(element => this.fallbacksFor(networkKey, element, meta));
        // Whoever waits for the answer to this very request is told of its refusal instead.
        const isAwaited = meta?.requestId !== undefined || meta?.procedureReplyId !== undefined;
        if (fallbacks.length === 0 && properties.length > 1 && !isAwaited) {
            const middle = Math.ceil(properties.length / 2);
            // Not by `SendReadProperty`: a scan has asked for each of them already.
            for (const half of [properties.slice(0, middle), properties.slice(middle)])
                fallbacks.push(() =>
                    this.core.messenger.BACnetQueuePush({ action, parameters: { ...parameters, networkKey, properties: half } }),
                );
        }
        if (this.followUps.isWanted(meta)) for (const queue of fallbacks) queue();
        this.count += fallbacks.length;
        return fallbacks.length;
    }

    noteAnswer({ parameters }: RequestData): void {
        const [element] = parameters?.properties ?? [];
        if (parameters && element && isWholeObjectList(element))
            this.withWholeList.set(objectOf(parameters.networkKey, element).networkKey, true);
    }

    /**
     * Long answers may be lost on their way, and short ones not. So whoever has answered before is asked for a short list in place
     * of what stayed without an answer, and only an answer to that leads on: who is gone costs no more than that. An Object_List
     * leads to a read for each object, though: outside a scan one that came whole the last time has to be lost twice in a row.
     */
    replaceUnanswered({ parameters }: RequestData): number {
        const { networkKey, properties = [], _meta = {} } = parameters ?? { networkKey: '' };
        const [element, ...others] = properties;
        if (!element || !_meta.objectRead || !this.followUps.isWanted(_meta)) return 0;
        if (!RunsOf(_meta).some(run => this.core.inFlight.mayLoseLong(networkKey, run))) return 0;
        const object = objectOf(networkKey, element);
        const isObjectList = isWholeObjectList(element);
        const cameWhole = isObjectList && this.withWholeList.delete(object.networkKey);
        if (cameWhole && !RunsOf(_meta).some(Boolean)) return 0;
        // In a scan one lost frame must not decide. Whoever has asked for it himself hears soon that nobody answers.
        const own = { origin: _meta.origin, retryCount: _meta.discoveryRunId ? 1 : 0 };
        const meta = (kind: FollowUp) => ({ ...this.followUps.metaFor(kind, _meta), ...own });
        if (isObjectList) this.readObjectList(object, 0, meta('silence-to-object-list-index-zero'));
        else if (Number(element.propertyIdentifier) === BACNET_PROPERTY_IDENTIFIER_ALL || others.length > 0)
            ReadPropertyList(object, meta('silence-to-property-list'), this.core);
        else return 0;
        this.count++;
        return 1;
    }

    diagnostics(): Pick<DiscoverySchedulerDiagnostics, 'segmentationFallbackCount'> {
        return { segmentationFallbackCount: this.count };
    }

    forget(): void {
        this.count = 0;
    }

    private fallbacksFor(networkKey: string, element: PropertyElement, refused: TaskMeta | undefined): (() => unknown)[] {
        const object = objectOf(networkKey, element);
        const meta = (kind: FollowUp) => this.followUps.metaFor(kind, refused);
        if (IsFlagSet(element.usePropertyArrayIndex)) return [];
        switch (Number(element.propertyIdentifier)) {
            case BACNET_PROPERTY_IDENTIFIER_ALL: {
                const properties = () => ReadOneByOne(object, meta('property-all-to-property-list'), this.core);
                const objects = () => this.readObjectList(object, 0, meta('property-all-to-object-list-index-zero'));
                return object.objectType === BACNET_OBJECT_TYPE_DEVICE ? [properties, objects] : [properties];
            }
            case BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST:
                return [() => this.readObjectList(object, 0, meta('object-list-to-index-zero'))];
            case BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST:
                if (refused?.objectRead !== 'property-list') return [];
                return [() => ReadStandardProperties(object, meta('property-list-to-standard-properties'), this.core)];
            default:
                return [];
        }
    }

    private readObjectList(object: NetworkObject, index: number, meta: TaskMeta): boolean {
        return this.core.messenger.SendReadProperty(
            object.networkKey,
            [object.target(BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST, index)],
            meta,
        );
    }
}
