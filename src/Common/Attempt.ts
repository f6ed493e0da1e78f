import { messageOf } from './Unknown';

/** Does the work. Its failure, thrown now or promised for later, goes to `log` behind `text` and no further. */
export function Attempt<Result>(work: () => Result, log: (line: string) => void, text: string): Result | undefined {
    const fail = (error: unknown) => void log(text + messageOf(error));
    try {
        const result = work();
        return result instanceof Promise ? (result.catch(fail) as Result) : result;
    } catch (error) {
        return fail(error);
    }
}
