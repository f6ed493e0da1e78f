/**
 * Titles the monitor list's settings dialog, under the shared `dialogs` node.
 */
export default {
    dialogs: { MonitorList: { EditSettings: { title: 'Monitor List Settings' } } },
};
