/** The way to a BACnet/SC hub in seven steps, and what the failure of a connect or a test says about them. */
import { Ipv4Octets } from './Ipv4';
import type { BacnetScStep as Step } from './Records/BacnetSc';

/**
 * The order of the rows is the order of the attempt. Step numbers, the comparisons of how far an
 * attempt came and the step that follows a reached one are all taken from it, so a row put in
 * between moves them too. A row holds the key, the short label and the longer description.
 */
const steps = [
    [
        'ready',
        'Settings ready',
        'Device ready: the BACnet/SC data link has a device UUID, an enabled network port and a readable configuration.',
    ],
    ['resolve', 'Find the hub', 'Resolve host: the host name in the hub URI resolves to an address.'],
    ['tcp', "Reach the hub's port", "TCP connect: a TCP connection opens to the hub's port."],
    ['tls', 'Check certificates', "TLS handshake: the hub's certificate chains to the configured CA, and the hub accepts ours."],
    [
        'upgrade',
        'Open the secure channel',
        'WebSocket upgrade: the upgrade succeeds and the hub accepts the hub.bsc.bacnet.org subprotocol.',
    ],
    ['connectRequest', 'Ask to join', 'BVLC Connect-Request: the stack sends its request carrying our VMAC and device UUID.'],
    ['connectAccept', 'Hub accepted', 'Connect-Accept: the hub answers and the BACnet/SC session is up.'],
] as const;

/**
 * Taken from the first column, so a new row widens the type, and a rule that names an unknown step
 * doesn't compile.
 */
export type BacnetScStepKey = (typeof steps)[number][0];
export type BacnetScStep = Step<BacnetScStepKey>;

export const BACNET_SC_STEP_ORDER: readonly BacnetScStepKey[] = steps.map(([key]) => key);
/**
 * Object.fromEntries types its keys as plain strings. The cast holds because each row contributes
 * its own key.
 */
const byKey = (column: 1 | 2) =>
    Object.fromEntries(steps.map(step => [step[0], step[column]])) as Record<BacnetScStepKey, string>;
export const BACNET_SC_STEP_LABELS = byKey(1);
export const BACNET_SC_STEP_DESCRIPTIONS = byKey(2);

export const BACNET_SC_EMPTY_HUB_HINT =
    'A hub only passes messages between devices connected to it. If Scan finds nothing, no other device is connected to this hub yet.';

/**
 * Builds new objects with each call, so one attempt's progress doesn't show up in another's.
 */
export const createBacnetScSteps = (): BacnetScStep[] =>
    BACNET_SC_STEP_ORDER.map(key => ({ key, label: BACNET_SC_STEP_LABELS[key], status: 'pending', detail: '', atIso: '' }));

/**
 * The remedy may be empty, and then the description leaves it out.
 */
export interface BacnetScFailureClassification {
    step: BacnetScStepKey;
    summary: string;
    remedy: string;
}

/** What the caller knows of the attempt besides the error's text. */
export interface BacnetScFailureContext {
    /**
     * The last step that succeeded, not the one that failed. Left out, it counts as before
     * "ready". With "connectAccept" the session had been up, and the failure is an end rather than
     * a refused start.
     */
    reachedStep?: BacnetScStepKey | undefined;
    /** Of an upgrade that was refused. */
    httpStatusCode?: number | undefined;
    /**
     * The WebSocket close code. The rules look for 1002 alone; other codes have no influence.
     */
    closeCode?: number | undefined;
    /** False: the settings name no CA file. */
    hasTrustedCa?: boolean | undefined;
    /** All that the CA file holds. */
    hasExpiredCa?: boolean | undefined;
    /** Why no hub would take our certificate, whatever it says itself. */
    ownCertificate?: 'missing' | 'expired' | 'not valid yet' | 'not for clients' | undefined;
    /** BACnetErrorCode of the hub's refusal. */
    refusalCode?: number | undefined;
    /**
     * Besides filling the texts it decides whether a timeout may mean an unresolved name, which an
     * IP address can't.
     */
    hubHost?: string | undefined;
    /**
     * Appears in texts only. Missing or 0, it is shown as 443.
     */
    hubPort?: number | undefined;
    /**
     * With the local address it tells the user which way the attempt left this computer. Neither
     * of them has a part in choosing a rule.
     */
    adapterName?: string | undefined;
    localAddress?: string | undefined;
    /** A test while we are connected to the same hub. */
    alreadyConnected?: boolean | undefined;
}

/**
 * The one status that means the upgrade succeeded, so it must not count as a refusal.
 */
const HTTP_SWITCHING_PROTOCOLS = 101;
/** From here on the request was right, and the server can't carry it out. */
const HTTP_SERVER_ERRORS = 500;
/**
 * The WebSocket code for a protocol error, read here as the hub's refusal of the subprotocol.
 */
const CLOSE_PROTOCOL_ERROR = 1002;
const NODE_DUPLICATE_VMAC = 151;
/**
 * The port that a wss URI means when it states none.
 */
const DEFAULT_PORT = 443;

/**
 * The answer to an empty text, and to one that no rule fits. It names "tcp" although nothing is
 * known, because a classification needs a step.
 */
const UNKNOWN_FAILURE: BacnetScFailureClassification = {
    step: 'tcp',
    summary: 'The connection failed before the BACnet/SC session was established.',
    remedy: '',
};

/**
 * An unknown step gives -1, which lies below the index of "ready", so comparisons treat it as
 * nothing reached.
 */
const stepIndex = (key: BacnetScStepKey | undefined) => (key ? BACNET_SC_STEP_ORDER.indexOf(key) : -1);

/** The step on which an attempt stopped that had passed TLS. */
function stepAfterTls(reached: BacnetScStepKey | undefined): BacnetScStepKey | undefined {
    // "tls" has index 3. Having reached "upgrade" (4) gives "connectRequest" (5), and "resolve"
    // (1) gives undefined. "connectAccept" has none after it and stays where it is.
    const index = stepIndex(reached);
    return index < stepIndex('tls') ? undefined : (BACNET_SC_STEP_ORDER[index + 1] ?? 'connectAccept');
}

/**
 * Missing and empty parts drop out before joining, so a name without an address has no stray
 * comma.
 */
const describeAdapter = ({ adapterName, localAddress }: BacnetScFailureContext) =>
    [adapterName, localAddress].filter(Boolean).join(', ') || 'the adapter this computer chose';

/** The peer hung up during the handshake. */
export const IsTlsHandshakeReset = (rawMessage: unknown): boolean =>
    String(rawMessage ?? '')
        .toLowerCase()
        .includes('before secure tls connection was established');

/**
 * The condition and the answer to one kind of failure. A rule with neither texts nor `when` would
 * fit everything and hide those after it.
 */
interface Rule {
    /** In lower case; one of them is enough. */
    texts?: readonly string[];
    /** With texts, both must hold. */
    when?: (context: BacnetScFailureContext) => boolean;
    /**
     * A function where the answer depends on the attempt. Step, summary and remedy are resolved
     * with the same context that `when` was asked with.
     */
    step: BacnetScStepKey | ((context: BacnetScFailureContext) => BacnetScStepKey);
    summary: string | ((context: BacnetScFailureContext) => string);
    remedy: string | ((context: BacnetScFailureContext) => string);
}

/**
 * The answer without its conditions, so that several rules can spread the same one. What a rule
 * states after the spread replaces that part, as the summary for repeated dismissals does.
 */
type Answer = Omit<Rule, 'texts' | 'when'>;

/**
 * Reached in three ways: by the hub's refusal code, by the error's text, and by repeated
 * dismissals. The last has a more careful summary.
 */
const sameId: Answer = {
    step: 'connectAccept',
    summary: 'Another device on this hub is using the same ID as this Brindor.',
    remedy: 'This happens when settings are copied between PCs. Press New ID beside BACnet/SC ID (UUID), then connect again.',
};
/** How the text begins with which the link gives up a hub that lets us in and soon dismisses us, time after time. */
export const DISMISSED_AGAIN = 'dismissed again and again soon after joining';
/**
 * Shared by the texts about subprotocols and by the close code, which may come with no more than
 * "closed".
 */
const refusedSubprotocol: Answer = {
    step: 'upgrade',
    summary: 'The hub refused the WebSocket subprotocol we requested.',
    remedy: "The Brindor connects as a hub connector and asks for hub.bsc.bacnet.org. Check that this URI is the hub's own port rather than a direct-connect port.",
};
/** It tells nobody why it takes no more. */
const MAY_BE_FULL = ' The hub may also be full: ask its owner whether it has room for another device.';
/**
 * Serves the message that names the TLS handshake, and also a bare hang-up when "tls" was the last
 * step reached.
 */
const handshakeReset: Answer = {
    step: 'tls',
    summary: 'The hub closed the connection during the secure (TLS) handshake.',
    // Both variants end with a space because "Wait" follows directly. When it isn't known whether
    // a connection exists, the second one is used.
    remedy: ({ alreadyConnected }) =>
        `${
            alreadyConnected
                ? "This Brindor is already connected to this hub, and a test opens a second connection with the same certificate, which some hubs refuse. The existing connection isn't affected. "
                : "The hub's address and port answered, so this isn't routing. A hub does this when it refuses this device's certificate without saying why, or when it limits how often a device may connect. "
        }Wait a few seconds and try again. If it keeps happening, ask the hub's owner to look in the hub's log for this device's certificate.${MAY_BE_FULL}`,
};
/**
 * About our own certificate. It is used when we know that its dates are wrong, and when the hub's
 * alert says that it has expired.
 */
const badDates: Answer = {
    step: 'tls',
    // The alert alone leaves `ownCertificate` unset, and then "expired" is the right word, so "not
    // valid yet" is the one that is asked for.
    summary: ({ ownCertificate }) =>
        ownCertificate === 'not valid yet' ? 'Your certificate is not valid yet.' : 'Your certificate has expired.',
    remedy: "Check that this machine's clock is right. If it is, get a new certificate or package from the hub's owner.",
};
/**
 * Shared by the resolver's own errors and by a timeout that came before the name was resolved.
 */
const unknownName: Answer = {
    step: 'resolve',
    summary: 'The host name in the hub URI could not be resolved.',
    remedy: 'Check the host part of the hub URI, or use its IP address.',
};
/**
 * With `satisfies` the remedy keeps its type as a function, so a later rule can call it and add to
 * the result. Declared as an Answer it might be a string, and the call wouldn't compile.
 */
const noReply = {
    step: 'tcp',
    summary: ({ hubHost }) => `No reply from ${hubHost || "the hub's address"}.`,
    remedy: (context: BacnetScFailureContext) =>
        `Check that this PC is on the same network as the hub. If Wi-Fi and Ethernet are both on, choose the right one under Advanced → Network adapter (this attempt used: ${describeAdapter(context)}).`,
} satisfies Answer;
/**
 * Errors about the chain of the hub's certificate; the two spellings of "self-signed" come from
 * different OpenSSL versions. "unable to get issuer certificate" isn't among them, since it means
 * a CA whose root is missing and has a rule of its own.
 */
const UNTRUSTED = [
    'self signed certificate',
    'self-signed certificate',
    'unable to verify the first certificate',
    'unable to get local issuer',
];
/**
 * These say that the peer has gone, but not why. The rules that use them therefore also ask how
 * far the attempt had come.
 */
const hangUp = ['socket hang up', 'econnreset', 'epipe'];
/** What a hub does that doesn't take our certificate. */
const refusals = ['before secure tls connection was established', 'alert number', ...hangUp];
/**
 * Makes the condition for a refusal that a fault of our certificate explains. It holds after "tcp"
 * and "tls" alone: once the upgrade is done, an expired certificate no longer explains why the
 * connection closed. An unset `ownCertificate` means that no fault is known, and the general rules
 * take over.
 */
const isRefusedAs =
    (...faults: BacnetScFailureContext['ownCertificate'][]) =>
    ({ ownCertificate, reachedStep }: BacnetScFailureContext) =>
        ownCertificate !== undefined && faults.includes(ownCertificate) && (reachedStep === 'tcp' || reachedStep === 'tls');
/**
 * The rules that use the label ask for a step past TLS, so "ready" merely satisfies the type.
 */
const reachedLabel = ({ reachedStep }: BacnetScFailureContext) => BACNET_SC_STEP_LABELS[reachedStep ?? 'ready'];
/**
 * The "tcp" isn't met in the rules below, since they ask `isPastTls` first; the type needs a step.
 */
const afterTls = ({ reachedStep }: BacnetScFailureContext) => stepAfterTls(reachedStep) ?? 'tcp';
const isUnresolvedName = ({ reachedStep, hubHost = '' }: BacnetScFailureContext) =>
    stepIndex(reachedStep) < stepIndex('resolve') && hubHost !== '' && !hubHost.includes(':') && !Ipv4Octets(hubHost);
/**
 * Holds from "tls" itself onwards, as the handshake is then behind us.
 */
const isPastTls = ({ reachedStep }: BacnetScFailureContext) => stepAfterTls(reachedStep) !== undefined;

/** The first that fits counts: the special texts stand before the general ones. */
const rules: readonly Rule[] = [
    { when: ({ refusalCode }) => refusalCode === NODE_DUPLICATE_VMAC, ...sameId },
    { texts: ['duplicate vmac'], ...sameId },
    {
        texts: [DISMISSED_AGAIN],
        ...sameId,
        summary:
            'The hub keeps dismissing the Brindor soon after letting it in: another device on it is probably using the same ID.',
    },
    {
        // Compared with undefined because 0 is a refusal code too. The duplicate ID has been
        // answered above, so this takes the other codes.
        when: ({ refusalCode }) => refusalCode !== undefined,
        step: 'connectAccept',
        summary: 'The hub refused to let the Brindor join.',
        remedy: "Ask the hub's owner to look in the hub's log for this device.",
    },
    {
        // Goes by the step alone, whatever the text says. The rules above it are about IDs and
        // refusals and tell the user more; those below would describe a session that had been up
        // as a failed start.
        when: ({ reachedStep }) => reachedStep === 'connectAccept',
        step: 'connectAccept',
        summary: 'The hub had accepted the Brindor, and the connection has ended since.',
        remedy: 'The Brindor keeps trying to join again.',
    },
    {
        texts: ['unsupported subprotocol', 'server sent no subprotocol', 'server sent an invalid subprotocol'],
        ...refusedSubprotocol,
    },
    { when: ({ closeCode }) => closeCode === CLOSE_PROTOCOL_ERROR, ...refusedSubprotocol },
    {
        // A status in the context is enough, without a certain text. With 101 the upgrade worked,
        // and the cause has to be looked for further down.
        when: ({ httpStatusCode }) => httpStatusCode !== undefined && httpStatusCode !== HTTP_SWITCHING_PROTOCOLS,
        step: 'upgrade',
        summary: ({ httpStatusCode }) => `The hub answered the WebSocket upgrade with HTTP ${httpStatusCode} instead of 101.`,
        // The default is for the type, as the condition has already found a status. 503 adds the
        // hint about a full hub, 404 doesn't.
        remedy: ({ httpStatusCode = 0 }) =>
            `Check that the URI path is the hub's BACnet/SC endpoint, and that the hub is not serving something else on this port.${httpStatusCode >= HTTP_SERVER_ERRORS ? MAY_BE_FULL : ''}`,
    },
    {
        texts: ['alert protocol version', 'unsupported protocol'],
        step: 'tls',
        summary: 'The hub and this Brindor have no TLS version in common.',
        remedy: "The Brindor uses TLS 1.2 and 1.3. Ask the hub's owner to update the hub, or to allow one of them.",
    },
    {
        texts: refusals,
        when: isRefusedAs('missing'),
        step: 'tls',
        summary: 'The hub asks for a certificate, and your configuration has none.',
        remedy: "Choose this Brindor's certificate and its private key, or import a package from the hub's owner.",
    },
    { texts: refusals, when: isRefusedAs('expired', 'not valid yet'), ...badDates },
    {
        texts: refusals,
        when: isRefusedAs('not for clients'),
        step: 'tls',
        summary: "Your certificate isn't for client authentication, so the hub refuses it.",
        remedy: 'Have it issued again for client and server authentication.',
    },
    { texts: ['alert certificate expired'], ...badDates },
    { texts: ['before secure tls connection was established'], ...handshakeReset },
    // With TLS 1.3 our side of the handshake is done before the hub has looked at our certificate.
    { texts: hangUp, when: ({ reachedStep }) => reachedStep === 'tls', ...handshakeReset },
    {
        // Any public authority's certificate would do, were its name not checked.
        texts: [...UNTRUSTED, 'does not match certificate', 'altnames'],
        // Unknown counts like false. With a CA configured, untrusted chains go on to the rules
        // below, and a name that doesn't match ends at the general rule for certificates.
        when: ({ hasTrustedCa }) => hasTrustedCa !== true,
        step: 'tls',
        summary: "There is no issuer (CA) certificate to check the hub's certificate by.",
        remedy: "Choose the issuer (CA) certificate: the file of the authority that signed the hub's certificate. With it, the hub's address need not stand in the certificate.",
    },
    {
        texts: ['unable to get issuer cert'],
        step: 'tls',
        summary: 'The CA in your configuration is an intermediate (issuing) CA, and its root CA is missing.',
        remedy: "Point the issuer (CA) certificate at the package's trust-chain file (issuing CA and root together), or at the root CA certificate. The certificates panel shows who issued each certificate.",
    },
    {
        texts: UNTRUSTED,
        step: 'tls',
        summary: "The hub's certificate was not issued by the CA in your package.",
        remedy: "Get the hub's CA certificate, or a package from the hub's owner. The certificates panel shows who issued each certificate. If it was a proxy or a firewall, the certificate is its own and not the hub's: ask whoever runs it to let the connection to the hub pass unopened. (The issuer (CA) certificate in your configuration must be the CA that signed the hub's certificate, not a device's own certificate.)",
    },
    {
        texts: ['certificate has expired', 'cert_has_expired'],
        // The text is the same whether the CA or the hub's certificate has expired, and the
        // context alone tells them apart. This has to stand before the rule with the same texts,
        // which would otherwise blame the hub.
        when: ({ hasExpiredCa }) => hasExpiredCa === true,
        step: 'tls',
        summary: 'The issuer (CA) certificate in your configuration has expired.',
        remedy: "Get the hub's new CA certificate or a new package from the hub's owner, or check that this machine's clock is right.",
    },
    {
        texts: ['certificate has expired', 'cert_has_expired'],
        step: 'tls',
        summary: "The hub's certificate has expired.",
        remedy: "Reissue the hub's certificate, or check that this machine's clock is right. To renew it from here, turn the check of the hub's certificate off (under Advanced, for a configuration file under Edit), connect, and replace it with the command BACnet/SC Certificates. Then turn the check on again.",
    },
    {
        texts: ['certificate is not yet valid'],
        step: 'tls',
        summary: "The hub's certificate is not valid yet.",
        remedy: "Check that this machine's clock is right, and the certificate's start date.",
    },
    {
        texts: [
            'alert unknown ca',
            'alert bad certificate',
            'tlsv1 alert',
            'tlsv13 alert',
            'sslv3 alert',
            'alert number 42',
            'alert number 48',
        ],
        step: 'tls',
        summary: 'The hub did not accept your certificate.',
        remedy: "The hub must trust the CA that issued your certificate. Send the hub's owner your issuer (CA) file, and check that your configuration has this Brindor's certificate and its private key.",
    },
    {
        texts: ['wrong version number', 'packet length too long'],
        step: 'tls',
        summary: 'The port answered, but not with TLS.',
        remedy: 'Check the URI scheme and port: a BACnet/SC hub is wss://, so a plain ws:// port or a non-TLS service will look like this.',
    },
    { texts: ['getaddrinfo', 'enotfound', 'eai_again'], ...unknownName },
    // Where no name server can be reached, the system asks for longer than a connect may take.
    { texts: ['timed out'], when: isUnresolvedName, ...unknownName },
    {
        texts: ['econnrefused'],
        step: 'tcp',
        // Without a host the port isn't named either.
        summary: ({ hubHost, hubPort }) =>
            hubHost ? `Nothing answered on port ${hubPort || DEFAULT_PORT} at ${hubHost}.` : 'Nothing answered on that port.',
        remedy: 'The hub may use another port (4443 and 47819 are common). Check the hub address with whoever runs the hub, then correct it in the configuration (Edit).',
    },
    {
        texts: ['etimedout', 'timed out'],
        when: isPastTls,
        step: afterTls,
        // Having reached "upgrade", the text names "Open the secure channel" while the step
        // becomes "connectRequest", the one that was being waited for.
        summary: context => `The hub stopped answering after the ${reachedLabel(context)}.`,
        remedy: "The hub is reachable, so this isn't routing. Check the hub is still running and not overloaded, then try again.",
    },
    {
        texts: ['timed out'],
        // Has to come before the general rule for timeouts, which would answer that nothing
        // replied although the port had accepted the connection.
        when: ({ reachedStep }) => reachedStep === 'tcp',
        step: 'tls',
        summary: 'The port accepted the connection, and then nothing came.',
        remedy: 'Check the port: another service may have it, or the hub has stopped working and needs a restart.',
    },
    // Without a way into the hub's network nothing has left this computer.
    { texts: ['enetunreach'], ...noReply },
    {
        texts: ['ehostunreach', 'ehostdown', 'etimedout', 'timed out'],
        ...noReply,
        // Adds to the shared remedy instead of replacing it, so the advice on the adapter stays
        // the same in both rules.
        remedy: context =>
            `${noReply.remedy(context)} A firewall that drops port ${context.hubPort || DEFAULT_PORT} looks the same, and so does a hub that is switched off: ask whoever runs them.`,
    },
    {
        texts: ['eacces', 'eaddrnotavail'],
        step: 'tcp',
        summary: 'The local address could not be used for this connection.',
        remedy: 'Check the network adapter selected on this page; it may not be on a network that can reach the hub.',
    },
    {
        texts: hangUp,
        // Past TLS the last rule answers a hang-up. After "tls" itself the handshake rule above
        // has already taken it.
        when: context => !isPastTls(context),
        step: 'tcp',
        summary: 'The connection was closed before TLS completed.',
        remedy: 'Check the hub is running, and that nothing between this machine and it is closing the connection.',
    },
    {
        texts: ['certificate', 'cert_', 'ssl'],
        step: 'tls',
        summary: 'TLS failed while validating certificates.',
        remedy: 'Check the hub certificate, device certificate and private key in your BACnet/SC configuration.',
    },
    {
        texts: ['closed, status '],
        // The step is fixed because `afterTls` would give "connectRequest" for an attempt that
        // reached "upgrade", whereas a close at this point is the hub's answer. A close after
        // "tls" falls through to the last rule.
        when: ({ reachedStep }) => reachedStep === 'upgrade' || reachedStep === 'connectRequest',
        step: 'connectAccept',
        summary: 'The hub closed the connection instead of accepting it.',
        remedy: `Another device may be using this Brindor's ID.${MAY_BE_FULL}`,
    },
    {
        when: isPastTls,
        step: afterTls,
        // It has no texts and so takes whatever is left past TLS; a rule placed after it would see
        // only attempts that stopped earlier. The remedy is empty because the cause isn't known.
        summary: context =>
            `The connection ended after the ${reachedLabel(context)}, before the BACnet/SC session was established.`,
        remedy: '',
    },
];

/** The step on which an attempt stopped, and what to do about it. */
export function classifyBacnetScFailure(
    rawMessage: unknown,
    context: BacnetScFailureContext = {},
): BacnetScFailureClassification {
    // The rules' texts are in lower case, so the message has to be as well. Null and undefined
    // become empty.
    const text = String(rawMessage ?? '').toLowerCase();
    // A condition that a rule leaves out counts as met. An empty message skips the rules
    // altogether, even those that go by the context alone.
    const rule =
        text && rules.find(({ texts, when }) => (texts?.some(one => text.includes(one)) ?? true) && (when?.(context) ?? true));
    // Covers the empty text as well as no match. The copy keeps callers from changing the shared
    // constant.
    if (!rule) return { ...UNKNOWN_FAILURE };
    const { step, summary, remedy } = rule;
    // Functions are called with the context, plain values pass through. The cast is needed because
    // T might itself be a function as far as the compiler knows.
    const resolved = <T>(value: T | ((known: BacnetScFailureContext) => T)) =>
        typeof value === 'function' ? (value as (known: BacnetScFailureContext) => T)(context) : value;
    return { step: resolved(step), summary: resolved(summary), remedy: resolved(remedy) };
}

/**
 * Puts the classification into one line for the user. The URI is shown as it was handed in.
 */
export function describeBacnetScFailure({ step, summary, remedy }: BacnetScFailureClassification, hubUri: string): string {
    // Indexes start at 0 and the steps people read at 1: "tcp" has index 2 and becomes "3 of 7".
    const position = `${stepIndex(step) + 1} of ${BACNET_SC_STEP_ORDER.length}`;
    const headline = `Failed at step ${position} (${BACNET_SC_STEP_LABELS[step]}) connecting to ${hubUri}.`;
    // An empty remedy is dropped, so the text doesn't end with a space.
    return [headline, summary, remedy].filter(Boolean).join(' ');
}
