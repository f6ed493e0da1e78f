/*
 * Checks that the templates, the creatable types and the sample simulations yield objects the
 * editor would accept. `problemsOf` gathers the complaints about one object, so an empty list
 * means sound and a failure shows all of them at once. Each template is built anew and completed
 * with the required properties before it is checked.
 */
import { expect, it } from 'vitest';
import { DefaultProperties, FillRequiredProperties } from './Defaults';
import { CREATABLE_OBJECT_TYPES, DEVICE_TEMPLATES, FindDeviceTemplate, SampleSimulation } from './DeviceTemplates';
import { ObjectTypeName } from './Names';
import { CheckObject, CheckReferences } from './ObjectChecks';
import { ObjectsOf, PropertyNamesOf, WritablePropertiesOf, type ObjectEntry } from './ObjectDatabase';
import { EffectivePresentValue } from './ObjectState';
import { IsHostedObjectType } from './ObjectTypes';
import { IsEditable, PropertySpecFor } from './PropertySpecs';
import { CheckPropertyValue } from './ValueChecks';

/** What the object editor would refuse of it. */
function problemsOf(objectType: string, entry: ObjectEntry): (string | null)[] {
    // Properties that can't be edited are passed over here; CheckObject still sees the whole
    // entry.
    const values = PropertyNamesOf(entry)
        .filter(name => IsEditable(PropertySpecFor(objectType, name)))
        .map(name => CheckPropertyValue(objectType, name, entry[name]));
    // A name listed as writable without a property behind it counts as a problem, reported by that
    // name.
    const absent = WritablePropertiesOf(entry).filter(name => !(name in entry));
    return [...values.map(value => (value.ok ? null : value.error)), ...absent, CheckObject(objectType, entry)].filter(Boolean);
}

it.each(DEVICE_TEMPLATES.map(template => [template.key, template] as const))('%s holds only sound objects', (key, template) => {
    const objects = template.objects({ brindorInstance: null });
    const all = ObjectsOf(objects);
    expect(new Set(all.map(({ entry }) => entry['object-name'])).size).toBe(all.length);
    for (const { objectType, instance, entry } of all) {
        if (!IsHostedObjectType(objectType)) continue;
        // Templates may leave out required properties, so the object is completed in place before
        // it is judged.
        FillRequiredProperties(objectType, entry, Number(instance));
        // Looks among the template's own objects, so a reference to something the template doesn't
        // contain fails.
        const exists = (type: number, at: number) => objects[ObjectTypeName(type)]?.[at] !== undefined;
        expect.soft(problemsOf(objectType, entry), `${objectType} ${instance}`).toEqual([]);
        expect.soft(CheckReferences(objectType, Number(instance), entry, 1, exists)).toBeNull();
    }
    // Built before the first table is altered: an entry shared between two calls would carry
    // 'changed' into this one.
    const again = FindDeviceTemplate(key)!.objects({ brindorInstance: null });
    for (const { entry } of all) entry['object-name'] = 'changed';
    expect(JSON.stringify(again)).not.toContain('changed');
});

it('lets a new object of every type start sound, also without a request that sets anything', () => {
    for (const [objectType, { properties }] of Object.entries(CREATABLE_OBJECT_TYPES)) {
        // The type's own properties are spread last, so they win over the general defaults.
        const entry = { 'object-name': 'New', ...DefaultProperties(objectType, 3), ...properties() };
        expect.soft(problemsOf(objectType, entry), objectType).toEqual([]);
    }
});

it('commands the sample outputs at two priorities', () => {
    const objects = FindDeviceTemplate('writable-outputs')!.objects();
    const outputs = ['analog-output', 'binary-output', 'multi-state-output'];
    // One object for each type, hence lists of one. The value compared is the one that results
    // from the priority slots.
    expect(outputs.map(type => Object.values(objects[type]!).map(EffectivePresentValue))).toEqual([[7891.01], [1], [1]]);
});

it('gives a sample point its simulation back by type, instance and name', () => {
    expect(SampleSimulation('analog-input', '0', 'AnalogInput Bronze')).toMatchObject({ parameters: { step: 1.02 } });
    // A matching type and instance isn't enough: after a rename the point gets no sample
    // simulation back.
    expect(SampleSimulation('analog-input', '0', 'Renamed')).toBeNull();
    expect(SampleSimulation('analog-value', '102', 'AnalogValue Writable')).toBeNull();
    expect(SampleSimulation('analog-value', '1', undefined)).toBeNull();
});
