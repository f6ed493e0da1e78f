/*
 * Describes the constructed datatypes of access control as values that the codec can encode and
 * decode. Each is a sequence whose members carry context tags, and an optional member is
 * recognised as absent by its missing tag. The numbers are therefore part of the wire format and
 * cannot be renumbered.
 */
import { listOf, named, optional, sequence } from '../Codec/Constructed';
import { boolean, enumeration, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { deviceObjectPropertyReference, deviceObjectReference } from './Common';
import { authenticationFactor } from './Events';

// What the access control objects hold.

export const accessRule = named(
    'AccessRule',
    sequence({
        timeRangeSpecifier: tagged(0, enumeration()),
        timeRange: optional(tagged(1, deviceObjectPropertyReference)),
        locationSpecifier: tagged(2, enumeration()),
        location: optional(tagged(3, deviceObjectReference)),
        enable: tagged(4, boolean),
    }),
);

export const assignedAccessRights = named(
    'AssignedAccessRights',
    sequence({ assignedAccessRights: tagged(0, deviceObjectReference), enable: tagged(1, boolean) }),
);

/**
 * The type does not tie the vendor numbers to a format: either may be absent, whatever formatType
 * says.
 */
export const authenticationFactorFormat = named(
    'AuthenticationFactorFormat',
    sequence({
        formatType: tagged(0, enumeration('BACnetAuthenticationFactorType')),
        vendorId: optional(tagged(1, unsigned)),
        vendorFormat: optional(tagged(2, unsigned)),
    }),
);

/**
 * Tag 0 occurs on two levels, for the list and within each entry; the nesting keeps them apart.
 */
export const authenticationPolicy = named(
    'AuthenticationPolicy',
    sequence({
        policy: tagged(
            0,
            listOf(sequence({ credentialDataInput: tagged(0, deviceObjectReference), index: tagged(1, unsigned) }), {
                element: 'PolicyEntry',
                uncounted: true,
            }),
        ),
        orderEnforced: tagged(1, boolean),
        timeout: tagged(2, unsigned),
    }),
);

/**
 * The factor keeps its own tags 0 to 2 inside tag 1.
 */
export const credentialAuthenticationFactor = named(
    'CredentialAuthenticationFactor',
    sequence({
        disable: tagged(0, enumeration('BACnetAccessAuthenticationFactorDisable')),
        authenticationFactor: tagged(1, authenticationFactor),
    }),
);
