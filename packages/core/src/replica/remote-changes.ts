import { AsyncLocalStorage } from 'node:async_hooks';

const remote = new AsyncLocalStorage<boolean>();

/** Whether what happens now carries out a change of the cloud, and so is none of this device's own. */
export const isRemoteChange = (): boolean => remote.getStore() === true;

/** Whatever the engine announces from inside the work counts as the cloud's, however long the work takes. */
export const asRemoteChange = <T>(work: () => T): T => remote.run(true, work);
