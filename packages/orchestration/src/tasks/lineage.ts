// Work that an agent handed on knows where it came from, so that its result finds the way back.
import type { Occurrence, ReportHome, Task, ThreadMeta } from '@corvelane/protocol';

/** The conversation and run that handed work on. */
export interface Origin {
  /** Empty when a person approved the work later. */
  readonly runId: string;
  readonly threadId: string;
  readonly spawnDepth: number;
  readonly ancestorIds: readonly string[];
  readonly modelRef?: string | undefined;
}

/** What the first run of handed-on work carries into its conversation. */
export interface Lineage {
  readonly parentThreadId: string;
  readonly parentRunId: string;
  readonly spawnDepth: number;
  readonly ancestorIds: readonly string[];
  readonly modelRef?: string;
  readonly reportHome?: ReportHome;
}

/** Where the page of a task says that it reports to. */
export function reportOrigin(task: Task): Origin | null {
  if (!task.reportTo) return null;
  return {
    threadId: task.reportTo,
    runId: task.reportRun ?? '',
    spawnDepth: task.reportDepth ?? 0,
    ancestorIds: task.reportAncestors ?? [],
    ...(task.reportModel && { modelRef: task.reportModel }),
  };
}

/** Work that repeats reports only when it goes wrong. */
export const withLineage = (occurrence: Occurrence, origin: Origin): Occurrence => ({
  ...occurrence,
  parentThreadId: origin.threadId,
  parentRunId: origin.runId,
  spawnDepth: origin.spawnDepth + 1,
  ancestorIds: [...origin.ancestorIds],
  ...(origin.modelRef && { modelRef: origin.modelRef }),
  reportHome: occurrence.trigger === 'cron' ? 'failures' : 'always',
});

export function lineageOf({ parentThreadId, parentRunId, ...rest }: Occurrence): Lineage | null {
  if (parentThreadId === undefined || parentRunId === undefined) return null;
  const { spawnDepth = 0, ancestorIds = [], modelRef, reportHome } = rest;
  return {
    parentThreadId,
    parentRunId,
    spawnDepth,
    ancestorIds,
    ...(modelRef && { modelRef }),
    ...(reportHome && { reportHome }),
  };
}

/** What a second try in a fresh conversation takes over from the first, the choice of model included. */
export function carriedLineage(meta: ThreadMeta | null): Lineage | null {
  if (!meta?.parentThreadId || meta.parentRunId === undefined) return null;
  const { parentThreadId, parentRunId, spawnDepth = 0, ancestorIds = [], runModelRef, reportHome } = meta;
  return {
    parentThreadId,
    parentRunId,
    spawnDepth,
    ancestorIds,
    ...(runModelRef && { modelRef: runModelRef }),
    ...(reportHome && { reportHome }),
  };
}
