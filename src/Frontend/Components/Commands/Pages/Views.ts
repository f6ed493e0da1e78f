import { defineAsyncComponent, h, type AsyncComponentLoader, type Component } from 'vue';
import { KitCallout } from '../../../../PageCommon/Kit';
import WritePropertyMulti from './WritePropertyMulti.vue';

const LoadFailure = () => h(KitCallout, { tone: 'danger' }, () => 'This page could not be loaded. Restart the program.');
const lazy = (loader: AsyncComponentLoader) => defineAsyncComponent({ loader, errorComponent: LoadFailure });

/** The pages with a view of their own, by `customPageComponent`. Each is loaded when it is first shown, but for the write page: the window may open on its Value. */
export const PAGE_VIEWS: Partial<Record<string, Component>> = {
    ReadPropertyMulti: lazy(() => import('./ReadPropertyMulti.vue')),
    WritePropertyMulti,
    BackupRestoreProcedure: lazy(() => import('./BackupRestoreProcedure.vue')),
    SCCertificateProcedure: lazy(() => import('./SCCertificateProcedure.vue')),
    CovSubscriptions: lazy(() => import('./CovSubscriptions.vue')),
    TestSequences: lazy(() => import('./TestSequences.vue')),
};
