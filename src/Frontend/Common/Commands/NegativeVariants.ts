/** From a read or write that works, the requests that a conforming device must turn down (clause 15.5.2). */
import { TASK_ACTIONS } from '../../../Common/TaskActions';
import { isRecord } from '../../../Common/Unknown';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { CommandForm } from './Conditions';
import { PlainCopy } from './Definitions';
import type { TestStep } from './TestSequences';

export const ABSENT_OBJECT_INSTANCE = 4194302;
export const ABSENT_PROPERTY_IDENTIFIER = 4194302;

const READ: string = TASK_ACTIONS.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const WRITE: string = TASK_ACTIONS.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY;

/** The object or property might exist after all, so the title names the assumption. */
const VARIANTS: { title: string; errorCode: string; change: CommandForm; readsOnly?: boolean }[] = [
    {
        title: `object ${ABSENT_OBJECT_INSTANCE} (assumes it does not exist)`,
        errorCode: 'unknownObject',
        change: { objectInstance: ABSENT_OBJECT_INSTANCE },
    },
    {
        title: `property ${ABSENT_PROPERTY_IDENTIFIER} (assumes it does not exist)`,
        errorCode: 'unknownProperty',
        change: { propertyIdentifier: ABSENT_PROPERTY_IDENTIFIER },
    },
    {
        title: 'an array index on Object_Name, which is not an array',
        errorCode: 'propertyIsNotAnArray',
        change: { propertyIdentifier: PROPERTY.OBJECT_NAME, usePropertyArrayIndex: true, propertyArrayIndex: 1 },
        readsOnly: true,
    },
];

function onlyRow({ action, payload: { properties } }: TestStep): CommandForm | undefined {
    const row: unknown = Array.isArray(properties) && properties.length === 1 && properties[0];
    return [READ, WRITE].includes(action) && isRecord(row) ? row : undefined;
}

export const HasNegativeVariants = (step: TestStep): boolean => onlyRow(step) !== undefined;

/** They carry no form, so that they are sent as they are built here. */
export function NegativeVariants(step: TestStep): TestStep[] {
    const base = onlyRow(step);
    if (!base) return [];
    const ending = (row: CommandForm) => `/${String(row.objectType)}/${String(row.objectInstance)}`;
    return VARIANTS.filter(({ readsOnly }) => !readsOnly || step.action === READ).map(({ title, errorCode, change }) => {
        const row = {
            ...base,
            ...('usePropertyArrayIndex' in base && { usePropertyArrayIndex: false }),
            propertyArrayIndex: undefined,
            ...change,
        };
        const key = step.payload.networkKey;
        const networkKey =
            typeof key === 'string' && key.endsWith(ending(base)) ? key.slice(0, -ending(base).length) + ending(row) : key;
        return PlainCopy({
            ...step,
            title: `${step.title}: ${title}`,
            payload: { ...step.payload, networkKey, properties: [row] },
            formParameters: undefined,
            expectation: { kind: 'error', errorCode },
        });
    });
}
