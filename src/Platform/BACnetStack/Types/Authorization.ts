/*
 * Describes the datatypes with which a device states its authorization servers, policies, tokens
 * and recent decisions. Scope and constraint are built once and used in both the policy and the
 * token, and one event shape serves all the lists of the status, so a change to one of these
 * reaches each type that uses it.
 */
import { inline, listOf, named, optional, sequence } from '../Codec/Constructed';
import { bitString, boolean, characterString, enumeration, octetString, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { address, dateTime, error, objectPropertyReference } from './Common';

// Who may do what to a device: the authorization properties of the Device object. Devices are given by their instance alone.

const scope = sequence({
    standard: tagged(0, bitString),
    extended: optional(tagged(1, inline(listOf(characterString, { element: 'Extended', uncounted: true })))),
});

const constraint = sequence({
    origin: tagged(0, enumeration('BACnetAuthorizationConstraintOrigin')),
    authentication: tagged(1, enumeration('BACnetAuthorizationConstraintAuthentication')),
});

/**
 * Either key may be absent by itself, and the tag tells which one is there: a lone octet string
 * under tag 2 is signingKey2.
 */
export const authorizationServer = named(
    'AuthorizationServer',
    sequence({
        authServer: tagged(0, unsigned),
        signingKey1: optional(tagged(1, octetString)),
        signingKey2: optional(tagged(2, octetString)),
    }),
);

/**
 * The client's two members come together or not at all, whereas address, under its own tag, can be
 * there without them.
 */
const event = sequence({
    timestamp: tagged(0, dateTime),
    client: optional(tagged(1, sequence({ device: tagged(0, unsigned), authenticated: tagged(1, boolean) }))),
    address: optional(tagged(2, address)),
    decision: tagged(3, enumeration('BACnetAuthorizationDecision')),
    decisionDetails: optional(tagged(4, characterString)),
});
/**
 * Differs from the list below only in the name of its elements.
 */
const authenticationEvents = listOf(event, { element: 'AuthenticationEvent' });
const authorizationEvents = listOf(event, { element: 'AuthorizationEvent' });

/**
 * The four lists are not optional: one without events is still sent, as an empty pair of tags.
 * Only the error and its two companions can be left out, each by itself.
 */
export const authorizationStatus = named(
    'AuthorizationStatus',
    sequence({
        posture: tagged(0, enumeration('BACnetAuthorizationPosture')),
        error: optional(tagged(1, error)),
        errorSource: optional(tagged(2, objectPropertyReference)),
        errorDetails: optional(tagged(3, characterString)),
        authenticationSuccess: tagged(4, authenticationEvents),
        authenticationFailure: tagged(5, authenticationEvents),
        authorizationSuccess: tagged(6, authorizationEvents),
        authorizationFailure: tagged(7, authorizationEvents),
    }),
);

/**
 * Each end of the period can be missing by itself. The clients are bare unsigned numbers without
 * tags of their own.
 */
export const authorizationPolicy = named(
    'AuthorizationPolicy',
    sequence({
        clients: tagged(0, listOf(unsigned)),
        scope: tagged(1, scope),
        constraint: tagged(2, constraint),
        notBefore: optional(tagged(3, dateTime)),
        notAfter: optional(tagged(4, dateTime)),
    }),
);

/**
 * Both members are character strings without context tags, so only their order tells the name from
 * the description.
 */
export const authorizationScopeDescription = named(
    'AuthorizationScopeDescription',
    sequence({ scopeName: characterString, description: characterString }),
);

/**
 * Scope and constraint are those of the policy under other tags: 3 and 4 here, 1 and 2 there.
 */
export const accessToken = named(
    'AccessToken',
    sequence({
        issuer: tagged(0, unsigned),
        issued: tagged(1, dateTime),
        client: tagged(2, unsigned),
        scope: tagged(3, scope),
        constraint: tagged(4, constraint),
        keyId: tagged(5, unsigned),
        signature: tagged(6, octetString),
    }),
);
