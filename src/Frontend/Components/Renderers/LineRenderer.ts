/*
 * Turns a value that reads as one line into a virtual node. A caller gives a function from props
 * and context to a Line, which is plain text or text with a mark and a tip, and DrawLine picks a
 * span or a status badge for it.
 */
import { Check } from '@lucide/vue';
import { h, type FunctionalComponent, type VNode } from 'vue';
import { KitStatus } from '../../../PageCommon/Kit';
import { useRendererContext, type Renderer, type RendererContext, type RendererProps } from './Contract';

/** `error` is a value that is missing, `bad` one that tells of a fault. */
export type Mark = 'good' | 'doubtful' | 'bad' | 'error' | 'muted';

/**
 * Muted has no entry, since DrawLine returns before it looks here. Bad and error look alike and
 * differ in data-mark.
 */
const LOOKS = {
    good: { tone: 'success', icon: Check },
    doubtful: { tone: 'warning' },
    bad: { tone: 'danger' },
    error: { tone: 'danger' },
} as const;

export type Line = string | { text: string; mark?: Mark; tip?: string };

/**
 * Without a judgement the text stays plain, with no mark at all.
 */
export const Judged = (text: string, isGood: boolean | undefined): Line =>
    isGood === undefined ? text : { text, mark: isGood ? 'good' : 'bad' };

export function DrawLine(line: Line): VNode {
    const { text, mark, tip } = typeof line === 'string' ? { text: line, mark: undefined, tip: undefined } : line;
    const attributes = { 'data-mark': mark, 'data-tip': tip };
    if (!mark || mark === 'muted') return h('span', { ...attributes, class: mark && 'k-muted' }, text);
    return h(KitStatus, { ...attributes, ...LOOKS[mark] }, () => text);
}

export const MarkedText: FunctionalComponent<{ line: Line }> = ({ line }) => DrawLine(line);
MarkedText.props = ['line'];

/** A renderer for a value that reads as one line of text. */
export function LineRenderer(lineOf: (props: RendererProps, context: RendererContext) => Line): Renderer {
    // The context is injected, which works only while a component is being set up or drawn, so it
    // is fetched here and not when the renderer is made.
    const component: FunctionalComponent<RendererProps> = props => DrawLine(lineOf(props, useRendererContext().value));
    component.props = ['property', 'type', 'textConversion'];
    return { component, layout: 'line' };
}
