/** Said by the diagnostics page, and by the client at a connect that ends so. */
export const RX_NO_TOKEN = {
    title: 'Traffic seen but token not owned',
    message: 'This station sees bus traffic but has not taken token ownership yet.',
    action: 'Wait for token rotation; if persistent, check local MAC address and Max Manager settings.',
} as const;
