/** Of this layer. It goes up when what the services are sent or answer changes. */
export const libraryVersion = '1.0.0';
