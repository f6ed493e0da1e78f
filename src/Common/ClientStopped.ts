/** What the user is told when the process that speaks BACnet has ended: nothing but a new start brings it back. */
export const CLIENT_STOPPED = {
    heading: 'BACnet communication has stopped',
    advice: 'Nothing can be sent or received any more. Close the program and start it again.',
};
