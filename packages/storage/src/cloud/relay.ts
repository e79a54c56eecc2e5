import { type CloudCredential, relayToken } from '@corvelane/protocol/model/cloud/cloud-requests';

const LOOPBACK = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/;

/**
 * What the relay of a workspace's live documents admits this device by. It is the session itself, so it goes over no
 * open line but one that stays on this computer.
 */
export function relayAccess(relayUrl: string, credential: CloudCredential): { url: string; token: string } {
  const { protocol, hostname } = new URL(relayUrl);
  if (protocol !== 'wss:' && !(protocol === 'ws:' && LOOPBACK.test(hostname))) {
    throw new Error(`The relay at ${hostname} is reached over an open line, which would tell others the session.`);
  }
  return { url: relayUrl, token: relayToken(credential) };
}
