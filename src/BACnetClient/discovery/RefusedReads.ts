import { loggerObj } from '../../Common/Host/Logger';
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../Common/NetworkKey';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import { TASK_ACTIONS } from '../../Common/TaskActions';
import { IsFlagSet } from '../../Common/taskParameters';
import type { PropertyElement, TaskMeta } from '../../Common/Tasks';
import type { Messenger } from '../contracts';
import { BACNET_PROPERTY_IDENTIFIER_ALL, BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST } from './DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST } from './DiscoveryCapabilities';
import type { FollowUp, FollowUps } from './FollowUps';
import type { NetworkObject, Reader } from './PropertyReads';
import { ObjectAt, ReadOneByOne, ReadStandardProperties } from './PropertyReads';

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

/** Queues smaller reads in place of one that a device has refused. */
export class RefusedReads {
    private count = 0;

    constructor(
        private readonly core: Reader & { messenger: Pick<Messenger, 'BACnetQueuePush'> },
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

    diagnostics(): Pick<DiscoverySchedulerDiagnostics, 'segmentationFallbackCount'> {
        return { segmentationFallbackCount: this.count };
    }

    forget(): void {
        this.count = 0;
    }

    private fallbacksFor(networkKey: string, element: PropertyElement, refused: TaskMeta | undefined): (() => unknown)[] {
        const [objectType, objectInstance] = [Number(element.objectType), Number(element.objectInstance)];
        // A request for several objects goes under the key of their device.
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
        const object = ObjectAt(objectKey || networkKey, objectType, objectInstance);
        const meta = (kind: FollowUp) => this.followUps.metaFor(kind, refused);
        if (IsFlagSet(element.usePropertyArrayIndex)) return [];
        switch (Number(element.propertyIdentifier)) {
            case BACNET_PROPERTY_IDENTIFIER_ALL: {
                const properties = () => ReadOneByOne(object, meta('property-all-to-property-list'), this.core);
                const objects = () => this.readObjectList(object, 0, meta('property-all-to-object-list-index-zero'));
                return objectType === BACNET_OBJECT_TYPE_DEVICE ? [properties, objects] : [properties];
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
