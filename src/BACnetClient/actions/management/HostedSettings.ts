import { BOUNDS, IsPresent } from '../../../Common/taskParameters';
import { LocalAction } from '../frame';

/** Settings of a device that we host. They last until the program ends: nothing of them is saved. */

const STACK_DEFAULT_LIFETIME = 0;

export const SetMaxActiveCOVSubscriptions = LocalAction('SetMaxActiveCOVSubscriptions', ({ fields, context }) =>
    context.stack.SetCOVSettings(
        fields.setting('deviceInstance', BOUNDS.instance),
        fields.setting('maxNumberOfSubscriptions', BOUNDS.uint32),
        IsPresent(fields.given.maxLifetime) ? fields.setting('maxLifetime', BOUNDS.uint32) : STACK_DEFAULT_LIFETIME,
    ),
);

export const SetPropertySubscribable = LocalAction('SetPropertySubscribable', ({ fields, context }) =>
    context.stack.SetPropertySubscribable(
        fields.setting('deviceInstance', BOUNDS.instance),
        fields.setting('objectType', BOUNDS.objectType),
        fields.setting('objectInstance', BOUNDS.instance),
        fields.setting('propertyIdentifier', BOUNDS.property),
        fields.isSet('subscribable'),
    ),
);

export const SetPropertyByObjectTypeSubscribable = LocalAction('SetPropertyByObjectTypeSubscribable', ({ fields, context }) =>
    context.stack.SetPropertyByObjectTypeSubscribable(
        fields.setting('deviceInstance', BOUNDS.instance),
        fields.setting('objectType', BOUNDS.objectType),
        fields.setting('propertyIdentifier', BOUNDS.property),
        fields.isSet('subscribable'),
    ),
);

/** A type that peers may create is reported as supported. */
export const SetObjectTypeSupported = LocalAction('SetObjectTypeSupported', ({ fields, context }) =>
    context.stack.SetObjectTypeCreatable(
        fields.setting('deviceInstance', BOUNDS.instance),
        fields.setting('objectType', BOUNDS.objectType),
        fields.isSet('supported'),
    ),
);

export const UpdateDeviceInstance = LocalAction('UpdateDeviceInstance', ({ fields, context }) =>
    context.ownDevice.Renumber(
        fields.setting('oldDeviceInstance', BOUNDS.instance),
        fields.setting('newDeviceInstance', BOUNDS.instance),
    ),
);
