/*
 * Asks the user through GTK 3, whose C functions are called directly. Each question initialises
 * GTK, builds its dialog and hands it to `run`, which ties it to the parent window or keeps it
 * above the others and then blocks this thread until there is a response. That response becomes a
 * button's index or a chosen path.
 */
import koffi from 'koffi';
import type { FileFilter } from '../Types';
import type { FileRequest, MessageRequest } from './HostRequest';

const messageTypes = { info: 0, warning: 1, question: 2, error: 3 };
const actions = { open: 0, save: 1, folder: 2 };
/**
 * GTK's own responses are negative, so they cannot be mistaken for button indexes, which count
 * from 0.
 */
const response = { accept: -3, cancel: -6 };
const CENTER = 1;
const NO_BUTTONS = 0;

type Gtk = ReturnType<typeof openGtk>;
type Widget = unknown;

function openGtk() {
    // GDK chooses its backend while GTK is initialised, so this has to be set before
    // `gtk_init_check`.
    if (process.env.DISPLAY) process.env.GDK_BACKEND = 'x11'; // as the browser: only then can the dialog belong to its window
    const gtk = koffi.load('libgtk-3.so.0');
    const gdk = koffi.load('libgdk-3.so.0');
    // Unlike `gtk_init`, this reports a missing display instead of ending the process, so the
    // caller gets an error it can handle.
    if (!gtk.func('bool gtk_init_check(void *, void *)')(null, null)) throw new Error('there is no display');
    return { gtk, gdk };
}

/**
 * Makes the dialog modal to a window of another process, given by its X11 number; this works on
 * GDK's X11 backend only.
 */
function belongTo({ gtk, gdk }: Gtk, dialog: Widget, parent: number): void {
    const display = gdk.func('void *gdk_display_get_default()')();
    const owner = gdk.func('void *gdk_x11_window_foreign_new_for_display(void *, unsigned long)')(display, parent);
    if (!owner) return; // closed meanwhile
    // A widget has no window of its own until it is realised, and the next call would return null.
    gtk.func('void gtk_widget_realize(void *)')(dialog);
    const window = gtk.func('void *gtk_widget_get_window(void *)')(dialog);
    gdk.func('void gdk_window_set_transient_for(void *, void *)')(window, owner);
    gtk.func('void gtk_window_set_modal(void *, bool)')(dialog, true);
}

/** Blocks until the user has answered. */
function run(libraries: Gtk, dialog: Widget, title: string, parent?: number): number {
    const { gtk } = libraries;
    gtk.func('void gtk_window_set_title(void *, const char *)')(dialog, title);
    gtk.func('void gtk_window_set_position(void *, int)')(dialog, CENTER);
    // A parent of 0 counts as none.
    if (parent) belongTo(libraries, dialog, parent);
    else gtk.func('void gtk_window_set_keep_above(void *, bool)')(dialog, true); // the program's next window would cover it
    return gtk.func('int gtk_dialog_run(void *)')(dialog) as number;
}

export function askMessage({ icon, title, text, buttons, defaultButton, parent }: MessageRequest): number {
    const libraries = openGtk();
    const { gtk } = libraries;
    const make = gtk.func('void *gtk_message_dialog_new(void *, int, int, int, const char *, ...)');
    // The text goes in as an argument of "%s", so that a percent sign in it is not read as a
    // format. Koffi takes variable arguments as pairs of type and value.
    const dialog = make(null, 0, messageTypes[icon], NO_BUTTONS, '%s', 'const char *', text) as Widget;
    const addButton = gtk.func('void *gtk_dialog_add_button(void *, const char *, int)');
    // The index serves as the response, so what `run` returns is already the position in
    // `buttons`.
    buttons.forEach((label, index) => addButton(dialog, label, index));
    gtk.func('void gtk_dialog_set_default_response(void *, int)')(dialog, defaultButton);
    return run(libraries, dialog, title, parent);
}

/** Matches in either case: "*.[jJ][sS][oO][nN]". */
const patternOf = (extension: string) =>
    extension === '*' ? '*' : `*.${extension.replace(/[a-z]/gi, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;

function addFilters({ gtk }: Gtk, dialog: Widget, filters: FileFilter[]): void {
    for (const { name, extensions } of filters) {
        const filter = gtk.func('void *gtk_file_filter_new()')() as unknown;
        gtk.func('void gtk_file_filter_set_name(void *, const char *)')(filter, name);
        const addPattern = gtk.func('void gtk_file_filter_add_pattern(void *, const char *)');
        // Patterns of one filter are alternatives: a file is listed when it matches one of them.
        for (const extension of extensions) addPattern(filter, patternOf(extension));
        gtk.func('void gtk_file_chooser_add_filter(void *, void *)')(dialog, filter);
    }
}

/**
 * Returns an empty string for every response other than accept, so closing the dialog counts as
 * cancelling.
 */
export function askFile({ kind, title, buttonLabel, folder, file, filters = [], parent }: FileRequest): string {
    const libraries = openGtk();
    const { gtk } = libraries;
    const isSave = kind === 'save';
    const make = gtk.func('void *gtk_file_chooser_dialog_new(const char *, void *, int, const char *, ...)');
    const accept = ['const char *', buttonLabel ?? (isSave ? 'Save' : 'Select'), 'int', response.accept] as const;
    // Buttons are pairs of label and response, and the final null tells GTK where the list ends.
    const dialog = make(title ?? '', null, actions[kind], 'Cancel', 'int', response.cancel, ...accept, 'void *', null) as Widget;
    if (folder) gtk.func('bool gtk_file_chooser_set_current_folder(void *, const char *)')(dialog, folder);
    if (isSave) {
        // A suggested name need not belong to an existing file, which is why it is set for saving
        // only.
        if (file) gtk.func('void gtk_file_chooser_set_current_name(void *, const char *)')(dialog, file);
        gtk.func('void gtk_file_chooser_set_do_overwrite_confirmation(void *, bool)')(dialog, true);
    }
    if (kind !== 'folder') addFilters(libraries, dialog, filters);
    if (run(libraries, dialog, title ?? '', parent) !== response.accept) return '';
    // GTK gives null when the choice has no local path.
    return (gtk.func('const char *gtk_file_chooser_get_filename(void *)')(dialog) as string | null) ?? '';
}

/** Ends this process with the one that has started it, even while a dialog blocks it. */
export function endWithParent(): void {
    const SET_PARENT_DEATH_SIGNAL = 1;
    const SIGKILL = 9;
    // The kernel sends the signal itself, so no JavaScript has to run here, and SIGKILL cannot be
    // caught or ignored.
    koffi.load('libc.so.6').func('int prctl(int, unsigned long, unsigned long, unsigned long, unsigned long)')(
        SET_PARENT_DEATH_SIGNAL,
        SIGKILL,
        0,
        0,
        0,
    );
}
