import { createApp } from 'vue';
import { StartTooltips } from '../../src/PageCommon/Kit';
import '../../src/PageCommon/Kit/Kit.css';
import Sheet from './Sheet.vue';

StartTooltips();
createApp(Sheet).mount('#app');
