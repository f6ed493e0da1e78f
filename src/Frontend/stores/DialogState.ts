import { hasInjectionContext, inject, onScopeDispose, provide, shallowReactive, type InjectionKey } from 'vue';
import { DIALOG_REGISTRY, GetDialogSetupState } from './DialogRegistry';
import type { DialogContext, DialogErrors, DialogPresentation, DialogSetupState, DialogType } from './DialogRegistry';

type SendAction = NonNullable<DialogSetupState['sendAction']>;
type Validator = NonNullable<DialogSetupState['validate']>;

const doNothing = (): void => undefined;

type Losses = Set<() => string>;
const textsOf = (losses: Losses) => [...losses].map(tell => tell()).filter(Boolean);
/** Those of all views. */
const allLosses: Losses = new Set();
/** What the user would lose if the window went now. */
export const LossesNow = (): string[] => textsOf(allLosses);

/** The one open dialog of the registry; opening another replaces it. Views follow its changes. */
export class DialogState {
    dialogType: DialogType | null = null;
    context: DialogContext = {};
    options: DialogPresentation = {};
    readonly defaultSendAction: SendAction = () => {
        this.logger.debug('DIALOG_STATE: default sendAction function hasnt been overridden');
        return false;
    };
    sendAction = this.defaultSendAction;
    validate: Validator = doNothing;
    errors: DialogErrors = {};
    showDialog = false;
    /** Each gets a fresh view, also that of a dialog which is open already. A context that only changes leaves the view as it is. */
    openings = 0;
    /** Opens the page that this dialog was called from. */
    leadBack?: () => void;
    /** Each says what its user would lose if the dialog went now, or nothing. */
    readonly losses: Losses = new Set();
    /** Stands open until the user answers it. What its text names may be saved meanwhile. */
    question?: { readonly text: string; go: () => void };

    constructor(readonly logger: Record<'debug' | 'error', (message: string) => void>) {
        return shallowReactive(this);
    }

    /** False: the dialog is not registered, and nothing has changed. */
    SetupAndOpenDialog(networkKey = '', dialogName: string | null = null, contextOptions: object = {}): boolean {
        const setup = GetDialogSetupState(dialogName, networkKey, contextOptions);
        const outcome = setup ? this.SetState(setup) : `Dialog ${dialogName} not found`;
        if (outcome === true) this.Open();
        else this.logger.error(`Unable to create dialog state: ${outcome}, state: ${JSON.stringify(setup)}`);
        return outcome === true;
    }

    /** True, or why the setup is refused. */
    SetState({ dialogType, context = {}, options = {}, sendAction, validate }: DialogSetupState): true | string {
        if (!DIALOG_REGISTRY.has(context.component ?? '')) {
            return `Dialog type ${context.component} not found in ${JSON.stringify([...DIALOG_REGISTRY.keys()])}`;
        }
        this.SetDialogType(dialogType ?? null);
        this.SetContext(context);
        this.SetOptions(options);
        this.SetSendAction(sendAction ?? this.defaultSendAction);
        this.SetValidate(validate ?? doNothing);
        this.leadBack = undefined;
        this.openings++;
        return true;
    }

    SetDialogType(dialogType: DialogType | null): void {
        this.dialogType = dialogType;
    }

    SetContext(context: DialogContext): void {
        this.context = context;
    }

    SetOptions(options: DialogPresentation): void {
        this.options = options;
    }

    SetSendAction(sendAction: SendAction): void {
        this.sendAction = sendAction;
    }

    SetValidate(validate: Validator): void {
        this.validate = validate;
    }

    SetShowDialog(showDialog: boolean): void {
        this.showDialog = showDialog;
    }

    GetContext(): DialogContext {
        return this.context;
    }

    IsOpen(): boolean {
        return this.showDialog;
    }

    Open(): void {
        this.SetShowDialog(true);
    }

    /** The setup stays until the next opening or reset. */
    Close(): void {
        this.SetShowDialog(false);
    }

    Reset(): void {
        this.Close();
        this.SetDialogType(null);
        this.SetContext({});
        this.SetOptions({});
        this.SetSendAction(doNothing);
        this.SetValidate(doNothing);
        this.errors = {};
        this.leadBack = undefined;
    }

    /** As its user closes it. */
    Leave(): void {
        const { leadBack } = this;
        this.Reset();
        leadBack?.();
    }

    /** For whatever takes the dialog away: done at once, or when the user has agreed to lose what the dialog holds. */
    AskThen(go: () => void): void {
        const tell = () => textsOf(this.losses).join(' ');
        if (!this.IsOpen() || !tell()) return go();
        this.question = {
            go,
            get text() {
                return tell() || 'Nothing would be lost any more.';
            },
        };
    }

    Answer(isAgreed: boolean): void {
        const { question } = this;
        this.question = undefined;
        if (isAgreed) question?.go();
    }

    Validate(parameters: unknown): void {
        this.errors = this.validate(parameters) ?? {};
    }
}

const DIALOG: InjectionKey<DialogState> = Symbol('dialog');

export const provideDialog = (dialog: DialogState): void => provide(DIALOG, dialog);

function useLoss(losses: Losses | undefined, tell: () => string): void {
    losses?.add(tell);
    onScopeDispose(() => losses?.delete(tell));
}

/** For as long as the calling scope lives, the program doesn't close without a question while `tell` answers a text. */
export const useWarningAtExit = (tell: () => string): void => useLoss(allLosses, tell);

/** Neither does the calling view's dialog. */
export function useWarningOfLoss(tell: () => string): void {
    if (hasInjectionContext()) useLoss(inject(DIALOG, undefined)?.losses, tell);
    useWarningAtExit(tell);
}
