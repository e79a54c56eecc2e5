/*
 * Sets up what a turn needs to run for real in a test: an engine and a thread store on the same
 * temporary folder, a local model server that gives the scripted replies, and a registry that
 * points the chosen provider at that server. `say` runs one turn with defaults that a test can
 * override, and the events of its turns gather in one list. Each workplace has a folder and a
 * server of its own, which last until `close` is called.
 */
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Engine } from '@corvelane/core/engine/engine';
import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import type { EngineClient } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import type { ToolSet } from 'ai';
import { startModelServer, type ModelServer, type Reply } from '../../../../../e2e/stand-ins/model-server.ts';
import type { RegistryInputs } from '../../models/lists/offered-models.ts';
import { BUILTIN_PROFILES } from '../../models/profiles.ts';
import { createRegistry, type ModelRegistry } from '../../models/registry.ts';
import { localClient } from '../../orchestrator/engine-client.ts';
import { ThreadStore } from '../../threads/store.ts';
import { INVALID_CALL_NAME, invalidCallTool } from '../../tools/invalid-call.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { agentRuntime } from '../run-agent.ts';
import type { AgentRunEvent } from '../run/run-events.ts';
import { standardParts } from '../standard-parts.ts';
import type { AgentTurnParams, TurnResult } from '../turn/turn-params.ts';
import type { TurnParts } from '../turn/turn-parts.ts';

export const SECRET_KEY = 'unlike-any-vendors-own';

const MODEL = { id: 'scripted', label: 'Scripted', contextWindow: 200_000, maxOutput: 64_000 };

/**
 * The persona is partial on its own, so a test can change one field of it and keep the other
 * defaults.
 */
type Wish = Partial<Omit<AgentTurnParams, 'persona'>> & { persona?: Partial<Persona> };

/** A real folder with an agent in it, and a scripted model behind a provider's address. */
export interface Workplace {
  readonly root: string;
  readonly models: ModelServer;
  readonly engine: Engine;
  readonly client: EngineClient;
  readonly store: ThreadStore;
  /**
   * One list for all turns started through `say`, in the order the events came. Nothing empties it
   * between turns.
   */
  readonly events: AgentRunEvent[];
  /**
   * The very object that the registry reads, so a test can change keys or models after opening.
   */
  readonly inputs: RegistryInputs;
  readonly registry: ModelRegistry;
  readonly runAgent: AgentRuntime['runAgent'];
  say(prompt: string, wish?: Wish): Promise<TurnResult>;
  close(): Promise<void>;
}

export async function openWorkplace({
  replies = [],
  tools = {},
  parts = {},
  provider = 'openai',
}: {
  replies?: readonly Reply[];
  tools?: ToolSet;
  parts?: Partial<TurnParts>;
  provider?: string;
} = {}): Promise<Workplace> {
  const root = mkdtempSync(join(tmpdir(), 'turns-'));
  const engine = await Engine.open(root, { userActor: { kind: 'user', id: 'ada', displayName: 'Ada' } });
  const models = await startModelServer({ replies });
  const inputs: RegistryInputs = {
    profiles: BUILTIN_PROFILES,
    keys: { [provider]: SECRET_KEY },
    baseUrls: { [provider]: models.baseUrl },
    discovered: {
      [provider]: [{ ...MODEL, pricing: { inMTok: 1, outMTok: 2 } }],
    },
  };
  // Passed as a function that answers the same object each time, which is what lets changes to
  // `inputs` reach the registry.
  const registry = createRegistry(() => inputs);
  const { memories, userActor } = engine;
  const client = localClient({ handlers: engineHandlers(engine), memories }, () => userActor);
  const store = new ThreadStore(root);
  const events: AgentRunEvent[] = [];
  // Tests of turns script the few tools they need. Those of the build itself come with `parts: standardParts`.
  const { runAgent } = agentRuntime({
    ...standardParts,
    // Stays the same whatever the clock says, so that requests to the model do not differ from one
    // moment to the next.
    timeSentence: () => '',
    // `tools` comes after the tool for invalid calls and may replace it. A `workspaceTools` given
    // in `parts` replaces this whole function, and `tools` then has no effect.
    workspaceTools: () => ({ [INVALID_CALL_NAME]: invalidCallTool, ...tools }),
    ...parts,
  });
  return {
    root,
    models,
    engine,
    client,
    store,
    events,
    inputs,
    registry,
    runAgent,
    // The persona is taken out of the wish and merged with the defaults; left in, the spread at
    // the end would replace the parsed one with a partial.
    say: (prompt, { persona, ...wish } = {}) =>
      runAgent({
        persona: Persona.parse({
          id: 'agt_scout',
          name: 'Scout',
          instructions: 'You are Scout.',
          path: 'team:Agents/Scout.md',
          ...persona,
        }),
        prompt,
        engine: client,
        store,
        registry,
        modelRef: `${provider}:scripted`,
        // A wish with its own `onEvent` replaces this one, and `events` then gets nothing from
        // that turn.
        onEvent: (event) => void events.push(event),
        ...wish,
      }),
    // The folder goes last, because the engine works in it until it has shut down.
    async close() {
      await models.close();
      await engine.shutdown();
      await rm(root, { recursive: true, force: true });
    },
  };
}
