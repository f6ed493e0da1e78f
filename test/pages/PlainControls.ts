/** Stand-ins for parts of a window that cost a test more time than they are worth. They keep what the part is told and tells. */
import { h, type FunctionalComponent } from 'vue';
import type { Option } from '../../src/PageCommon/Kit';

const Nothing: FunctionalComponent = () => null;
Nothing.inheritAttrs = false;
export default Nothing;

export const PlainNav: FunctionalComponent = () => h('nav');
PlainNav.inheritAttrs = false;
PlainNav.emits = ['update:modelValue'];

export const PlainSelect: FunctionalComponent<{ modelValue: unknown; options: readonly Option<unknown>[] }> = props => {
    const chosen = props.options.find(({ value }) => value === props.modelValue);
    return h('button', { role: 'combobox', 'data-placeholder': chosen ? undefined : '' }, chosen?.label);
};
PlainSelect.props = ['modelValue', 'options'];
PlainSelect.emits = ['update:modelValue'];
