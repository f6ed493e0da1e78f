/*
 * Keeps for each object the reference to the property that inhibits its event algorithm. Until one
 * is written, peers read a reference to nothing, while `inhibitorOf` names the object's own
 * inhibit property.
 */
import { HIGHEST_INSTANCE } from '../../Codec/Primitives';
import { encode, type ValueOf } from '../../Codec/Type';
import { objectPropertyReference } from '../../Types/Common';
import type { HeldProperty, HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { readAs } from './GivenValues';

type Reference = ValueOf<typeof objectPropertyReference>;

/** Clause 13.2.2: what names this instance names nothing yet. */
const nothing: Reference = {
    objectIdentifier: { type: 0, instance: HIGHEST_INSTANCE },
    propertyIdentifier: properties.presentValue,
};
/**
 * Weak keys let an entry go together with its object.
 */
const references = new WeakMap<HostedObject, Reference>();

/** Event_Algorithm_Inhibit_Ref of any object. */
export const inhibitReference: HeldProperty = {
    tableFirst: false,
    read: object => encode(objectPropertyReference, references.get(object) ?? nothing),
    write(object, { value }) {
        // `readAs` throws before anything is set, so a refused value leaves the earlier reference.
        references.set(object, readAs(objectPropertyReference, value));
    },
};

/** The property that decides whether the object's event algorithm rests. */
export function inhibitorOf(object: HostedObject): Reference {
    return (
        references.get(object) ?? { objectIdentifier: object.identifier, propertyIdentifier: properties.eventAlgorithmInhibit }
    );
}
