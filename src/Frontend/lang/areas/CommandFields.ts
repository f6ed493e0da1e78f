/** What the switches of the command pages say in each state, where "On" and "Off" would leave it open. */
export default {
    commandFields: {
        toggleLabels: {
            issueConfirmedNotifications: { on: 'Confirmed', off: 'Unconfirmed' },
            usePropertyArrayIndex: { on: 'One element', off: 'Whole property' },
            useSystemTime: { on: "This computer's clock", off: 'Typed date and time' },
            useTimeDuration: { on: 'Limited', off: 'No time limit' },
            useNetworkNumber: { on: 'One network', off: 'All networks' },
            useObjectIdentifier: { on: 'One object', off: 'Every life safety object' },
            cancelSubscription: { on: 'Cancel', off: 'Subscribe' },
        },
    },
};
