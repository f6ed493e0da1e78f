import { createPinia } from 'pinia';
import { createApp } from 'vue';
import '../Common/DesignTokens.css';
import App from './App.vue';
import { EventNames, logger, MessageChannels } from './bridge';

MessageChannels.on(EventNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, () =>
    MessageChannels.send(EventNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT, { action: 'exit', reason: 'no-feedback-page' }),
);
MessageChannels.on(EventNames.EVENT_FRONTEND_APP_CLOSING, () => {
    logger.debug('frontend:AppClosing called, calling frontend:AppClosed');
    MessageChannels.send(EventNames.EVENT_FRONTEND_APP_CLOSED);
});

const app = createApp(App);
app.config.errorHandler = (error, _, info) => logger.error(error, { info });
app.use(createPinia()).mount('#app');
