import { BOUNDS, IsPresent, MAX_UINT16, QuotedValue } from '../../../Common/taskParameters';
import { EncodeAuditLogQueryRequest, SERVICE_CHOICE_AUDIT_LOG_QUERY } from '../../encoding/rawRequests';
import type { AuditLogQuery } from '../../encoding/rawRequests';
import { Addressed, ConfirmedAction, Counted, UnconfirmedAction } from '../frame';
import type { ActionRun, TaskFields } from '../frame';
import { ResolveTimeStamp } from './timeStamp';

/** An operation is also a bit of the 64 in BACnetAuditOperationFlags. */
const MAX_AUDIT_OPERATION = 63;
const MAX_SUCCESS_FILTER = 2;

function BuildAuditNotificationArguments(fields: TaskFields, { context }: ActionRun) {
    return [
        fields.number('sourceDevice', BOUNDS.instance),
        ...ResolveTimeStamp(fields.given.timeStamp, context.clock.now()),
        ...fields.objectPart('useSourceObject', 'sourceObjectType', 'sourceObjectInstance'),
        fields.number('operation', { max: MAX_AUDIT_OPERATION }),
    ] as const;
}

// These two sends take no count of the connection string.

export const SendConfirmedAuditNotification = ConfirmedAction('SendConfirmedAuditNotification', {
    read: BuildAuditNotificationArguments,
    testTool: 'Sending ConfirmedAuditNotification',
    send: (stack, values, to) =>
        stack.SendConfirmedAuditNotification(
            ...values,
            to.connectionString,
            to.networkPortInstance,
            to.destinationNetwork,
            ...Counted(to.destinationAddress),
        ),
});

export const SendUnconfirmedAuditNotification = UnconfirmedAction('SendUnconfirmedAuditNotification', {
    read: BuildAuditNotificationArguments,
    testTool: 'Sending UnconfirmedAuditNotification',
    send: (stack, values, to, broadcast) =>
        stack.SendUnconfirmedAuditNotification(
            ...values,
            to.connectionString,
            to.networkPortInstance,
            broadcast,
            to.destinationNetwork,
            ...Counted(to.destinationAddress),
        ),
});

function readQuery(fields: TaskFields): AuditLogQuery {
    const queryBy = IsPresent(fields.given.queryBy) ? fields.given.queryBy : 'target';
    if (queryBy !== 'target' && queryBy !== 'source') {
        return fields.invalid(`queryBy=${QuotedValue(queryBy)} (expected target or source)`);
    }
    return {
        queryBy,
        auditLogInstance: fields.number('auditLogInstance', BOUNDS.instance),
        deviceInstance: fields.number('deviceInstance', BOUNDS.instance),
        objectType: fields.numberIf('useObject', 'objectType', BOUNDS.objectType),
        objectInstance: fields.numberIf('useObject', 'objectInstance', BOUNDS.instance),
        propertyIdentifier:
            queryBy === 'target' ? fields.numberIf('useProperty', 'propertyIdentifier', BOUNDS.property) : undefined,
        successFilter: fields.number('successFilter', { max: MAX_SUCCESS_FILTER }),
        startAtSequenceNumber: fields.numberIf('useStartSequence', 'startAtSequenceNumber', { max: Number.MAX_SAFE_INTEGER }),
        requestedCount: fields.number('requestedCount', { min: 1, max: MAX_UINT16 }),
    };
}

export const SendAuditLogQuery = ConfirmedAction('SendAuditLogQuery', {
    read: fields => EncodeAuditLogQueryRequest(readQuery(fields)),
    testTool: 'Sending AuditLogQuery',
    send: (stack, request, to, invokeId) =>
        stack.SendConfirmedRequestRaw(invokeId, SERVICE_CHOICE_AUDIT_LOG_QUERY, ...Counted(request), ...Addressed(to)),
});
