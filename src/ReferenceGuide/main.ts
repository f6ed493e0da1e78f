/*
 * Starts the guide's page: errors are routed to the bridge's logger, the reference store gets that
 * logger and its base address, and then the app is mounted. In a plain browser without the bridge,
 * logging does nothing.
 */
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { messageOf, traceOf } from '../Common/Unknown';
import { SetReferenceBaseUrl, SetReferenceLogger } from '../PageCommon/BACnetReference/Store';
import { StartTooltips } from '../PageCommon/Kit';
import '../PageCommon/Kit/Kit.css';
import { logger } from './Bridge';
import ReferenceGuideApp from './ReferenceGuideApp.vue';

window.addEventListener('error', ({ error, message }) => logger.error(`Reference Guide: ${error ? messageOf(error) : message}`));
window.addEventListener('unhandledrejection', ({ reason }) => logger.error(`Reference Guide: ${traceOf(reason)}`));

SetReferenceLogger(logger);
SetReferenceBaseUrl('.');

const app = createApp(ReferenceGuideApp);
// Set before mounting, so that errors in the first render are logged too.
app.config.errorHandler = (error, _, info) => logger.error(`Reference Guide: ${info}: ${traceOf(error)}`);
StartTooltips();
app.use(createPinia()).mount('#app');
