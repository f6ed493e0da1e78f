/*
 * Wraps each check in an object with a validator field and gathers the wrappers under the names of
 * the checks, so a caller reaches one as Validators.ValidatorDataType.validator.
 */
import { ValidatorBACnetParameters } from './ValidatorBACnetParameters';
import { ValidatorDataType } from './ValidatorDataType';
import { ValidatorMstpSettings } from './ValidatorMstpSettings';

export interface ValidatorFactory<Checks> {
    validator: Checks;
}

/**
 * Gives false for a missing check, so a caller can test the result before reading validator.
 */
export const Validator = <Checks>(validator: Checks | undefined): ValidatorFactory<Checks> | false =>
    validator ? { validator } : false;

/**
 * The cast drops that false: Named admits only objects, and an object is truthy.
 */
export function CreateValidators<Named extends Record<string, object>>(validators: Named) {
    const entries = Object.entries(validators).map(([name, validator]) => [name, Validator(validator)]);
    return Object.fromEntries(entries) as { readonly [Name in keyof Named]: ValidatorFactory<Named[Name]> };
}

/** Every check of the main window, by name. */
export const Validators = CreateValidators({ ValidatorBACnetParameters, ValidatorDataType, ValidatorMstpSettings });
