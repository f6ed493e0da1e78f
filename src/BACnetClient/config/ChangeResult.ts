/** The outcome of a change to the configuration. The error is a sentence for the user; nothing has changed then. */
export { Accept as Done, Refuse as Fail, type Checked as ChangeResult } from '../hosted/objects/ValueChecks';
