/**
 * Explains the settings, the cloud upload, the statistics and the about page, all below
 * `help.fields`, where the connect area adds its own entry; the table merges both. The texts quote
 * behaviour that is coded elsewhere, so they have to change with it. For `maxRecordCount` that is
 * the activity log store: it clamps to 1 and 10000, so 20000 becomes 10000, and it drops the
 * oldest first. A log of 100 messages that is set to 40 loses its oldest 60.
 */
export default {
    help: {
        fields: {
            settings: {
                discoveryTimeout:
                    'How long a scan waits for devices to answer its Who-Is. Raise it for large sites and for devices behind slow routers.',
                apduTimeout:
                    'How long the Brindor waits for the reply to a request before it counts as unanswered. A change is in force a few seconds after this dialog is closed.',
                pollingRate: 'How often auto refresh reads the selected device or object again. 0 leaves it at its default.',
                deviceHealthPollIntervalS: 'How often each device in the tree is asked for its System Status.',
                discoverAtLaunch: 'Scans for devices once, after the first connection. It takes effect at the next start.',
                maxRecordCount:
                    'How many messages the Activity Log keeps, from 1 to 10000. With a smaller number the oldest are dropped as the settings close.',
            },
            pushToCloud: {
                enabled:
                    'Sends the points that you have chosen in the monitor list to the selected site every 10 seconds. Their values are read only while the monitor list window is open.',
            },
            stats: {
                messageTypeTotals: 'APDUs sent and received since the Brindor started, on every transport.',
                deviceTraffic:
                    'For a device, the reads sent to it and all APDUs received from it. For a router or a broadcast address, the Who-Is requests sent there.',
            },
            about: {
                aboutThisApplication: 'Copy these details into a support request: they say exactly which build you are running.',
                checkForUpdates:
                    'Asks Quorvane for the newest version. Nothing is downloaded or installed: you get a link to the new version.',
            },
        },
    },
};
