import { openRecord, ownEntry, record, z } from '../../util/schema.ts';
import { Usage } from '../agents/costs.ts';
import { CostStatus, ProjectRole, RunsOn } from '../vocabulary.ts';

/** A "stopped" run ended at a limit; its reply so far stays in the thread. */
export const AgentRunStatus = z.enum(['running', 'succeeded', 'stopped', 'failed', 'cancelled']);
export type AgentRunStatus = z.infer<typeof AgentRunStatus>;

/** Why a run failed or stopped. */
export const RunErrorKind = z.enum([
  'auth_missing',
  'auth_expired',
  'rate_limited',
  'plan_limit',
  'context_exceeded',
  'budget_exceeded',
  'provider_spend_cap',
  'step_limit',
  'tool_loop',
  'transport',
  'timeout',
  'model_unavailable',
  'agent_missing',
  'agent_session_lost',
  'interrupted',
  'unknown',
]);
export type RunErrorKind = z.infer<typeof RunErrorKind>;

export const RunTrigger = z.enum([
  'chat',
  'install',
  'task',
  'routine',
  'event',
  'agent',
  'report',
  'subagent',
  'project',
]);
export type RunTrigger = z.infer<typeof RunTrigger>;

const count = z.int().min(0);

/** How a run's input tokens divide by origin. */
export const InputBreakdown = record({
  input: count,
  requests: z.int().min(1).optional(),
  /** "wire" was measured on requests we sent; "handed" estimates the context we gave an external program. */
  basis: z.enum(['wire', 'handed']),
  cacheRead: count,
  systemPrompt: count,
  workspaceTools: count,
  skills: count,
  memory: count,
  catalog: count,
  loadedTools: z.array(record({ connector: z.string(), tools: count, tokens: count })),
  digest: count,
  conversation: count,
  summaryCall: count,
});
export type InputBreakdown = z.infer<typeof InputBreakdown>;

/** The budget of the person that ended a run. A budget of 0 is allowed, and stops every run. */
export const RunBudgetStop = record({ scope: z.enum(['run', 'month']), limitUsd: z.number().min(0) });
export type RunBudgetStop = z.infer<typeof RunBudgetStop>;

/** One agent turn within a thread. */
export const AgentRun = openRecord({
  id: z.string(),
  agentId: z.string(),
  trigger: RunTrigger,
  status: AgentRunStatus,
  startedAt: z.string(),
  endedAt: z.string().optional(),
  costUsd: z.number().min(0).default(0),
  costStatus: CostStatus.default('estimated'),
  usage: Usage.optional(),
  inputBreakdown: InputBreakdown.optional(),
  /** Workspace paths it changed. */
  touchedPages: z.array(z.string()).default([]),
  /** Folders it read; what it writes or hands off stays closed to whoever may not read all of them. */
  sources: z.array(z.string()).optional(),
  errorMessage: z.string().optional(),
  /** A `RunErrorKind` when we wrote it; another writer may know further kinds. */
  errorKind: z.string().optional(),
  /** Absent when the provider refused for lack of funds. */
  budgetStop: RunBudgetStop.optional(),
  title: z.string().default(''),
  threadId: z.string(),
  modelRef: z.string().optional(),
  /** The model asked for, when it was unavailable and `modelRef` names its substitute. */
  modelWanted: z.string().optional(),
  taskId: z.string().optional(),
  subtaskId: z.string().optional(),
  occurrenceId: z.string().optional(),
  projectId: z.string().optional(),
  projectRole: ProjectRole.optional(),
  /** The run that handed it its work. */
  parentRunId: z.string().optional(),
  spawnDepth: count.optional(),
  /** Sentences about problems the run survived. */
  warnings: z.array(z.string()).optional(),
  /** Names of connectors whose sign-in ran out during the run. */
  needsReconnect: z.array(z.string()).optional(),
  /** Absent: on the device that holds the thread. */
  ranOn: RunsOn.optional(),
  /** The folder that it ran in, where several follow one workspace. That one tells of its end. */
  replicaId: z.string().optional(),
  /** When the person removed this ended run from the Inbox. */
  dismissedAt: z.string().optional(),
});
export type AgentRun = z.infer<typeof AgentRun>;

const STOPPED_REASONS: Readonly<Record<string, string>> = {
  budget_exceeded: 'stopped at its budget cap',
  step_limit: 'stopped at its step limit',
  tool_loop: 'stopped after repeating one tool call',
};

/** Completes a sentence whose subject is the run or its agent. */
export function stoppedReason(errorKind = ''): string {
  return ownEntry(STOPPED_REASONS, errorKind) ?? 'stopped at a limit';
}
