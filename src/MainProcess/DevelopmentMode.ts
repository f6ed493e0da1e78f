/** The pages come from a development server, and the log tells what goes wrong in them. */
export const IS_DEV = Boolean(process.env.IS_DEV);
