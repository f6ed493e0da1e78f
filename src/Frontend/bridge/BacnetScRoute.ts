import { Ask } from './Host';

/** By which of the computer's adapters a hub will be reached. */
export const BacnetScRoute = {
    resolve: (hubUri: string, adapterName = '') => Ask('ResolveRouteToHub', { hubUri, adapterName }),
};
