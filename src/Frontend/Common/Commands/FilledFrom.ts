import type { CommandForm } from './Conditions';

/**
 * Under this key an opener says that it has the page's fields from the device. The form takes along there what it held at first, so that
 * Send can tell what its user has changed since.
 */
export const FILLED_FROM = 'filledFrom';

/** A further element stands for nothing that the device holds. */
export const AsRead = (fields: CommandForm): CommandForm => (fields.enlargeArray ? fields : { ...fields, [FILLED_FROM]: true });
