/*
 * Holds the state behind one open object dialog and turns it into a save request. Once the page
 * has loaded the type descriptions, a watch builds the form; edits then go through Change, and
 * computeds derive rows, errors and the overall problem from it. Changes to the simulation ask for
 * a delayed preview, whose late answers are dropped. Save sends the form through the page, which
 * closes the dialog on success. The page, shared with the rest of the view, supplies the type
 * descriptions, the busy flag and the sending.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import type { RemoteSourceStatus } from '../../../Common/Records/Simulations';
import { useBrindorStore } from '../../stores/Brindor';
import { HasImpossibleDate } from './DateProblem';
import { IsEqual } from './Merging';
import { FormOfNewObject, FormOfObject, IsCommandable, ObjectRequest, ObjectRows, type ObjectForm } from './ObjectForm';
import { RemoteSimulationSources, SimulatedTypes, SourceKey, type SourceEntry } from './SimulationSources';
import type { Modal, VirtualDevicesPage } from './useVirtualDevices';
import {
    CheckEditable,
    CheckObjectValues,
    NamesSelf,
    ObjectKeyOf,
    ResizeStateText,
    SELF,
    ToEditable,
} from './VirtualObjectValues';

const NEW_OBJECT_TYPE = 'analog-value';
const PREVIEW_DELAY_MS = 200;

/** One showing of the dialog that adds an object or edits one. The form is filled once the types are known, and never again. */
export function useObjectDialog(page: VirtualDevicesPage, { device, object }: Extract<Modal, { name: 'object' }>) {
    const brindor = useBrindorStore();
    const form = shallowRef<ObjectForm>();
    const objectType = ref(object?.objectType ?? NEW_OBJECT_TYPE);
    const objectDescription = computed(() => page.objectTypes?.types[objectType.value]);
    const simulatedTypes = computed(() => page.objectTypes && SimulatedTypes(page.objectTypes));
    const isSimulated = (type: string) => !!page.objectTypes?.types[type]?.simulationFamily;
    let before: ObjectForm | undefined;

    // Set by Change alone, so filling the form or choosing another type doesn't count as a change.
    const isChanged = ref(false);

    // The form is a shallowRef: writing into it would wake nothing, so each edit puts a new object
    // in its place. The form must be filled by then.
    function Change(change: Partial<ObjectForm>): void {
        form.value = { ...form.value!, ...change };
        isChanged.value = true;
    }

    // Runs at once because the types may still be loaded from an earlier opening; otherwise it
    // waits for them. For a new object it runs again when another type is chosen and builds that
    // type's form afresh. Only an edited object gets a `before`, which later tells editing from
    // adding.
    watch(
        objectDescription,
        description => {
            if (!description) return;
            if (object) before = form.value = FormOfObject(object, description);
            else form.value = { ...FormOfNewObject(device, description, isSimulated), ...typedNames() };
        },
        { immediate: true },
    );

    /** They stay when another type is chosen. */
    function typedNames(): Partial<ObjectForm> {
        return form.value ? { name: form.value.name, description: form.value.description } : {};
    }

    /** State texts that a shorter Number_Of_States has cut off, for when it grows again. */
    const seenStateTexts: unknown[] = [];

    // A new state count also resizes the texts. With texts A, B, C and a count going from 3 to 2,
    // all three are remembered first. Going back to 3 overwrites the first two slots with the
    // current texts, while the third still holds C.
    function SetValue(name: string, value: unknown): void {
        const values = { ...form.value!.values, [name]: value };
        const texts = values['state-text'];
        if (name === 'number-of-states' && Array.isArray(texts)) {
            texts.forEach((text, index) => (seenStateTexts[index] = text));
            values['state-text'] = ResizeStateText(texts, value, seenStateTexts);
        }
        Change({ values });
    }

    // The name is taken out before it is added, so switching on twice leaves no duplicate.
    function SetWritable(name: string, on: boolean): void {
        const others = form.value!.writableProperties.filter(each => each !== name);
        Change({ writableProperties: on ? [...others, name] : others });
    }

    // A property that is already there is left alone, since adding it again would reset its value.
    // State texts start from as many states as the form has, or one if it has no count.
    function AddObjectProperty(name: string): void {
        const spec = objectDescription.value?.optional.find(each => each.name === name);
        const { values } = form.value!;
        if (!spec || name in values) return;
        const start = name === 'state-text' ? ResizeStateText([], values['number-of-states'] ?? 1) : spec.default;
        const context = { objectTypeValue: objectDescription.value?.objectTypeValue, objectInstance: 0 };
        Change({ values: { ...values, [name]: ToEditable(spec, start, context) } });
    }

    // The writable mark goes too, or the form would still list a property that it no longer has.
    function RemoveObjectProperty(name: string): void {
        const { [name]: _removed, ...values } = form.value!.values;
        Change({ values, writableProperties: form.value!.writableProperties.filter(each => each !== name) });
    }

    // On their own, so that a letter typed into the name leaves all that hangs on them as it is.
    const values = computed(() => form.value?.values ?? {});
    const objectInstance = computed(() => form.value?.objectInstance.trim() ?? '');
    const rows = computed(() => (objectDescription.value ? ObjectRows({ values: values.value }, objectDescription.value) : []));
    /** What a device already holds is its own affair: only what is changed here has to be right. */
    const changed = computed(() => rows.value.filter(({ name }) => !before || !IsEqual(values.value[name], before.values[name])));
    // Rows that are unchanged have no entry here, so they can't block saving. For a new object
    // there is no `before`, and each row is checked.
    const errors = computed(() =>
        Object.fromEntries(changed.value.map(spec => [spec.name, CheckEditable(spec, values.value[spec.name])])),
    );
    // An empty string lets Save go on, but it also stands for a form that isn't filled yet, which
    // Save tests separately. A problem found across the values takes precedence over the general
    // hint about marked ones.
    const objectProblem = computed(() => {
        if (!form.value) return '';
        if (objectInstance.value === '' && rows.value.some(({ name }) => NamesSelf(values.value[name])))
            return "Enter an Instance: a reference names this object, and it needs the object's instance.";
        const shown = Object.fromEntries(rows.value.map(({ name }) => [name, values.value[name]]));
        return (
            (changed.value.length > 0 && CheckObjectValues(objectType.value, shown)) ||
            (Object.values(errors.value).some(Boolean) || HasImpossibleDate(form.value.structure, before?.structure)
                ? 'Correct the values that are marked.'
                : '')
        );
    });

    const labelOf = (one: { objectType: string; objectInstance: number; name: string }) =>
        `${page.ObjectTypeLabel(one.objectType)} ${one.objectInstance} (${one.name})`;
    // The form holds the instance as text, so the number is turned into a string to compare: 3
    // matches "3".
    const structureObjects = computed(() =>
        device.objects
            .filter(one => one.objectType !== objectType.value || String(one.objectInstance) !== objectInstance.value)
            .map(one => ({
                objectType: one.objectType,
                objectTypeValue: one.objectTypeValue ?? -1,
                objectInstance: one.objectInstance,
                label: labelOf(one),
            })),
    );
    // The object itself goes by SELF and not by its type and instance, as both can still change
    // while the dialog is open.
    const referenceObjects = computed(() => [
        {
            key: SELF,
            label: `This object (${`${page.ObjectTypeLabel(objectType.value)} ${objectInstance.value}`.trim()})`,
        },
        ...structureObjects.value.map(one => ({ key: ObjectKeyOf(one.objectTypeValue, one.objectInstance), label: one.label })),
    ]);

    // Undefined until OpenSources has run; even an empty list then counts as loaded.
    const remoteSources = shallowRef<SourceEntry[]>();
    const localSources = computed(() =>
        brindor.virtualDevices.flatMap(({ id, name, objects }) =>
            objects.flatMap((one): SourceEntry[] => {
                // The edited object is recognised by its stored type and instance, not by what is
                // typed. For a new object nothing matches, so nothing is left out. Sources on this
                // device carry no device id.
                const isHere = id === device.id;
                const isItself = isHere && one.objectType === object?.objectType && one.objectInstance === object.objectInstance;
                if (isItself || !isSimulated(one.objectType)) return [];
                const source = {
                    ...(!isHere && { deviceId: id }),
                    objectType: one.objectType,
                    objectInstance: one.objectInstance,
                };
                return [{ ...source, value: SourceKey(source), label: `${isHere ? '' : `${name}: `}${labelOf(one)}` }];
            }),
        ),
    );
    const isFollowing = computed(() => {
        const algorithm = page.objectTypes?.algorithms.find(({ key }) => key === form.value?.simulation.algorithm);
        return !!algorithm?.parameters.some(({ kind }) => kind === 'object');
    });
    /** Only while they are needed: those of all virtual devices change with each of them. */
    const simulationSources = computed(() => (isFollowing.value ? [...localSources.value, ...(remoteSources.value ?? [])] : []));
    // The first call builds the list, and later calls keep it.
    const OpenSources = () => void (remoteSources.value ??= RemoteSimulationSources(simulatedTypes.value ?? new Map()));

    const preview = shallowRef<(number | null)[] | null>(null);
    const previewError = ref('');
    const previewRemote = shallowRef<RemoteSourceStatus[]>([]);
    // As text, the key is compared by content: an edit to the name rebuilds the form but leaves
    // the key equal, so no new preview is asked for. It is empty without an algorithm.
    const simulationPreviewKey = computed(() =>
        form.value?.simulation.algorithm
            ? JSON.stringify([objectType.value, form.value.simulation, form.value.values['number-of-states']])
            : '',
    );

    async function PreviewSimulation(key: string): Promise<void> {
        const { simulation, values } = form.value!;
        const answer = await page.Ask({
            action: 'previewSimulation',
            id: device.id,
            objectType: objectType.value,
            simulation,
            properties: { 'number-of-states': values['number-of-states'] },
        });
        // If the simulation changed while this request was under way, its answer belongs to an
        // older key and would overwrite the newer preview.
        if (key !== simulationPreviewKey.value) return;
        preview.value = (answer.ok && answer.preview) || null;
        previewError.value = answer.ok ? '' : answer.error || '';
        previewRemote.value = (answer.ok && answer.remoteSources) || [];
    }

    // Each new key cancels the pending request, so three changes 100 ms apart send one, 200 ms
    // after the last.
    let timer: ReturnType<typeof setTimeout> | undefined;
    watch(
        simulationPreviewKey,
        key => {
            clearTimeout(timer);
            if (key) timer = setTimeout(() => void PreviewSimulation(key), PREVIEW_DELAY_MS);
        },
        { immediate: true },
    );
    // Without this, a pending timer would still send its request after the dialog is gone.
    onScopeDispose(() => clearTimeout(timer));

    /** What Save sends now. */
    function request() {
        const description = objectDescription.value!;
        const latest = brindor.virtualDevices
            .find(({ id }) => id === device.id)
            ?.objects.find(one => one.objectType === object?.objectType && one.objectInstance === object.objectInstance);
        // `before` is the object as opened, `latest` as the store has it now, so the request can
        // take account of changes made meanwhile. If the object is no longer in the store,
        // `before` serves as both. A new object passes undefined.
        const editing = before && { before, latest: latest ? FormOfObject(latest, description) : before };
        return ObjectRequest(device.id, form.value!, description, editing);
    }

    // The busy test keeps a second click from sending again while a request waits.
    async function Save(): Promise<void> {
        if (form.value && !objectProblem.value && !page.busy) await page.SendAndClose(request());
    }

    // Not awaited: the result reaches the form through the watch above. On failure the form stays
    // empty and the page holds the error.
    void page.LoadObjectTypes();

    // Refs are unwrapped here, so callers read `dialog.form` without `.value`; destructuring the
    // result would lose that link.
    return reactive({
        form,
        isChanged,
        objectType,
        objectDescription,
        optional: computed(() => Object.keys(values.value)),
        isCommandable: computed(() => IsCommandable({ values: values.value })),
        errors,
        objectProblem,
        structureObjects,
        referenceObjects,
        simulationSources,
        hasAllSources: computed(() => remoteSources.value !== undefined),
        preview,
        previewError,
        previewRemote,
        Change,
        SetValue,
        SetWritable,
        AddObjectProperty,
        RemoveObjectProperty,
        OpenSources,
        request,
        Save,
    });
}
