/**
 * Words the end or failure of a scan and labels the reports button, under nodes shared with other
 * areas.
 */
export default {
    discover: {
        Messages: {
            Completed: 'Scan finished',
            Notifications: { Completed: 'Scan finished', SendFailed: "Scan couldn't send its Who-Is" },
        },
    },
    Frontend: { Components: { Notifications: { Reports: { GenerateReportsButton: 'Generate reports' } } } },
};
