/**
 * Words the property list, the device and object summaries and auto refresh. `NotAvailable` here
 * is a text of its own: the short key 'notAvailable' leads to the one under
 * `Frontend.Common.States`, so changing either leaves the other as it is.
 */
export default {
    Frontend: {
        Components: {
            PropertyList: {
                PropertyWindow: {
                    EmptyPropertyList: 'Nothing has been read yet',
                    ClickDeviceOrObject: 'Select a device or an object in the tree to see its properties.',
                    EndOfList: 'End of the list',
                },
            },
            DeviceSummary: { DeviceName: 'Device Name', NpduDADR: 'Address (DADR)' },
            ObjectSummary: { ObjectNotYetDiscovered: 'Object not yet discovered', NotAvailable: 'Not Available' },
            Refresh: { AutoRefresh: { Label: 'Auto refresh', Title: 'Read this object again and again while it is selected' } },
        },
        Time: { LastUpdated: { Now: 'now' } },
    },
};
