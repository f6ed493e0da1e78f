/*
 * Writes a property whose value is built from several parts, which the ordinary write path doesn't
 * encode. The value is encoded here from its named type, wrapped into a complete WriteProperty
 * request and sent raw with its service choice. All encoding and the size check happen while the
 * task is read, so a value that can't be encoded is refused before anything is sent.
 */
import { BOUNDS } from '../../../Common/taskParameters';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { Tag } from '../../encoding/BACnetTagEncoder';
import { EncodeConstructedValue } from '../../encoding/constructedPropertyValues';
import { EncodeWritePropertyRequest, SERVICE_CHOICE_WRITE_PROPERTY } from '../../encoding/rawRequests';
import { ValueError } from '../../encoding/valueChecks';
import type { TaskFields } from '../frame';
import { Addressed, ConfirmedAction, Counted, Refuse } from '../frame';

/**
 * Holds for the whole encoded request, identifiers and tags included, not for the value alone.
 */
const MAX_SERVICE_BYTES = 8192;

function encodedValue(fields: TaskFields): Uint8Array {
    try {
        return EncodeConstructedValue(fields.given.valueType, fields.given.value, fields.flag('writeAsChannelValue'));
    } catch (error) {
        // These two types mean that the input doesn't fit; any other error is a fault in the
        // program and must stay visible.
        if (!(error instanceof ValueError || error instanceof RangeError)) throw error;
        // A period at the end of the message is cut first, so that the sentence ends with exactly
        // one.
        return Refuse(`Could not encode the value. ${error.message.replace(/\.$/, '')}.`);
    }
}

export const SendWritePropertyConstructed = ConfirmedAction('SendWritePropertyConstructed', {
    read(fields) {
        const [objectType, objectInstance] = fields.object();
        const propertyIdentifier = fields.number('propertyIdentifier', BOUNDS.property);
        const arrayIndex = fields.numberIf('usePropertyArrayIndex', 'propertyArrayIndex', BOUNDS.uint32);
        const priority = fields.numberIf('usePriority', 'priority', BOUNDS.priority);
        // The test catches an index that isn't in use and also index 0, which in BACnet addresses
        // the length of an array and not an element.
        if (fields.given.valueType === 'specialEvent' && !arrayIndex) {
            Refuse('An exception needs an array index from 1 up: without one it would replace the whole Exception_Schedule.');
        }
        // Its type, BACnetSetpointReference, holds the reference in a context tag.
        const isSetpointReference =
            propertyIdentifier === PROPERTY.SETPOINT_REFERENCE && fields.given.valueType === 'deviceObjectPropertyReference';
        // Constructed puts the encoded reference between an opening and a closing tag 0; every
        // other value goes in as encoded.
        const value = isSetpointReference ? Tag.Constructed(0, encodedValue(fields)) : encodedValue(fields);
        const request = EncodeWritePropertyRequest({
            objectType,
            objectInstance,
            propertyIdentifier,
            arrayIndex,
            value,
            priority,
        });
        if (request.length <= MAX_SERVICE_BYTES) return request;
        return Refuse(`The encoded value is ${request.length} bytes; at most ${MAX_SERVICE_BYTES} can be sent.`);
    },
    oversized: 'The WriteProperty request',
    testTool: 'Writing constructed values',
    send: (stack, request, to, invokeId) =>
        stack.SendConfirmedRequestRaw(invokeId, SERVICE_CHOICE_WRITE_PROPERTY, ...Counted(request), ...Addressed(to)),
});
