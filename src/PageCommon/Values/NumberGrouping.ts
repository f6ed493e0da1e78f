const separator = new Intl.NumberFormat().formatToParts(11_111).find(({ type }) => type === 'group')?.value;

/** Where a locale groups with a point, 1500 would read "1.500", and who writes that into a device sends 1.5. */
export const USE_GROUPING = separator !== '.';
