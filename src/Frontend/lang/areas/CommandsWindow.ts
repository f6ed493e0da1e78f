/**
 * Titles the command catalog; the monitor list area fills `dialogs` too.
 */
export default { dialogs: { BACnetCommandCatalog: { title: 'BACnet Commands' } } };
