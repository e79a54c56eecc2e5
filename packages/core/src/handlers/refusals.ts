/*
 * Makes handlers that refuse: each throws its own sentence under the shared code `not_available`
 * when it is called, not when it is made.
 */
import { RpcError } from '@corvelane/protocol';

/** Answers a method that needs a service which this connection does not have. */
export const unavailable = (sentence: string) => (): never => {
  throw new RpcError(sentence, 'not_available');
};

/**
 * Since these return `never`, each fits where a handler with any result is expected.
 */
export const noAgents = unavailable('agent runtime not available on this connection');
export const noTemplates = unavailable('templates are not available on this connection');
export const noCloudSync = unavailable('cloud sync not available on this connection');
export const noCloud = unavailable('the cloud is not available on this connection');
export const noPersonalFolder = unavailable('the personal folder is not available on this connection');
export const noLiveEditing = unavailable('live editing is not available on this connection');
