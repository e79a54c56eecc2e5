// What differs between the vendors' programs when one is run.
import type { PermissionOption, PromptResponse } from '@agentclientprotocol/sdk';
import type { RunErrorKind } from '@corvelane/protocol';
import type { Usage } from '@corvelane/protocol/model/agents/costs';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { ExternalAgentPaths } from '../installed/places.ts';
import type { AgentSpawn } from '../process/process.ts';

/** One of the tools that a turn offers, by the names that a program has for it. */
export interface FoundTool {
  readonly server: string;
  readonly tool: string;
}

/** A tool call as the program tells of it, be it news or a question. */
export interface ToolCallFrame {
  readonly toolCallId: string;
  readonly title?: string | null;
  readonly kind?: string | null;
  readonly rawInput?: unknown;
  readonly rawOutput?: unknown;
  readonly _meta?: Readonly<Record<string, unknown>> | null;
}

interface SpawnFacts {
  readonly executable: string;
  readonly adapterEntry?: string | null;
  readonly paths: ExternalAgentPaths;
  readonly nodeExecPath: string;
  readonly systemPrompt?: string;
}

interface SessionFacts {
  readonly systemPrompt: string;
  readonly maxSteps: number;
  readonly modelId?: string;
}

export interface FolderFacts {
  /** The folders that the turn may read, by their workspace paths. Absent: all of the workspace. */
  readonly spaces?: readonly string[] | undefined;
  readonly workspaceRoot: string;
  readonly paths: ExternalAgentPaths;
  readonly sessionKey: string;
}

export interface SessionFolders {
  readonly cwd: string;
  readonly additionalDirectories: string[];
  /** Removes what was made for the session alone, once its program has ended. */
  readonly dispose?: () => Promise<void>;
}

export type PermissionAnswer = 'allow' | 'refuse';

export interface ExternalVendor {
  readonly id: ExternalAgentId;
  readonly spawn: (facts: SpawnFacts) => AgentSpawn;
  readonly sessionMeta: (facts: SessionFacts) => Record<string, unknown> | null;
  readonly sessionFolders: (facts: FolderFacts) => Promise<SessionFolders>;
  /** The session's option that holds the model. */
  readonly modelConfigId: string;
  /** The reported cost is that of the whole session, not of the turn. */
  readonly costIsSessionTotal?: boolean;
  /** It stops when an edit is refused, and needs to be told once how files are changed here. */
  readonly retellsRefusedEdits?: boolean;
  readonly costFromResponse?: (answer: PromptResponse) => number | undefined;
  readonly usageFromResponse?: (answer: PromptResponse) => Usage | undefined;
  /** How many model calls the turn took. */
  readonly requestsFromResponse?: (answer: PromptResponse) => number | undefined;
  /** Fails when the program offers no such option. */
  readonly permissionOptionFor: (answer: PermissionAnswer, options: readonly PermissionOption[]) => string;
  /** Which of the turn's own servers a call is for. */
  readonly ownServerOf: (frame: ToolCallFrame, servers: ReadonlySet<string>) => string | null;
  /** What the program's own search for tools brought it; null for any other call. */
  readonly loadedToolsOf: (frame: ToolCallFrame, servers: ReadonlySet<string>) => FoundTool[] | null;
  readonly classify: (failure: unknown, stopReason?: string) => RunErrorKind | null;
  readonly failureDetail?: (failure: unknown) => string | null;
}
