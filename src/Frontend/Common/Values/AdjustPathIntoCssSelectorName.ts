/** The element id of a key's row in the device tree. Only rows in view exist: select by key, never by clicking this id. */
export const AdjustPathIntoCssSelectorName = (path: string): string => path.replace(/[^\w-]/g, '-').replace(/^-/, '');
