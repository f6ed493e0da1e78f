/*
 * Ties one set of test sequences to the scope that creates it and shares it with the components
 * below by provide and inject. The list is loaded from and saved to TestSequenceFile, and what is
 * sent goes through the functions the caller hands in. An ancestor must call ProvideTestSequences
 * before a descendant asks for the sequences. The end of the scope and a change of network both
 * cancel a run through the same Stop.
 */
import { inject, onScopeDispose, provide, ref, type InjectionKey, type Ref } from 'vue';
import { ON_ANOTHER_NETWORK } from '../../../../Common/Tasks';
import { TestSequenceFile } from '../../../bridge';
import type { TestSequence } from '../../../Common/Commands';
import { useNetworkChange } from '../../../stores/Brindor';
import { useWarningOfLoss } from '../../../stores/DialogState';
import { NotificationsInstance } from '../../../stores/Notifications';
import { useTestSequences, type TestSequenceDependencies, type TestSequences } from './useTestSequences';

/** With the sequence that was last shown or added to. */
export type WindowSequences = TestSequences & { selectedId: Ref<string> };

const KEY: InjectionKey<WindowSequences> = Symbol('testSequences');

const storage = {
    load(): readonly unknown[] {
        const { sequences, problem } = TestSequenceFile.Load();
        if (problem)
            NotificationsInstance.push('test-sequences-unreadable', {
                type: 'warning',
                heading: 'The saved test sequences are missing',
                message: problem,
                isDismissable: true,
            });
        return sequences;
    },
    // The answer of Save has to be passed on: a false is what sets isUnsaved.
    save: (list: TestSequence[]) => TestSequenceFile.Save(list),
};

/** The commands window holds them, so that a run goes on while other pages are looked at and ends with the window. */
export function ProvideTestSequences(sending: Omit<TestSequenceDependencies, 'storage'>): TestSequences {
    const sequences = useTestSequences({ storage, ...sending });
    // Stop only raises a flag. The loop of the run sees it at its next look and then drops the
    // request it is waiting for.
    onScopeDispose(sequences.Stop);
    const nameOfRun = () => sequences.Find(sequences.run.sequenceId)?.name ?? '';
    useWarningOfLoss(() =>
        sequences.run.running
            ? `The test sequence ${nameOfRun()} is still running. Its other steps won't be sent, and what it has written stays.`
            : '',
    );
    // On another network the steps that are left would reach other devices.
    useNetworkChange(() => {
        // Without a run there is nothing to tell. Stop leaves sequenceId as it is, so the name can
        // still be found for the notice.
        if (!sequences.run.running) return;
        sequences.Stop();
        NotificationsInstance.push('test-sequence-stopped', {
            type: 'warning',
            heading: `The test sequence ${nameOfRun()} was stopped`,
            message: `No more of its steps are sent: ${ON_ANOTHER_NETWORK}`,
            isDismissable: true,
        });
    });
    // The spread copies references, so both objects share one list and one run. Only the provided
    // one has selectedId.
    provide(KEY, { ...sequences, selectedId: ref('') });
    return sequences;
}

export function useWindowSequences(): WindowSequences {
    const sequences = inject(KEY);
    if (!sequences) throw new Error('Test sequences are shown inside the commands window only.');
    return sequences;
}
