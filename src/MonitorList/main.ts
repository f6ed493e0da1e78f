/*
 * Starts the page: the error handler is set before mounting so that errors of the first render are
 * logged, and Pinia is installed before components need their stores.
 */
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { traceOf } from '../Common/Unknown';
import { RefuseStrayKeys, StartTooltips } from '../PageCommon/Kit';
import '../PageCommon/Kit/Kit.css';
import { Logger } from './global';
import MonitorListV2 from './MonitorListV2.vue';

const app = createApp(MonitorListV2);
app.config.errorHandler = (error, _, info) => Logger.error(`${info}: ${traceOf(error)}`);
StartTooltips();
RefuseStrayKeys();
app.use(createPinia()).mount('#app');
Logger.info('Monitor List Preload Script Loaded');
