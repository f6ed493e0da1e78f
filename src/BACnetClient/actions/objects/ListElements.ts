/*
 * Adds elements to a list property of an object in a device, or removes them from it. The given
 * elementShape picks a row of one table; that row parses the elements while the task is being read
 * and hands back a function that holds them. This function is called later with the stack, the
 * target and the invoke id. Shapes that the stack has a typed method for go through it, and the
 * others are encoded here into a raw confirmed request. Both exports come from one factory and
 * differ only in the operation.
 */
import { BOUNDS, QuotedValue } from '../../../Common/taskParameters';
import type { Sends } from '../../../Platform/BACnetStack';
import { EncodeCalendarEntryElements, LIST_ELEMENT_SHAPES, ParseDestinationElements } from '../../encoding/listParameters';
import { ParseEventNotificationSubscriptionElements, ParseReadAccessSpecificationElements } from '../../encoding/listParameters';
import { ParseUnsignedElements } from '../../encoding/listParameters';
import type { ListElementShape, ListResult } from '../../encoding/listParameters';
import { EncodeDestination, EncodeListElementRequest } from '../../encoding/rawRequests';
import { SERVICE_CHOICE_ADD_LIST_ELEMENT, SERVICE_CHOICE_REMOVE_LIST_ELEMENT } from '../../encoding/rawRequests';
import { Addressed, ConfirmedAction, Counted } from '../frame';
import type { StackTarget, TaskFields } from '../frame';

/**
 * The words are spliced into the names of the stack's methods and of the actions, so their
 * spelling counts: 'Add' leads to SendAddListElement.
 */
type Operation = 'Add' | 'Remove';
/** Always the whole list: no array index is sent. */
type ListProperty = readonly [objectType: number, objectInstance: number, propertyIdentifier: number];
interface Request {
    operation: Operation;
    list: ListProperty;
    to: StackTarget;
    invokeId: Uint8Array;
}
type Send = (stack: Sends, request: Request) => boolean;

/** Reads the rows of a task, and answers the send for them. */
function shape<Element>(
    parse: (rows: unknown, isRemoval: boolean) => ListResult<{ elements: Element[] }>,
    send: (stack: Sends, request: Request, elements: Element[]) => boolean,
): (fields: TaskFields, operation: Operation) => Send {
    // The rows are parsed in this outer call, before there is an invoke id; the function it
    // returns only sends. The parser is told of a removal because its rules may depend on it.
    return (fields, operation) => {
        const { elements } = fields.list('elements', 'elements', rows => parse(rows, operation === 'Remove'));
        return (stack, request) => send(stack, request, elements);
    };
}

/**
 * The stack's typed list methods share this argument order. The const tuple lets it be spread into
 * their fixed parameters.
 */
const around = <Elements>({ list, to, invokeId }: Request, elements: Elements) =>
    [invokeId, ...list, elements, ...Addressed(to)] as const;

/** For the shapes that the stack has no send for. */
function SendRawListElementRequest(stack: Sends, { operation, list, to, invokeId }: Request, encoded: Uint8Array[]): boolean {
    const choice = operation === 'Add' ? SERVICE_CHOICE_ADD_LIST_ELEMENT : SERVICE_CHOICE_REMOVE_LIST_ELEMENT;
    return stack.SendConfirmedRequestRaw(
        invokeId,
        choice,
        ...Counted(EncodeListElementRequest(...list, encoded)),
        ...Addressed(to),
    );
}

/**
 * The Record type makes the compiler ask for an entry here as soon as a shape is added to
 * ListElementShape.
 */
const shapes: Record<ListElementShape, (fields: TaskFields, operation: Operation) => Send> = {
    unsigned: shape(ParseUnsignedElements, (stack, request, elements) =>
        stack[`Send${request.operation}ListElement`](...around(request, elements)),
    ),
    readAccessSpecification: shape(ParseReadAccessSpecificationElements, (stack, request, elements) =>
        stack[`Send${request.operation}ListElementReadAccessSpecifications`](...around(request, elements)),
    ),
    eventNotificationSubscription: shape(ParseEventNotificationSubscriptionElements, (stack, request, elements) =>
        stack[`Send${request.operation}ListElementEventNotificationSubscriptions`](...around(request, elements)),
    ),
    destination: shape(ParseDestinationElements, (stack, request, elements) =>
        SendRawListElementRequest(stack, request, elements.map(EncodeDestination)),
    ),
    calendarEntry: shape(EncodeCalendarEntryElements, SendRawListElementRequest),
};

function SendListElementRequest(operation: Operation) {
    const name = `Send${operation}ListElement`;
    return ConfirmedAction(name, {
        read(fields) {
            const named = fields.given.elementShape ?? 'unsigned';
            // Looking the name up narrows it to a known shape, so a name outside the list is
            // refused instead of indexing the table.
            const chosen =
                LIST_ELEMENT_SHAPES.find(each => each === named) ?? fields.invalid(`elementShape=${QuotedValue(named)}`);
            return {
                list: [...fields.object(), fields.number('propertyIdentifier', BOUNDS.property)],
                send: shapes[chosen](fields, operation),
            };
        },
        testTool: name,
        // The operation comes from the factory's argument, not from the task, so an action can't
        // be turned into its opposite by a field.
        send: (stack, { list, send }, to, invokeId) => send(stack, { operation, list, to, invokeId }),
    });
}

export const SendAddListElement = SendListElementRequest('Add');
export const SendRemoveListElement = SendListElementRequest('Remove');
