import type { EngineClient, EngineEvent, Persona, ThreadMeta } from '@corvelane/protocol';
import type { Emitter, pluginFetch } from '@corvelane/storage';
import type { DispatchHandOff } from '../actions/hand-off.ts';
import type { ConnectorSetup } from '../connectors/connector-setup.ts';
import type { ModelRegistry } from '../models/registry.ts';
import type { ExternalAgentsHost } from '../programs/installed/host.ts';
import type { AgentRuntime } from '../runtime/agent-runtime.ts';
import type { FollowUpTimers, TurnProject } from '../runtime/turn/turn-params.ts';
import type { LoadedSkill } from '../skills/loaded-skill.ts';
import type { PluginSandbox } from '../skills/skill-mount.ts';
import type { ThreadStore } from '../threads/store.ts';

/** What a workspace gives to the turns of its agents. What is asked for by a function may differ from turn to turn. */
export interface OrchestratorServices {
  readonly runAgent: AgentRuntime['runAgent'];
  readonly events: Emitter<EngineEvent>;
  readonly client: EngineClient;
  readonly store: ThreadStore;
  readonly registry: () => ModelRegistry;
  /** Approves a web host for good, and answers all that are approved. */
  readonly approveDomain: (domain: string) => Promise<readonly string[]>;

  readonly skills: () => Promise<readonly LoadedSkill[]>;
  /** Those of all skills that a new run has. */
  readonly skillsForRun: (persona: Persona, prompt: string, skills: readonly LoadedSkill[]) => readonly LoadedSkill[];
  /** Those that the prompt names with a slash. */
  readonly invokedSkillKeys: (prompt: string, skills: readonly LoadedSkill[]) => readonly string[];

  readonly connectorsFor: (persona: Persona) => Promise<ConnectorSetup | null>;
  readonly externalAgents: () => ExternalAgentsHost | null;
  readonly pluginSandbox: PluginSandbox | null;
  readonly readUrlFetch: typeof pluginFetch | null;
  readonly dispatch: DispatchHandOff;
  readonly followUps: FollowUpTimers | null;
  readonly isReadOnlyTask?: (taskId: string) => Promise<boolean>;
  readonly approvalSecret: () => string | undefined;
  /** The cloud workspace that the folder follows. */
  readonly cloudWorkspaceId: () => string | null;
  /** Brings what other devices said into a conversation that goes on here. */
  readonly bringUpToDate?: (threadId: string) => Promise<void>;
}

/** Knows which conversations belong to a project. */
export interface ProjectConversations {
  readonly paramsForThread: (
    meta: ThreadMeta,
    persona: Persona,
    personas: readonly Persona[],
  ) => Promise<TurnProject | null>;
}
