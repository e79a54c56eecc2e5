// What decides which tools a turn has, beside its agent and its context.
import type { OpenOffer, Persona, PersonaTools } from '@corvelane/protocol';
import type { Tool, ToolSet } from 'ai';
import type { DispatchHandOff, ProjectDispatch } from '../../actions/hand-off.ts';
import type { ResultSpill } from '../../context/result-caps.ts';
import type { ProviderProfile } from '../../models/profiles.ts';
import type { FollowUpTimers, ReadPreviousRuns, SpawnSubagent } from '../turn/turn-params.ts';

export interface ToolSetOptions {
  /** The tools of the skill sandbox; none without skills. */
  readonly skillTools?: ToolSet;
  readonly connectorTools?: ToolSet;
  /** Given while there are connector tools to load. */
  readonly loadTools?: Tool;
  /** For the search tool of the model's provider. */
  readonly profile?: ProviderProfile;
  readonly model: { readonly id: string; readonly vendor?: string | undefined };
  /** They win over the agent's own switches. */
  readonly toolFamilyOverrides: PersonaTools;
  /** Whether this is a sub-agent's own turn. */
  readonly subagent: boolean;
  /** Starts sub-agents and keeps their long answers; a sub-agent has none. */
  readonly subagents?: { readonly spawn: SpawnSubagent; readonly spill: ResultSpill };
  readonly personas?: readonly Persona[];
  readonly dispatch?: DispatchHandOff;
  readonly spawnDepth: number;
  /** Agent ids up the chain of hand-offs, this agent last. */
  readonly ancestorIds: readonly string[];
  /** For those who run a project, and not for those who do a piece of its work. */
  readonly project?: {
    readonly folder: string;
    readonly role: 'coordinator' | 'review';
    readonly dispatch?: ProjectDispatch | undefined;
  };
  readonly monthSpendUsd?: ReadonlyMap<string, number>;
  /** For a turn that may offer agents and skills. */
  readonly builder?: { readonly open: OpenOffer | null; readonly skillKeys: readonly string[] };
  readonly followUps?: {
    readonly timers: FollowUpTimers;
    readonly runId: string;
    readonly threadId: string;
    readonly projectId?: string | undefined;
  };
  readonly previousRuns?: ReadPreviousRuns;
}
