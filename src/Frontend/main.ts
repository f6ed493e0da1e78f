import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { StartTooltips } from '../PageCommon/Kit';
import '../PageCommon/Kit/Kit.css';
import App from './App.vue';
import { DeclareCommandsDialog } from './Components/Commands';
import DialogGeneral from './Components/General/DialogGeneral.vue';
import { StartLogs } from './Components/Logs/StartLogs';
import { InstallMonitorList } from './Components/Monitor';
import { DeclareNetworkMap } from './Components/NetworkMap';
import type { Services } from './Layout/Services';
import { ReportApplicationError } from './Layout/ViewErrors';

// Areas declare their dialogs and hand in their services here, before the window is drawn.
const services: Services = { generalDialog: DialogGeneral, reports: true, eventNotifications: StartLogs() };
DeclareCommandsDialog();
services.monitorList = InstallMonitorList();
DeclareNetworkMap();

const app = createApp(App, { services });
app.config.errorHandler = (error, _, info) => ReportApplicationError(error, info);
StartTooltips();
app.use(createPinia()).mount('#app');
