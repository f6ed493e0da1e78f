/**
 * Holds the words behind the short keys of `commonPaths`, such as 'cancel': rename a key in both
 * places.
 */
export default {
    Frontend: {
        Common: {
            Actions: { Cancel: 'Cancel', Confirm: 'Confirm', Close: 'Close', More: 'More', Read: 'Read', Less: 'Less' },
            States: { Loading: 'Loading…', Error: 'Error', NotAvailable: 'Not available' },
        },
    },
};
