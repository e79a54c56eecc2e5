import type { UpgradeRequest } from '../origin/origin-access.ts';

/** A message that brings a port: the window's socket travels beside it, and the child finishes its handshake. */
export interface PortEnvelope {
  corvelanePort: { request: UpgradeRequest; head: Uint8Array };
  message: unknown;
}

export function isPortEnvelope(value: unknown): value is PortEnvelope {
  return typeof value === 'object' && value !== null && 'corvelanePort' in value;
}
