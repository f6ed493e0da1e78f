/** What the strings table holds for a field that has a caption of its own. */
export interface Caption {
    name?: string;
    /** The caption where there is no `name`. */
    label?: string;
    /** Its line breaks are written as tags. */
    help?: string;
}
