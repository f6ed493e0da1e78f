import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { SetReferenceLogger } from '../PageCommon/BACnetReference/Store';
import { RefuseStrayKeys, StartTooltips } from '../PageCommon/Kit';
import '../PageCommon/Kit/Kit.css';
import App from './App.vue';
import { logger } from './bridge';
import { DeclareCommandsDialog } from './Components/Commands';
import { StartLogs } from './Components/Logs/StartLogs';
import { DeclareMonitorSettings } from './Components/Monitor';
import { DeclareNetworkMap } from './Components/NetworkMap';
import { ReportApplicationError } from './Layout/ViewErrors';

// Areas declare their dialogs here, before the window is drawn.
StartLogs();
DeclareCommandsDialog();
DeclareMonitorSettings();
DeclareNetworkMap();

SetReferenceLogger(logger);

const app = createApp(App);
app.config.errorHandler = (error, _, info) => ReportApplicationError(error, info);
StartTooltips();
RefuseStrayKeys();
app.use(createPinia()).mount('#app');

// Fonts that only dialogs use: one that comes with its dialog has the whole window laid out twice.
const fonts = getComputedStyle(document.documentElement);
void document.fonts.load(`italic 1em ${fonts.getPropertyValue('--font-text')}`);
void document.fonts.load(`1em ${fonts.getPropertyValue('--font-code')}`);
