/*
 * Builds the table of calls through which the system reaches the engine itself: its version, the
 * callbacks it registers and the tick that drives the work. Nothing is kept here: each
 * registration goes to the links of the engine under a fixed name, and the last calls pass
 * straight on to the engine. The calls for the hub connector come from a table of their own, which
 * can be spread into one object with this one.
 */
import { layerVersion, PROTOCOL_REVISION } from '../Version';
import { writeInformation } from './Information';
import type { Engine } from './Engine';

/** What the engine itself offers the system. */
export function engineFunctions(engine: Engine) {
    const { links } = engine;
    return {
        LoadBACnetFunctions: () => true,
        QRVBACnetStackAdapter_LastError: () => '',
        GetAPIMajorVersion: () => layerVersion[0],
        GetAPIMinorVersion: () => layerVersion[1],
        GetAPIPatchVersion: () => layerVersion[2],
        GetAPIBuildVersion: () => layerVersion[3],
        // Joins the first three parts alone: 1, 2, 3 and 4 would give 1.2.3.
        GetAPIAdapterVersion: () => layerVersion.slice(0, 3).join('.'),
        GetBACnetProtocolRevision: () => PROTOCOL_REVISION,
        IsTestToolBuild: () => true,
        GetInfo: writeInformation,
        RegisterCallbackSendMessage: (callback: unknown) => links.register('sendMessage', callback),
        RegisterCallbackRecvMessage: (callback: unknown) => links.register('recvMessage', callback),
        RegisterCallbackSystemTime: (callback: unknown) => links.register('systemTime', callback),
        RegisterCallbackDebugLog: (callback: unknown) => links.register('debugLog', callback),
        RegisterCallbackRegistrationLapsed: (callback: unknown) => links.register('registrationLapsed', callback),
        RegisterCallbackBroadcastsMissed: (callback: unknown) => links.register('broadcastsMissed', callback),
        RegisterCallbackIsOwnAddress: (callback: unknown) => links.register('isOwnAddress', callback),
        RegisterCallbackIsBroadcastAddress: (callback: unknown) => links.register('isBroadcastAddress', callback),
        RegisterCallbackOwnAddress: (callback: unknown) => links.register('ownAddress', callback),
        /** Before the links lead to another network, and once they do: the last one may be heard until then. */
        LeaveNetwork: () => engine.leaveNetwork(),
        NoteMove: () => engine.noteMove(),
        Tick: () => engine.tick(),
    };
}
