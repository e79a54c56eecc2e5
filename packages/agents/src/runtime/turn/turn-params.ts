// All that a turn starts with. The orchestrator and the sub-agent spawner build it; nothing on the way changes it.
import type {
  AgentRun,
  AttachmentUpload,
  EngineClient,
  FollowUp,
  Persona,
  ProjectRole,
  ReportHome,
  RunErrorKind,
  RunsOn,
  RunTrigger,
} from '@corvelane/protocol';
import type { pluginFetch } from '@corvelane/storage';
import type { LanguageModel } from 'ai';
import type { DispatchHandOff, ProjectDispatch } from '../../actions/hand-off.ts';
import type { ConnectorSetup } from '../../connectors/connector-setup.ts';
import type { ModelRegistry } from '../../models/registry.ts';
import type { ExternalAgentsHost } from '../../programs/installed/host.ts';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import type { PluginSandbox } from '../../skills/skill-mount.ts';
import type { ThreadStore } from '../../threads/store.ts';
import type { AgentRunEvent } from '../run/run-events.ts';

/** What whoever wants a turn says of it. */
export interface TurnRequest {
  readonly persona: Persona;
  /** The empty text continues the conversation. */
  readonly prompt: string;
  /** Absent: derived from the prompt. */
  readonly title?: string;
  /** Absent: a new conversation, named after its run. */
  readonly threadId?: string;
  /** A run to take up again, or the id that the caller wants for a new one. */
  readonly runId?: string;
  /** Absent: "chat". */
  readonly trigger?: RunTrigger;

  readonly attachments?: readonly AttachmentUpload[];
  /** Pages and files that the person mentioned. */
  readonly contextPaths?: readonly string[];
  /** The page open on screen. */
  readonly openPath?: string;
  readonly approvalDecisions?: readonly ApprovalDecision[];
  readonly continueFromTranscript?: boolean;

  /** The person's choice of model for the conversation. The empty text takes it back; absent keeps it. */
  readonly modelRef?: string;
  readonly connectorsOff?: readonly string[];
  readonly webOff?: boolean;
  /** Null: no folder limit, for this turn. Absent: as the conversation has it. */
  readonly scopeFolders?: readonly string[] | null;
  readonly readOnly?: boolean;
  readonly maxBudgetUsd?: number;

  /** Folders that were read before on behalf of this run. */
  readonly sources?: readonly string[];
  readonly project?: TurnProject;
  readonly taskId?: string;
  readonly subtaskId?: string;
  readonly occurrenceId?: string;
  readonly parentRunId?: string;
  readonly parentThreadId?: string;
  readonly spawnDepth?: number;
  readonly ancestorIds?: readonly string[];
  readonly reportHome?: ReportHome;
  readonly hidden?: boolean;
  readonly ranOn?: RunsOn;
  /** For the first run after a template was installed: where, and the paths it wrote. */
  readonly install?: { readonly folder: string; readonly wrote: readonly string[] };
  /** All agents of the workspace. */
  readonly personas?: readonly Persona[];
  readonly previousRuns?: ReadPreviousRuns;
  /** Lets a caller wait a failure out instead of ending the run. */
  readonly deferOn?: (kind: RunErrorKind) => boolean;
}

/** What the engine lends to every turn. */
export interface TurnServices {
  readonly engine: EngineClient;
  readonly store: ThreadStore;
  readonly registry: ModelRegistry;
  readonly workspaceModelRef?: string;
  /** The skills chosen for this run, all there are, and those that the person invoked by name. */
  readonly skills?: readonly LoadedSkill[];
  readonly availableSkills?: readonly LoadedSkill[];
  readonly invokedSkillKeys?: readonly string[];
  readonly connectors?: ConnectorSetup;
  readonly pluginSandbox?: PluginSandbox;
  readonly externalAgents?: ExternalAgentsHost;
  readonly dispatch?: DispatchHandOff;
  readonly followUps?: FollowUpTimers;
  /** Grows when the person approves a host during the turn. */
  readonly approvedDomains?: readonly string[];
  readonly onApproveDomain?: (domain: string) => Promise<void>;
  readonly readUrlFetch?: typeof pluginFetch;
  readonly monthBudgetUsd?: number;
  readonly cloudWorkspaceId?: string;
  /** Signs tool approvals, so that an edited transcript cannot grant one. */
  readonly approvalSecret?: string;
  /** Cancels the run; its reason reaches the run. */
  readonly signal?: AbortSignal;
  readonly onEvent?: (event: AgentRunEvent) => void;
}

export interface AgentTurnParams extends TurnRequest, TurnServices {
  /** Set for a throwaway copy of an agent, which works for another run. */
  readonly subagent?: boolean;
  /** Connector tools loaded from the start; a sub-agent has its parent's. */
  readonly loadedTools?: readonly string[];
  readonly spawnSubagent?: SpawnSubagent;
  /** Used in place of the registry's. */
  readonly model?: LanguageModel;
  /** Aborts when the turn is over, however it ended. What was started for it ends then. */
  readonly over?: AbortSignal;
}

export interface TurnResult {
  readonly run: AgentRun;
  readonly responseText: string;
  /** Why the attempt stopped, when the run is to be taken up later. */
  readonly deferred?: RunErrorKind;
}

/** The person's decision on a waiting question; `id` is that of the question. */
export interface ApprovalDecision {
  readonly id: string;
  readonly approved: boolean;
  readonly toolCallId?: string;
  readonly answer?: string;
  readonly reason?: string;
  readonly allowForChat?: boolean;
}

export interface TurnProject {
  readonly id: string;
  readonly folder: string;
  readonly role: ProjectRole;
  readonly trusted: boolean;
  /** What everybody who works for the project is told. */
  readonly context: string;
  readonly dispatch?: ProjectDispatch;
  readonly reviewOf?: { readonly threadId: string; readonly runId: string };
}

export type SpawnSubagent = (work: { title: string; prompt: string }) => Promise<string>;

/** Earlier runs of the same recurring work, the newest first, each with its whole final answer. */
export type ReadPreviousRuns = (which: {
  limit: number;
  query?: string;
  before?: string;
}) => Promise<{ at: string; text: string }[]>;

export interface FollowUpTimers {
  /** Whether it may wake plain conversations. */
  readonly conversations: boolean;
  set(followUp: FollowUp, runId: string): Promise<void>;
  /** Answers how many were pending. */
  cancel(of: { threadId: string; projectId?: string; runId: string }): Promise<number>;
}
