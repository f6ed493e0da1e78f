/** The standard has the numbers below and above this range (clause 21). */
export const FIRST_PROPRIETARY_PROPERTY_IDENTIFIER = 512;
export const LAST_PROPRIETARY_PROPERTY_IDENTIFIER = 4194303;

export function IsProprietaryPropertyIdentifier(identifier: unknown): boolean {
    const number = Number(identifier);
    return (
        Number.isInteger(number) &&
        number >= FIRST_PROPRIETARY_PROPERTY_IDENTIFIER &&
        number <= LAST_PROPRIETARY_PROPERTY_IDENTIFIER
    );
}
