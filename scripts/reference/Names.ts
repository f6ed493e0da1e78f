import { BACNET_COMMAND_DEFINITIONS } from '../../src/Frontend/Common/Commands';

/** How the standard writes its names, from those of our tables. */

const ACRONYMS = new Map(
    'APDU BBMD COV DHCP DNS FD IP IPv6 MAC NAT NPDU PDU SC UDP URI URIs UTC UUID VT BACnet'
        .split(' ')
        .map(word => [word.toLowerCase(), word]),
);

/** "present-value" is "Present_Value", "cov-increment" is "COV_Increment". */
export const PropertyTitle = (name: string): string =>
    name
        .split('-')
        .map(word => ACRONYMS.get(word) ?? word.charAt(0).toUpperCase() + word.slice(1))
        .join('_');

export const letters = (name: string): string => name.toLowerCase().replace(/[^a-z\d]/g, '');

/** Services that no command page sends. */
const OTHER_SERVICES = ['VT-Open', 'VT-Close', 'VT-Data', 'AuthRequest', 'WritePropertyMultiple', 'ReadPropertyMultiple'];
const services = new Map(
    [...OTHER_SERVICES, ...BACNET_COMMAND_DEFINITIONS.flatMap(({ serviceName }) => serviceName.split(', '))].map(name => [
        letters(name),
        name,
    ]),
);

/** "read-property" is "ReadProperty". */
export const ServiceTitle = (name: string): string => services.get(letters(name)) ?? name;
