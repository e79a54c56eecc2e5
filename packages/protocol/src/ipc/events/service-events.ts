import { ExternalAgentId } from '../../model/agents/external-agents.ts';
import { z } from '../../util/schema.ts';
import { event } from './event.ts';

const signIn = { sessionId: z.string(), agentId: ExternalAgentId };

/** Connectors, model providers and external agent programs. */
export const serviceEvents = [
  /** One connector changed, or without an id any of them. */
  event('connector.changed', { id: z.string().optional() }),
  event('connector.connectionChanged', { id: z.string() }),
  event('models.changed', { providerId: z.string() }),
  event('external.changed', { agentId: ExternalAgentId }),
  event('external.progress', { agentId: ExternalAgentId, receivedBytes: z.number(), totalBytes: z.number() }),
  /** A piece of what the program's own sign-in prints. */
  event('external.signInOutput', { ...signIn, chunk: z.string() }),
  event('external.signInDone', { ...signIn, exitCode: z.number() }),
] as const;
