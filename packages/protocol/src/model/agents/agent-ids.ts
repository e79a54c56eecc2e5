import { randomId } from '../../util/random-id.ts';
import { z } from '../../util/schema.ts';

export const AgentId = z.string().regex(/^agt_[a-z0-9]+$/, 'id must look like agt_<random>');
export type AgentId = z.infer<typeof AgentId>;

export const newAgentId = (): AgentId => randomId('agt_');

/** The built-in assistant, which has no agent page of its own. */
export const ASSISTANT_ID = 'agt_assistant';
