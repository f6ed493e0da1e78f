/** The addresses that devices hold, and the state of a BACnet/SC port. */
import { HexOf, ListOf, Member, NumberOf, type PacketNode } from '../../../Common/Packet';
import { HexToOctets } from '../../../Common/taskParameters';
import { ResolveEnumeratedMemberName } from '../../Common/Values/Enumerations';
import { GetPropertyByName, FirstLeaf } from '../../Common/Values/PropertyNodes';
import { DateTimeLabel, Text, Value, type MaybeNode } from '../../Common/Wording/BasicLabels';
import { ToWords } from '../../Common/Wording/CommandValueLabel';
import { LeafText } from '../../Common/Wording/LeafText';
import { FormatDevice, FormatMacAddress, PropertyNameOf } from '../../Common/Wording/ReferenceText';
import { Join } from '../../Common/Wording/Words';
import type { Renderer } from './Contract';
import { Judged, type Line, type Mark } from './LineRenderer';
import { leafRenderer } from './Primitives';
import { Muted, SheetRenderer, TableOr, type SheetSource, type SheetTable } from './Sheet';

const SUCCESS = 84;
/** By BACnetSCConnectionState. "Not connected" is normal where no hub is set. */
const STATE_MARKS: (Mark | undefined)[] = [undefined, 'good', 'bad', 'bad'];
/** A connection's status doesn't hold the hub's URI: that is a property of its own. */
const HUB_URI_BY_STATUS: Partial<Record<number, string>> = { 4194324: 'sc-primary-hub-uri', 4194316: 'sc-failover-hub-uri' };

/**
 * Builds one table row. Value gives text, so a network of '0' is turned into 'Local' here, '5'
 * stays '5', and an empty result becomes 'Unknown'. The three cells must keep the order of the
 * columns in DeviceAddressBinding.
 */
function bindingRow(binding: PacketNode): string[] {
    const address = Member(binding, 'DeviceAddress');
    const network = Value(address, 'NetworkNumber');
    return [
        FormatDevice(Member(binding, 'DeviceIdentifier')) || 'Unknown',
        network === '0' ? 'Local' : network || 'Unknown',
        FormatMacAddress(address),
    ];
}

/**
 * Also registered as AddressBinding, so both names give this table. Each listed binding makes one
 * row, and an empty list leaves the sentence in place of the table.
 */
const DeviceAddressBinding = SheetRenderer({ layout: 'block', reads: ['AddressBinding'] }, ({ value }) => [
    TableOr("No bindings. The device isn't holding an address for any other device.", {
        columns: ['Device', 'Network', 'Address'],
        mono: [0, 1, 2],
        rows: ListOf(value, 'AddressBinding').map(bindingRow),
    }),
]);

/**
 * The length of the hex decides the form. 32 digits are the 16 octets of an IPv6 address, and
 * anything else goes through HexToOctets and is joined with dots. Empty hex, or hex that yields no
 * text, ends as 'Undefined', so callers never get an empty string.
 */
function ipAddressText(node: MaybeNode): string {
    const hex = HexOf(node) ?? '';
    // Eight groups of four digits are what the URL parser needs between its colons:
    // 20010db8000000000000000000000001 becomes 2001:db8:0000:0000:0000:0000:0000:0001 and comes
    // back as 2001:db8::1 once slice has dropped the brackets.
    const groups = hex.length === 32 && hex.match(/.{4}/g);
    // A URL shortens the zeros of an IPv6 address, in brackets.
    return groups ? new URL(`http://[${groups.join(':')}]`).hostname.slice(1, -1) : HexToOctets(hex)?.join('.') || 'Undefined';
}

/**
 * The host is a choice of three: an IP address wins, then a name, then the None member. Only the
 * last two can come out empty, which is where the 'Undefined' fallback applies.
 */
function hostAndPortText(node: MaybeNode): string {
    const address = Member(node, 'Host', 'IpAddress');
    const host = address ? ipAddressText(address) : LeafText(Member(node, 'Host', 'Name') ?? Member(node, 'Host', 'None'));
    // Without brackets the port would look like one more group of an IPv6 address: 2001:db8::1
    // with port 47808 reads [2001:db8::1]:47808.
    return Join([host.includes(':') ? `[${host}]` : host || 'Undefined', Value(node, 'Port')], ':');
}

/**
 * Empty text is handed back as it is and not wrapped, because connectionTable drops rows by
 * truthiness and an object with empty text would count as a line.
 */
const bad = (text: string): Line => text && { text, mark: 'bad' };

/**
 * Lists all possible rows first and then drops the ones with nothing to say. The URI comes from
 * the other properties of the object, the rest from the connection itself.
 */
function connectionTable(connection: PacketNode, { objectProperties, propertyNumber }: SheetSource): SheetTable {
    const state = Member(connection, 'ConnectionState');
    // A property number that isn't in the map, or none at all (NaN matches no key), looks up an
    // empty name, and the URI row is left out if that finds no leaf. A leaf that is there but
    // blank shows 'Not set' instead.
    const uri = FirstLeaf(GetPropertyByName(objectProperties, HUB_URI_BY_STATUS[propertyNumber ?? NaN] ?? ''));
    const peer = Member(connection, 'PeerAddress');
    const rows: [string, Line][] = [
        [
            'State',
            {
                text: ResolveEnumeratedMemberName('ConnectionState', state?._text, state?._value),
                mark: STATE_MARKS[NumberOf(state) ?? NaN],
            },
        ],
        ['Hub URI', uri ? Text(uri).trim() || Muted('Not set') : ''],
        ['Peer', peer ? hostAndPortText(peer) : ''],
        ['Error', bad(ToWords(Join([Text(connection, 'Error', 'ErrorClass'), Text(connection, 'Error', 'ErrorCode')])))],
        ['Details', bad(Text(connection, 'ErrorDetails').trim())],
    ];
    // The State line is an object even when its text is empty, so that row stays in every case;
    // the others go when their line is ''.
    return { rows: rows.filter(([, line]) => line) };
}

/**
 * Each connection gets a table of its own. The whole source is passed on because the hub URI is
 * looked up by the number of the property being shown.
 */
const SCHubConnection = SheetRenderer({ layout: 'block' }, source =>
    ListOf(source.value, 'SCHubConnection').map(connection => connectionTable(connection, source)),
);

/**
 * The verdict comes first, then the property concerned, the details and the time of the update.
 * The last three are undefined or empty where the device sent nothing for them.
 */
const Health = SheetRenderer({ layout: 'block' }, ({ value }) => {
    const health = Member(value, 'Health');
    // Puts the name before the number, as in 'Name (12)'. A part that is absent reads 'Unknown
    // (?)', so class and code keep their places in the sentence.
    const label = (name: string) =>
        `${ToWords(Text(health, 'Result', name)) || 'Unknown'} (${Value(health, 'Result', name) || '?'})`;
    // The code alone decides: ports report SUCCESS with more than one class.
    const isHealthy = NumberOf(health, 'Result', 'ErrorCode') === SUCCESS;
    const property = Member(health, 'Property');
    const timestamp = Member(health, 'Timestamp');
    return [
        Judged(isHealthy ? 'Healthy' : `Error Class: ${label('ErrorClass')}, Error Code: ${label('ErrorCode')}`, isHealthy),
        property && `Property: ${ToWords(PropertyNameOf(property)) || 'Property'} (${Value(property)})`,
        Text(health, 'Details'),
        timestamp && Muted(`Updated ${DateTimeLabel(timestamp)}`),
    ];
});

/**
 * The keys are the datatype names that select a renderer. IPAddress is spread into a new object so
 * that it can add its own reads to what leafRenderer returns.
 */
export const networkRenderers: Record<string, Renderer> = {
    DeviceAddressBinding,
    AddressBinding: DeviceAddressBinding,
    IPAddress: { ...leafRenderer(leaf => (leaf ? ipAddressText(leaf) : Muted('Empty list.'))), reads: ['OctetString'] },
    HostNPort: leafRenderer(hostAndPortText),
    SCHubConnection,
    Health,
};
