import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { BOUNDS } from '../../Common/taskParameters';
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';
import { codec } from '../../Platform/BACnetStack';
import type { BACnetTime } from './BACnetTagEncoder';
import { CheckedObject, CheckedTime } from './BACnetTagEncoder';
import { IfPresent, Integer } from './valueChecks';

/** Service requests for which the stack has no send of their own: the octets behind the confirmed-request header. */

const { addListElement, atomicWriteFile, auditLogQuery, removeListElement, writeProperty } = codec.confirmedServices;

export const SERVICE_CHOICE_ATOMIC_WRITE_FILE = atomicWriteFile.choice;
export const SERVICE_CHOICE_ADD_LIST_ELEMENT = addListElement.choice;
export const SERVICE_CHOICE_REMOVE_LIST_ELEMENT = removeListElement.choice;
export const SERVICE_CHOICE_WRITE_PROPERTY = writeProperty.choice;
export const SERVICE_CHOICE_AUDIT_LOG_QUERY = auditLogQuery.choice;

export const OBJECT_TYPE_FILE = OBJECT_TYPE.FILE;
export const OBJECT_TYPE_AUDIT_LOG = OBJECT_TYPE.AUDIT_LOG;

const device = (instance: number) => CheckedObject(BACNET_OBJECT_TYPE_DEVICE, instance);

export interface WritePropertyRequest {
    objectType: number;
    objectInstance: number;
    propertyIdentifier: number;
    arrayIndex?: number;
    /** Encoded, without the tags around it. */
    value: Uint8Array;
    priority?: number;
}

export function EncodeWritePropertyRequest(request: WritePropertyRequest): Uint8Array {
    return codec.encode(writeProperty.request, {
        objectIdentifier: CheckedObject(request.objectType, request.objectInstance),
        propertyIdentifier: Integer(request.propertyIdentifier, 'Property', BOUNDS.property),
        propertyArrayIndex: IfPresent(Integer, request.arrayIndex, 'Array index', BOUNDS.uint32),
        propertyValue: request.value,
        priority: IfPresent(Integer, request.priority, 'Priority', BOUNDS.priority),
    });
}

export interface AuditLogQuery {
    auditLogInstance: number;
    queryBy: 'target' | 'source';
    /** The target or the source device. */
    deviceInstance: number;
    /** These two filter only together. */
    objectType?: number;
    objectInstance?: number;
    /** For a query by target alone. */
    propertyIdentifier?: number;
    /** 0 all, 1 successes, 2 failures. */
    successFilter: number;
    startAtSequenceNumber?: number;
    requestedCount: number;
}

export function EncodeAuditLogQueryRequest(query: AuditLogQuery): Uint8Array {
    const { objectType, objectInstance, successFilter } = query;
    const auditedDevice = device(query.deviceInstance);
    const object =
        objectType === undefined || objectInstance === undefined ? undefined : CheckedObject(objectType, objectInstance);
    const byTarget = {
        targetDeviceIdentifier: auditedDevice,
        targetObjectIdentifier: object,
        targetPropertyIdentifier: query.propertyIdentifier,
        successFilter,
    };
    const bySource = { sourceDeviceIdentifier: auditedDevice, sourceObjectIdentifier: object, successFilter };
    return codec.encode(auditLogQuery.request, {
        auditLog: CheckedObject(OBJECT_TYPE_AUDIT_LOG, query.auditLogInstance),
        queryParameters: query.queryBy === 'target' ? { byTarget } : { bySource },
        startAtSequenceNumber: query.startAtSequenceNumber,
        requestedCount: query.requestedCount,
    });
}

/** The start record -1 appends. */
export function EncodeAtomicWriteFileRecordRequest(
    fileInstance: number,
    fileStartRecord: number,
    records: readonly Uint8Array[],
): Uint8Array {
    return codec.encode(atomicWriteFile.request, {
        fileIdentifier: CheckedObject(OBJECT_TYPE_FILE, fileInstance),
        accessMethod: { recordAccess: { fileStartRecord, recordCount: records.length, fileRecordData: [...records] } },
    });
}

/** A device when it has that instance, else an address. */
export interface Recipient {
    recipientDeviceInstance?: number;
    recipientNetworkNumber?: number;
    recipientMacAddress?: Uint8Array;
}

export interface DestinationElement extends Recipient {
    processIdentifier: number;
    issueConfirmedNotifications: boolean;
    toOffnormal: boolean;
    toFault: boolean;
    toNormal: boolean;
    /** Monday first. Without these three: every day, all day. */
    validDays?: boolean[];
    fromTime?: BACnetTime;
    toTime?: BACnetTime;
}

/** A device removes only the entry that matches in every field, so a removal must carry the days and times that it holds. */
export function EncodeDestination(element: DestinationElement): Uint8Array {
    const { recipientDeviceInstance, recipientNetworkNumber = 0, recipientMacAddress = new Uint8Array() } = element;
    return codec.encode(codec.destination, {
        validDays: element.validDays ?? Array<boolean>(7).fill(true),
        fromTime: CheckedTime(element.fromTime ?? { hour: 0, minute: 0, second: 0, hundredths: 0 }),
        toTime: CheckedTime(element.toTime ?? { hour: 23, minute: 59, second: 59, hundredths: 99 }),
        recipient:
            recipientDeviceInstance === undefined
                ? { address: { networkNumber: recipientNetworkNumber, macAddress: recipientMacAddress } }
                : { device: device(recipientDeviceInstance) },
        processIdentifier: element.processIdentifier,
        issueConfirmedNotifications: element.issueConfirmedNotifications,
        transitions: [element.toOffnormal, element.toFault, element.toNormal],
    });
}

/** AddListElement and RemoveListElement are encoded alike. */
export function EncodeListElementRequest(
    objectType: number,
    objectInstance: number,
    propertyIdentifier: number,
    elements: readonly Uint8Array[],
): Uint8Array {
    return codec.encode(addListElement.request, {
        objectIdentifier: CheckedObject(objectType, objectInstance),
        propertyIdentifier,
        listOfElements: Buffer.concat(elements),
    });
}
