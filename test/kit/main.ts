/*
 * Mounts the Sheet on #app after the kit's two page-wide starters.
 */
import { createApp } from 'vue';
import { RefuseStrayKeys, StartTooltips } from '../../src/PageCommon/Kit';
import '../../src/PageCommon/Kit/Kit.css';
import Sheet from './Sheet.vue';

StartTooltips();
RefuseStrayKeys();
createApp(Sheet).mount('#app');
