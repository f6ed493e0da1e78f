/*
 * Keeps what replies have told about properties, under a key made of the object's network key and
 * the property number. Values of a chosen set of device properties are reduced to plain data and
 * stored; for the others it is only noted that they were seen, or why they were refused. Both
 * stores share one limit, and each write that adds an entry ends by making room. Readers use get
 * for a stored value and has to learn whether a property was seen at all.
 */
import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { PacketNode } from '../../Common/Packet';
import { AsList, Member, TextOf, ToNumber } from '../../Common/Packet';
import type { NumberOrText } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import type { DevicePropertyCache } from '../contracts';
import { AgedMap } from './AgedMap';
import { SeenProperties } from './SeenProperties';

const logger = loggerObj.child({ label: 'DBCatch' });

/**
 * Counts stored values and seen properties together.
 */
const MAX_TRACKED_PROPERTY_KEYS = 100_000;
/** Versions, limits, names and lists that tell what a device can do. */
const SEARCH_DEVICE_PROPERTIES = new Set<number>([
    PROPERTY.APPLICATION_SOFTWARE_VERSION,
    PROPERTY.FIRMWARE_REVISION,
    PROPERTY.MAX_APDU_LENGTH_ACCEPTED,
    PROPERTY.MODEL_NAME,
    PROPERTY.PROTOCOL_OBJECT_TYPES_SUPPORTED,
    PROPERTY.PROTOCOL_SERVICES_SUPPORTED,
    PROPERTY.SEGMENTATION_SUPPORTED,
    PROPERTY.VENDOR_IDENTIFIER,
    PROPERTY.PROTOCOL_REVISION,
    PROPERTY.PROPERTY_LIST,
]);
/**
 * The property number follows directly, so a full cache key is the key start plus the number.
 */
const PROPERTY_SEPARATOR = '/-propertyIdentifier:';

/**
 * The first form that is present wins. The steps use ?? so that 0 and '' count as values, and an
 * empty identifier list becomes undefined so that the later forms still get their turn. For
 * example, the bits false and true become 'b01'. A value of no known form is kept as the whole
 * packet node.
 */
function reduce(value: PacketNode): unknown {
    const identifiers = Array.isArray(value.PropertyIdentifier) ? AsList(value.PropertyIdentifier) : [];
    const reduced =
        Member(value, 'BitString')?._text ??
        Member(value, 'UnsignedInteger')?._value ??
        (identifiers.length > 0 ? identifiers.map(({ _value }) => _value) : undefined) ??
        TextOf(value, 'CharacterString') ??
        Member(value, 'Segmentation')?._value;
    if (reduced === undefined) logger.debug(`Could not reduce this property value: ${JSON.stringify(value)}`);
    return reduced ?? value;
}

/**
 * Text and numbers lead to the same identifier, so '70' and 70 share one entry. NaN and infinity
 * become undefined, which the writing methods refuse.
 */
function readIdentifier(propertyIdentifier: unknown): number | undefined {
    const number = ToNumber(propertyIdentifier);
    return Number.isFinite(number) ? number : undefined;
}

/** What replies have told of the properties on the network, so that later requests can be shaped without asking again. */
export class CBACnetNetworkCatch implements DevicePropertyCache {
    /** A property that was seen stands in one of these two. */
    private readonly reduced = new AgedMap<string, unknown>();
    /** With the reason of a refusal, if any. These go first when room is needed: losing one costs a read at most. */
    private readonly withoutValue = new SeenProperties();
    /** The values of a reply come object by object. */
    private last = { networkKey: '', keyStart: '' };

    constructor(private readonly maxTrackedPropertyKeys = MAX_TRACKED_PROPERTY_KEYS) {}

    /**
     * A missing value is refused here, because a property without a value has to come in through
     * markUnavailable.
     */
    set(networkKey: string, propertyIdentifier: NumberOrText, value: PacketNode | undefined): void {
        const identifier = readIdentifier(propertyIdentifier);
        if (!networkKey || identifier === undefined || !value) {
            return logger.error(
                `Invalid set call: networkKey: ${networkKey} propertyIdentifier: ${propertyIdentifier} value: ${JSON.stringify(value)}`,
            );
        }
        const keyStart = this.validKeyStartOf(networkKey);
        if (!keyStart) return;
        if (SEARCH_DEVICE_PROPERTIES.has(identifier)) {
            // An earlier refusal has to go, or the property would stand in both stores and be
            // counted twice.
            this.withoutValue.delete(keyStart, identifier);
            this.reduced.set(keyStart + identifier, reduce(value));
        } else this.withoutValue.set(keyStart, identifier, undefined);
        this.evict();
    }

    /**
     * The reason matters later: isUnknownProperty answers only to 'unknownproperty', so the
     * default marks a property as refused but not as unknown.
     */
    markUnavailable(networkKey: string, propertyIdentifier: NumberOrText, reason = 'unavailable'): void {
        const identifier = readIdentifier(propertyIdentifier);
        if (!networkKey || identifier === undefined) {
            return logger.error(
                `Invalid markUnavailable call: networkKey: ${networkKey} propertyIdentifier: ${propertyIdentifier}`,
            );
        }
        const keyStart = this.validKeyStartOf(networkKey);
        if (!keyStart) return;
        // A refusal outdates the stored value; without this line get would go on returning it.
        this.reduced.delete(keyStart + identifier);
        this.withoutValue.set(keyStart, identifier, reason);
        this.evict();
    }

    /** Without arguments: every reduced value under its cache key. */
    get(): Record<string, unknown>;
    get(networkKey: string, propertyIdentifier: NumberOrText): unknown;
    /**
     * A single value is undefined both when the property was never seen and when it was seen
     * without a stored value; has tells a seen property from an unseen one.
     */
    get(networkKey?: string, propertyIdentifier?: NumberOrText): unknown {
        if (networkKey === undefined && propertyIdentifier === undefined) return Object.fromEntries(this.reduced);
        if (!networkKey || propertyIdentifier === undefined) {
            return logger.error('Both networkKey and propertyIdentifier must be provided to get a specific value.');
        }
        const keyStart = this.validKeyStartOf(networkKey);
        if (!keyStart) return undefined;
        const key = keyStart + Number(propertyIdentifier);
        logger.debug(`Getting key: ${key}`);
        if (!this.reduced.has(key)) logger.debug(`Key not found: ${key}`);
        return this.reduced.get(key);
    }

    /**
     * True for a refused property too: it tells that the answer is known, not that a value exists.
     * An unreadable identifier becomes NaN, under which nothing is ever stored, so the result is
     * false. Unlike get, it logs no error for an invalid key.
     */
    has(networkKey: string, propertyIdentifier: NumberOrText): boolean {
        const [keyStart, identifier] = [this.keyStartOf(networkKey), readIdentifier(propertyIdentifier) ?? NaN];
        return this.reduced.has(keyStart + identifier) || this.withoutValue.has(keyStart, identifier);
    }

    isUnknownProperty(networkKey: string, propertyIdentifier: number): boolean {
        return this.withoutValue.get(this.keyStartOf(networkKey), propertyIdentifier) === 'unknownproperty';
    }

    /**
     * Clears the whole device even when the key names one of its objects. An empty key gives an
     * empty start, which every cache key begins with, so everything goes.
     */
    clear(networkKey = ''): void {
        logger.debug(`Clearing catch for network key: ${networkKey}`);
        const device = networkKey && networkKeyDecoder.GetDeviceNetworkKey(networkKey);
        if (device === false) return logger.error(`Invalid Network Key. networkKey: ${networkKey}`);
        // The closing slash keeps device 12 from matching device 120.
        const start = device && `${device}/`;
        for (const key of this.reduced.keys()) if (key.startsWith(start)) this.reduced.delete(key);
        this.withoutValue.clear(start);
    }

    /**
     * Leaves out the properties that were only seen or refused; stats counts those as well.
     */
    size(): number {
        return this.reduced.size;
    }

    stats() {
        return {
            dbReduced: this.reduced.size,
            seenProperties: this.reduced.size + this.withoutValue.size,
            unavailableProperties: this.withoutValue.countRefused(),
            maxTrackedPropertyKeys: this.maxTrackedPropertyKeys,
        };
    }

    /** A cache key up to the property's number; empty for a key that names no device. */
    private keyStartOf(networkKey: string): string {
        // Only the latest key is remembered, which is enough to decode it once for a run of
        // properties of one object. The key start depends on nothing but the network key, so
        // clearing the cache need not reset it. An invalid key is remembered too, with an empty
        // start.
        if (networkKey !== this.last.networkKey) {
            const objectKey = networkKeyDecoder.GetObjectNetworkKey(networkKey);
            this.last = { networkKey, keyStart: objectKey ? objectKey + PROPERTY_SEPARATOR : '' };
        }
        return this.last.keyStart;
    }

    /**
     * For callers that need a usable key: it logs the invalid one, so they can simply return on an
     * empty result.
     */
    private validKeyStartOf(networkKey: string): string {
        const keyStart = this.keyStartOf(networkKey);
        if (!keyStart) logger.error(`Invalid key: ${networkKey}`);
        return keyStart;
    }

    /**
     * Drops once per call, which suffices because each write adds one entry at most and calls this
     * afterwards.
     */
    private evict(): void {
        if (this.reduced.size + this.withoutValue.size <= this.maxTrackedPropertyKeys) return;
        // Stored values give way only when the other store has nothing left to drop.
        if (!this.withoutValue.dropOldest()) this.reduced.dropOldest();
    }
}
