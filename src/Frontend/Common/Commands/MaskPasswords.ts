/** A plain copy for the eye: every member with "password" in its name, at any depth, reads "***". */
export const MaskPasswords = <T>(value: T): T =>
    JSON.parse(JSON.stringify(value, (key, member: unknown) => (/password/i.test(key) ? '***' : member))) as T;
