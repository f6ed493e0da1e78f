import { inject, provide, type InjectionKey } from 'vue';
import type { MenuItem } from '../../../../PageCommon/Kit';
import type { FieldDefinition } from '../../../Common/Commands';

type OpenFieldHelp = (field: FieldDefinition) => void;
const KEY: InjectionKey<OpenFieldHelp> = Symbol('open a field in the help');

/** For the window around the fields, which has the help drawer. */
export const ProvideFieldHelp = (open: OpenFieldHelp): void => provide(KEY, open);

/** The button that ends a field's help text; none where there is no drawer. */
export function useFieldHelp(field: () => FieldDefinition): MenuItem | undefined {
    const open = inject(KEY, undefined);
    return open && { label: 'More in Help', tip: "Opens this page's help at the field", run: () => open(field()) };
}
