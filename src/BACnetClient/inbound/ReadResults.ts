/*
 * Takes the facts out of decoded I-Ams and read answers, stores property values in the network
 * cache and tells discovery of them. Single and multiple reads meet in `_ProcessPropertyValue`,
 * which writes the cache first and then calls the discovery handlers that the property concerns.
 * Refusals go to `MarkDiscoveryPropertyUnavailable`, which records just the lasting ones. After a
 * read answer, `copyCache` may send the whole cache on, at a pace that slows as the cache grows.
 * Incomplete packets are logged and skipped, not thrown.
 */
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../Common/NetworkKey';
import type { BACnetJSONPacket, ObjectId, PacketNode } from '../../Common/Packet';
import { ListOf, Member, NumberOf, ObjectIdOf, TextOf } from '../../Common/Packet';
import { IsIdentityRead, type TaskMeta } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import {
    BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST,
    BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST,
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION,
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
} from '../discovery/DiscoveryCapabilities';
import { logger, summarizePacketForLog, truncateForLog } from './DecodeLog';
import type { InboundContext } from './InboundContext';
import { IAmOf } from './PacketFacts';

/**
 * Values of these, when they come from a Device object, also settle the request that discovery
 * made for them after an I-Am.
 */
const bootstrapProperties: readonly number[] = [
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
    BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION,
];

/** Errors of other classes say nothing of the property: it may be read later. */
const LASTING_ERROR_CLASSES = ['property', 'object'];

const TELEMETRY_NETWORK_CATCH_STATS_KEY = ['Telemetry', 'NetworkCatch'];
const TELEMETRY_NETWORK_CATCH_STATS_INTERVAL_MS = 5000;
/** A copy blocks each process on its way for as long as it is large, so that a large one is made seldom. */
const TELEMETRY_MS_PER_ENTRY = 3;

/**
 * Trimmed and in lower case, so that " Property " matches the list of lasting classes. A missing
 * text gives an empty string, which callers can replace with `||`.
 */
const NormalizeBacnetErrorText = (error: PacketNode | undefined, name: string) => TextOf(error, name)?.trim().toLowerCase() ?? '';

/** False also for the answer to a request that the user sent to an address: nobody knows which device that is. */
function objectKeyOf(networkKey: string, { type, instance }: ObjectId): string | false {
    const objectKey = networkKeyDecoder.UpdateNetworkKey(networkKey, false, false, false, false, false, type, instance);
    if (!objectKey) logger.error(`Invalid Network Key. networkKey: ${networkKey}`);
    // Compared with `false` itself, since 0 is a valid device instance and must not be taken for
    // none.
    return networkKeyDecoder.GetDeviceInstance(objectKey) !== false && objectKey;
}

/** What the client window itself learns from I-Ams and from the answers to reads. The main window has the packet already. */
export class ReadResults {
    /**
     * Makes the first call of `copyCache` send a copy, whatever the clock shows by then.
     */
    private copiedAt = -Infinity;

    constructor(
        private readonly context: Pick<InboundContext, 'clock' | 'messenger' | 'networkCatch' | 'discovery' | 'ownDevice'>,
    ) {}

    /**
     * An I-Am without a device identifier is not reported to `ownDevice`, but the other steps
     * still run. The APDU limit is stored before discovery hears of the device, so that it is
     * there when discovery starts to work with the key.
     */
    ProcessIAm(packet: BACnetJSONPacket, networkKey: string): void {
        const { networkCatch, discovery, ownDevice } = this.context;
        const iAm = IAmOf(packet);
        const device = ObjectIdOf(iAm, 'IAmDeviceIdentifier');
        const hubNode = packet.BACnetPacket.BACnetSCEncapsulatedNPDU?.OriginatingVirtualAddress;
        if (device) ownDevice.ReportIAm(device.instance, networkKey, NumberOf(iAm, 'VendorId'), hubNode);
        const _value = Member(iAm, 'MaxApduLengthAccepted')?._value;
        if (_value) networkCatch.set(networkKey, PROPERTY.MAX_APDU_LENGTH_ACCEPTED, { UnsignedInteger: { _value } });
        discovery.handleIAm(networkKey);
    }

    ProcessReadProperty(packet: BACnetJSONPacket, networkKey: string, answered: TaskMeta): void {
        const ack = Member(packet.BACnetPacket.ComplexAckPDU, 'ReadPropertyAck');
        const object = ObjectIdOf(ack, 'ObjectIdentifier');
        const property = NumberOf(ack, 'PropertyIdentifier');
        const value = Member(ack, 'PropertyValue');
        if (!object || property === undefined || !value) {
            return logger.error(
                `ProcessReadProperty: Missing ObjectIdentifier, PropertyIdentifier or PropertyValue. packet: ${summarizePacketForLog(packet, networkKey)}`,
            );
        }
        // An identity read asks an address which device it is. Its value is the device's object
        // identifier, so the answer is treated like an I-Am under a key with that instance, and
        // the value itself is not cached.
        const announced = IsIdentityRead(answered) && ObjectIdOf(value, 'ObjectIdentifier');
        if (announced) {
            const { instance } = announced;
            const deviceKey = networkKeyDecoder.UpdateNetworkKey(networkKey, false, false, false, false, instance);
            if (deviceKey) this.context.discovery.handleIAm(deviceKey);
            return;
        }
        const objectKey = objectKeyOf(networkKey, object);
        if (objectKey) this._ProcessPropertyValue(objectKey, object, property, value, answered);
        // Runs even when no object key could be made; the interval alone decides whether a copy
        // goes out.
        this.copyCache();
    }

    ProcessReadPropertyMultiple(packet: BACnetJSONPacket, networkKey: string, answered: TaskMeta): void {
        const objects = ListOf(
            packet.BACnetPacket.ComplexAckPDU,
            'ReadPropertyMultipleAck',
            'ListOfReadAccessResults',
            'ReadAccessResult',
        );
        // Holds the packet for the log, so that the method for a single entry needs only to say
        // what is missing.
        const missing = (what: string) =>
            logger.error(`ProcessReadPropertyMultiple: Missing ${what} packet: ${summarizePacketForLog(packet, networkKey)}`);
        if (objects.length === 0) return missing('readAccessResult.');
        for (const each of objects) this.ProcessReadAccessResult(networkKey, each, missing, answered);
        // Once for the whole answer, after its last object, not for each property.
        this.copyCache();
    }

    /** For the refusal of a whole property. That of one array element says nothing of the others. */
    MarkDiscoveryPropertyUnavailable(
        networkKey: string,
        object: ObjectId,
        property: number,
        error: PacketNode | undefined,
    ): void {
        const errorClass = NormalizeBacnetErrorText(error, 'ErrorClass');
        // Becomes false for a passing error or for a key without a device; in both cases nothing
        // is marked, and the property can be asked for again.
        const objectKey = LASTING_ERROR_CLASSES.includes(errorClass) && objectKeyOf(networkKey, object);
        if (!objectKey) return;
        // The error code serves as the reason, and where it is missing the class does: class
        // "Property" without a code is stored as "property".
        this.context.networkCatch.markUnavailable(
            objectKey,
            property,
            NormalizeBacnetErrorText(error, 'ErrorCode') || errorClass,
        );
    }

    private ProcessReadAccessResult(
        networkKey: string,
        entry: PacketNode,
        missing: (what: string) => void,
        answered: TaskMeta,
    ): void {
        const object = ObjectIdOf(entry, 'ObjectIdentifier');
        // A missing list is an error in the packet, while an empty one, below, is merely noted at
        // debug level.
        if (!object || !entry.ListOfResults) return missing('ListOfResults.');
        const named = () => `ObjectIdentifier: ${truncateForLog(entry.ObjectIdentifier, 300)}`;
        const results = ListOf(entry, 'ListOfResults', 'ReadResult');
        if (results.length === 0) return logger.debug(`ProcessReadPropertyMultiple: Empty result list for ${named()}`);
        const objectKey = objectKeyOf(networkKey, object);
        if (!objectKey) return;
        // A faulty result is logged with its offset and the loop goes on, so that it doesn't cost
        // the object its other values.
        for (const [offset, result] of results.entries()) {
            const property = NumberOf(result, 'PropertyIdentifier');
            const value = Member(result, 'PropertyValue');
            if (property === undefined || !(value ?? result.PropertyAccessError)) {
                missing(`PropertyIdentifier or PropertyValue. offset=[${offset}], ${named()},`);
            } else if (value) {
                this._ProcessPropertyValue(objectKey, object, property, value, answered);
            } else if (!result.PropertyArrayIndex) {
                // Takes the network key and not `objectKey`, because the method derives the
                // object's key itself. An error that carries an array index reaches no branch and
                // leaves no mark.
                this.MarkDiscoveryPropertyUnavailable(networkKey, object, property, Member(result, 'PropertyAccessError'));
            }
        }
    }

    private _ProcessPropertyValue(
        objectKey: string,
        object: ObjectId,
        property: number,
        value: PacketNode,
        answered: TaskMeta,
    ): void {
        const { networkCatch, discovery } = this.context;
        // Must come before the discovery calls: a handler that looks into the cache then finds the
        // value it is told of.
        networkCatch.set(objectKey, property, value);
        discovery.handleValue(objectKey, answered);
        // Other object types don't settle the bootstrap request, even if they answer with the same
        // property number.
        if (object.type === BACNET_OBJECT_TYPE_DEVICE && bootstrapProperties.includes(property)) {
            discovery.resolveIAmBootstrapPropertyRequest(objectKey, property);
        }
        if (property === BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST)
            discovery.handleObjectListCountResponse(objectKey, value, answered);
        if (property === BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST)
            discovery.handlePropertyListResponse(objectKey, value, answered);
    }

    /** The main process reads the copy when the program closes. */
    private copyCache(): void {
        const { clock, messenger, networkCatch } = this.context;
        // With 1000 entries the product is 3000 ms, so the floor of 5000 ms holds; with 10,000
        // entries a copy goes out at most every 30 seconds.
        const interval = Math.max(TELEMETRY_NETWORK_CATCH_STATS_INTERVAL_MS, networkCatch.size() * TELEMETRY_MS_PER_ENTRY);
        // A call that comes too early is dropped without a timer; the next read answer after the
        // interval brings the copy up to date.
        if (clock.elapsed() - this.copiedAt < interval) return;
        this.copiedAt = clock.elapsed();
        messenger.StatsSet(TELEMETRY_NETWORK_CATCH_STATS_KEY, networkCatch.get());
    }
}
