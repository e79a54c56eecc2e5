// Starts a turn on a model that never answers, for a test that kills this process in the middle.
import type { EngineClient } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { BUILTIN_PROFILES } from '../../models/profiles.ts';
import { createRegistry } from '../../models/registry.ts';
import { ThreadStore } from '../../threads/store.ts';
import { agentRuntime } from '../run-agent.ts';
import { standardParts } from '../standard-parts.ts';

/**
 * The folder of the thread store comes first, then the address that takes the place of OpenAI's.
 */
const [root = '', baseUrl = ''] = process.argv.slice(2);
/**
 * Has just these two calls, both with empty answers. The cast hides that from the type checker, so
 * a turn that comes to need another engine method needs it added here.
 */
const engine = {
  'project.pages': async () => ({ pages: [] }),
  'memory.list': async () => ({ memories: [], folder: '' }),
} as unknown as EngineClient;
// The thread id is fixed, so the conversation can be looked up after the process is gone.
await agentRuntime(standardParts).runAgent({
  persona: Persona.parse({ id: 'agt_scout', name: 'Scout', instructions: '', path: 'team:Agents/Scout.md' }),
  prompt: 'Think it over',
  threadId: 'doomed',
  engine,
  store: new ThreadStore(root),
  registry: createRegistry(() => ({
    profiles: BUILTIN_PROFILES,
    keys: { openai: 'k' },
    baseUrls: { openai: baseUrl },
  })),
  modelRef: 'openai:scripted',
});
