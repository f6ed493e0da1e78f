/** How an object reports its own alarms, as the dialog holds it and as it is sent. */
import type { ByTransition, IntrinsicAlgorithm, IntrinsicReporting } from '../../../Common/Records/ObjectStructures';
import { HasPoint } from '../../../Common/taskParameters';

export interface AlarmForm {
    enabled: boolean;
    notificationClass: number | null;
    notifyType: 'alarm' | 'event';
    timeDelay: number | string;
    /** This and `eventEnable` have no control; a saved setting keeps them. */
    timeDelayNormal?: number | null;
    eventEnable?: ByTransition<boolean>;
    lowLimit: number | string;
    highLimit: number | string;
    deadband: number | string;
    enableLowLimit: boolean;
    enableHighLimit: boolean;
    alarmValue: boolean | number | null;
}

const ALGORITHMS: Record<string, IntrinsicAlgorithm> = {
    analog: 'out-of-range',
    binary: 'change-of-state-boolean',
    'multi-state': 'change-of-state-state',
};

/** Null for a type that can't report its own alarms. */
export function AlarmAlgorithmFor(objectType: string): IntrinsicAlgorithm | null {
    const [, family = ''] = /^(analog|binary|multi-state)-(?:input|output|value)$/.exec(objectType) ?? [];
    return ALGORITHMS[family] ?? null;
}

export function AlarmFormFrom(saved?: IntrinsicReporting | null): AlarmForm {
    const { lowLimit = '', highLimit = '', deadband = 0, enableLowLimit, enableHighLimit } = saved?.outOfRange ?? {};
    const form: AlarmForm = {
        enabled: Boolean(saved),
        notificationClass: saved?.notificationClass ?? null,
        notifyType: saved?.notifyType ?? 'alarm',
        timeDelay: saved?.timeDelay ?? 0,
        lowLimit,
        highLimit,
        deadband,
        enableLowLimit: enableLowLimit !== false,
        enableHighLimit: enableHighLimit !== false,
        alarmValue: saved?.alarmValue ?? null,
    };
    return saved ? { ...form, timeDelayNormal: saved.timeDelayNormal ?? null, eventEnable: saved.eventEnable } : form;
}

/** A text that is no number goes as it is, to be refused: as a number it would cross as null and be saved as 0. */
function numberOr(typed: number | string, empty: number | string): number | string {
    if (String(typed).trim() === '') return empty;
    return Number.isFinite(Number(typed)) ? Number(typed) : typed;
}

export function ToIntrinsic(form: AlarmForm, algorithm: IntrinsicAlgorithm): Record<string, unknown> {
    const common = {
        notificationClass: form.notificationClass,
        notifyType: form.notifyType === 'event' ? 'event' : 'alarm',
        eventEnable: [...(form.eventEnable ?? [true, true, true])],
        timeDelay: HasPoint(form.timeDelay) ? form.timeDelay : numberOr(form.timeDelay, 0),
        timeDelayNormal: form.timeDelayNormal ?? null,
    };
    if (algorithm === 'change-of-state-boolean') return { ...common, alarmValue: form.alarmValue === true };
    if (algorithm === 'change-of-state-state') return { ...common, alarmValue: Number(form.alarmValue ?? 1) };
    return {
        ...common,
        outOfRange: {
            lowLimit: numberOr(form.lowLimit, ''),
            highLimit: numberOr(form.highLimit, ''),
            deadband: numberOr(form.deadband, 0),
            enableLowLimit: form.enableLowLimit,
            enableHighLimit: form.enableHighLimit,
        },
    };
}
