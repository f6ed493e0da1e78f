export { confirmedServices } from './Confirmed';
export { unconfirmedServices } from './Unconfirmed';
