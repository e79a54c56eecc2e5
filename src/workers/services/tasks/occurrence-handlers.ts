import { type EngineHandlers, OCCURRENCE_NOT_FOUND, RpcError } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

const notHere = (id: string): never => {
  throw new RpcError(`occurrence not found: ${id}`, OCCURRENCE_NOT_FOUND);
};

/** The runs of tasks, and what the person decides about them. */
export function occurrenceHandlers({ tasks: { scheduler, occurrences }, person }: Workspace) {
  return {
    'occurrence.list': async (which) => ({ occurrences: await occurrences.list(which), elsewhere: [] }),
    'task.verdict': async ({ occurrenceId, verdict, note }) => {
      if (verdict === 'approve') await scheduler.approve(occurrenceId, notHere);
      else if (verdict === 'changes') await scheduler.requestChanges(occurrenceId, note, notHere);
      else await scheduler.stopOccurrence(occurrenceId, notHere, person);
      return {};
    },
    'task.tickManual': async ({ occurrenceId }) => {
      await scheduler.tickOff(occurrenceId, notHere, person);
      return {};
    },
    'task.retry': async ({ occurrenceId }) => {
      await scheduler.retry(occurrenceId, notHere);
      return {};
    },
    'task.cancel': async ({ occurrenceId }) => {
      await scheduler.cancel(occurrenceId, notHere, person);
      return {};
    },
  } satisfies Partial<EngineHandlers>;
}
