const heading = 'BACnet communication has stopped';
const advice = 'Nothing can be sent or received any more. Close the program and start it again.';

/** What the user is told when the process that speaks BACnet has ended: nothing but a new start brings it back. */
export const CLIENT_STOPPED = { heading, advice, text: `${heading}. ${advice}` };
