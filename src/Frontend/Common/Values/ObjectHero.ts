/** Which value stands large at the top of an object's page, and the status values beneath it. */
import { BitsOf, BooleanOf, NumberOf, TextOf, type PacketNode } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import type { NumberOrText } from '../../../Common/Tasks';
import { StartCase } from '../../../Common/TextTransforms';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { MacLabel } from '../Wording/BasicLabels';
import { ErrorCodeText } from '../Wording/ErrorText';
import { GetPropertyName } from '../Wording/PropertyNames';
import { Join } from '../Wording/Words';
import { NamedBits } from './Bits';
import { OctetsToIpAddress } from './IpAddressOctets';
import {
    FirstLeaf,
    GetPropertyByName,
    GetVerbatimPropertyValueText,
    PropertyNumberOf,
    type ObjectProperties,
} from './PropertyNodes';

/**
 * By object type number. A type that isn't listed starts with the first of the fallback
 * properties.
 */
export const HERO_PROPERTY_BY_OBJECT_TYPE: Readonly<Partial<Record<number, string>>> = {
    8: 'system-status',
    9: 'event-state',
    10: 'file-size',
    15: 'priority',
    16: 'program-state',
    18: 'average-value',
    20: 'record-count',
    25: 'record-count',
    27: 'record-count',
    29: 'node-type',
    32: 'credential-status',
    33: 'access-event',
    34: 'enable',
    35: 'user-type',
    36: 'occupancy-state',
    57: 'group-mode',
    58: 'operation-direction',
    59: 'car-position',
    61: 'record-count',
    62: 'audit-level',
};

/**
 * In order of preference, since the search stops at the first that is found.
 */
export const HERO_FALLBACK_PROPERTIES = [
    'present-value',
    'event-state',
    'reliability',
    'status-flags',
    'out-of-service',
    'object-name',
];

const UNKNOWN_PROPERTY = 32;

export interface Hero {
    /** The property's name, or "network-port". */
    name: string;
    /**
     * GetHeroKeyProperties compares this very node with its own, so it must come from the same
     * properties.
     */
    property: PropertyNode;
    label: string;
    /** Shown in place of the property: a port's address can be made of several. */
    addressText?: string;
}

/**
 * Returning undefined sends the search on to the next name, so the finder decides what counts as
 * present.
 */
type FindProperty = (name: string) => PropertyNode | undefined;

/**
 * The type's own property comes first, then the fallbacks. The Set drops a repeat: for type 9,
 * event-state moves to the front and isn't tried again. An unknown type becomes NaN, because
 * Number(null) would be 0, a type number like any other.
 */
export function HeroPropertyCandidates(objectType: NumberOrText | null): string[] {
    const own = HERO_PROPERTY_BY_OBJECT_TYPE[Number(objectType ?? NaN)];
    return [...new Set(own ? [own, ...HERO_FALLBACK_PROPERTIES] : HERO_FALLBACK_PROPERTIES)];
}

function firstFound(names: readonly string[], findProperty: FindProperty): Pick<Hero, 'name' | 'property'> | undefined {
    for (const name of names) {
        const property = findProperty(name);
        if (property) return { name, property };
    }
    return undefined;
}

export const PickHeroProperty = (objectType: NumberOrText | null, findProperty: FindProperty) =>
    firstFound(HeroPropertyCandidates(objectType), findProperty);

const GetSimplePropertyValueText = (node: PropertyNode): string => StartCase(GetVerbatimPropertyValueText(node)) || 'Unknown';

/** What a port's address is read from, by its Network_Type and most wanted first. */
function addressProperties(networkType: string): string[] {
    // The pattern allows one character or none between the words, so "Secure Connect" and
    // "secureConnect" both match. A port whose type isn't known gets the last list below, with the
    // IP address first.
    if (/secure.?connect/i.test(networkType)) return ['sc-primary-hub-uri', 'sc-primary-hub-connection-status', 'ip-address'];
    return /mstp/i.test(networkType) ? ['mac-address', 'max-manager', 'ip-address'] : ['ip-address', 'bacnet-ip-udp-port'];
}

/**
 * Undefined when none of the wanted properties has a text; GetHeroPrimary then treats the port
 * like any other object.
 */
function GetNetworkPortHero(properties: ObjectProperties): Hero | undefined {
    // Falls back on the name of a ConnectionState member, for a value that has no verbatim text of
    // its own. Empty when there is neither.
    const textOf = (name: string) => {
        const node = GetPropertyByName(properties, name);
        return GetVerbatimPropertyValueText(node) || StartCase(TextOf(FirstLeaf(node), 'ConnectionState') ?? '');
    };
    // Asks for a text, not just for the property: an empty hub URI gives way to the connection
    // status, and that to the IP address.
    const found = firstFound(addressProperties(textOf('network-type')), name =>
        textOf(name) ? GetPropertyByName(properties, name) : undefined,
    );
    if (!found) return undefined;
    const text = textOf(found.name);
    // Both wordings are made whichever property was found, and only the one under its name is
    // used. A name without an entry shows its text unchanged.
    const wordings: Partial<Record<string, string>> = {
        'ip-address': Join([OctetsToIpAddress(text), textOf('bacnet-ip-udp-port')], ': '),
        'mac-address': MacLabel(text.replace(/^0x/i, '')),
    };
    const label = GetPropertyName(PropertyNumberOf(found.property) ?? found.name);
    return { name: 'network-port', property: found.property, label, addressText: wordings[found.name] ?? text };
}

/** A refusal is worth showing large, unless it only says that the object has no such property. */
function findHeld(properties: ObjectProperties, name: string): PropertyNode | undefined {
    const node = GetPropertyByName(properties, name);
    return NumberOf(node?.PropertyAccessError, 'ErrorCode') === UNKNOWN_PROPERTY ? undefined : node;
}

/**
 * The result keeps the property's node beside the label, so a caller can still reach the value
 * itself. Undefined when no candidate is held.
 */
export function GetHeroPrimary(objectType: number | null, properties: ObjectProperties): Hero | undefined {
    const port = objectType === OBJECT_TYPE.NETWORK_PORT && GetNetworkPortHero(properties);
    if (port) return port;
    const found = PickHeroProperty(objectType, name => findHeld(properties, name));
    return (
        found && {
            ...found,
            label:
                found.name === 'present-value'
                    ? 'Present Value'
                    : GetPropertyName(PropertyNumberOf(found.property) ?? found.name),
        }
    );
}

/** "Normal" is good news only where the object looks for alarms; undefined where it doesn't. */
export function IsStateGood(eventState: PacketNode | undefined, properties: ObjectProperties): boolean | undefined {
    // Undefined where the object doesn't tell the property. Hence the comparisons with false and
    // true below: a missing property doesn't make the object blind.
    const isTrue = (name: string) => BooleanOf(FirstLeaf(GetPropertyByName(properties, name)));
    const isBlind = isTrue('event-detection-enable') === false || isTrue('event-algorithm-inhibit') === true;
    // State 0 gives true, or undefined when the object is blind. Another state, or none that can
    // be read, gives false.
    return NumberOf(eventState) === 0 ? !isBlind || undefined : false;
}

/**
 * The order here is the order of the values on the page. Out_Of_Service and Status_Flags must be
 * known to be good: a missing leaf gives undefined, which isn't false, so the result is not good.
 * One set flag is enough to spoil Status_Flags.
 */
const IS_GOOD: Record<string, (leaf: PacketNode | undefined, properties: ObjectProperties) => boolean | undefined> = {
    'out-of-service': leaf => BooleanOf(leaf) === false,
    'event-state': IsStateGood,
    reliability: leaf => NumberOf(leaf) === 0,
    'status-flags': leaf => BitsOf(leaf)?.includes(true) === false,
};

export interface KeyValue {
    label: string;
    property: PropertyNode;
    text: string;
    /** Undefined where the value says neither. */
    isGood: boolean | undefined;
}

/**
 * A refusal is worded first, as there is no value to read then. A value without bits has no flags
 * and is shown as plain text.
 */
function keyText(property: PropertyNode): string {
    if (property.PropertyAccessError) return ErrorCodeText(property.PropertyAccessError);
    const flags = NamedBits(property);
    if (flags.length === 0) return GetSimplePropertyValueText(property);
    // Clear bits add only an empty string. A set bit without a name still shows, such as "FLAG_5",
    // and "None set" stands in when the joined text is empty.
    return Join(flags.map(({ isSet, name, index }) => (isSet ? name || `FLAG_${index}` : ''))) || 'None set';
}

export const GetHeroKeyProperties = (properties: ObjectProperties, hero: Hero): KeyValue[] =>
    Object.entries(IS_GOOD).flatMap(([name, IsHeroValueGood]) => {
        const property = findHeld(properties, name);
        // Leaves out the value that already stands large. Nodes are compared, not names, because a
        // port's hero is named "network-port" whatever property it shows.
        if (!property || property === hero.property) return [];
        return {
            label: StartCase(name),
            property,
            text: keyText(property),
            isGood: IsHeroValueGood(FirstLeaf(property), properties),
        };
    });
