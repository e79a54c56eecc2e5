// What the other parts of this package do for a turn. The turn knows them by this record alone.
import type { EngineClient, MemoryEntry, ThreadMessage } from '@corvelane/protocol';
import type { Tool, ToolSet } from 'ai';
import type { ConnectorTools, ConnectorToolsOptions } from '../../connectors/turn-connectors.ts';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import type { SandboxFetch, SkillMount } from '../../skills/skill-mount.ts';
import type { ToolContext } from '../../tools/context.ts';
import type { Rememberer } from '../../tools/memory/entries.ts';
import type { ToolSetOptions } from '../calls/tool-set-options.ts';

export interface TurnParts {
  /** Called for every attempt. Reading a web page and asking the person declare by themselves that they need approval. */
  readonly workspaceTools: (context: ToolContext, options: ToolSetOptions) => ToolSet;
  /** Those that the reader may see. */
  readonly readMemories: (engine: EngineClient, reader: Rememberer) => Promise<readonly MemoryEntry[]>;

  readonly withBuiltInSkills: (skills: readonly LoadedSkill[]) => readonly LoadedSkill[];
  /** Stands with the newest message alone: in the system prompt it would cost the provider's cache each time. */
  readonly timeSentence: () => string;
  /** Tells the model which skills the person invoked by name; empty for none. */
  readonly invocationLine: (skills: readonly LoadedSkill[]) => string;
  readonly skillSandboxTools: (skills: readonly LoadedSkill[], access: SkillAccess) => ToolSet;

  readonly connectorTools: (options: ConnectorToolsOptions) => Promise<ConnectorTools>;
  readonly loadToolsTool: (loadable: {
    definitions: ConnectorTools['definitions'];
    onLoad: (names: readonly string[]) => Promise<void>;
  }) => Tool;

  /** Notes on each message that makes an offer to the person that it does. */
  readonly markOffers: (messages: readonly ThreadMessage[]) => ThreadMessage[];
}

export interface SkillAccess {
  readonly context: ToolContext;
  readonly mounts: readonly SkillMount[];
  /** Whether scripts may change what is mounted: only where the agent itself may write. */
  readonly writable: boolean;
  /** The network of the one plugin that ships the skills, if it has any. */
  readonly fetch?: SandboxFetch | undefined;
  /** Aborts when the turn is over, and the sandbox with it. */
  readonly over?: AbortSignal | undefined;
}
