import type { Ending } from '@corvelane/shared/ending';
import type { Workspace } from '../../workspace/workspace.ts';
import type { Tasks } from './service.ts';

/** With an agent goes its routine, which nobody could switch off any more, neither here nor in the cloud. */
export function endDeletedRoutines(
  workspace: Workspace,
  ending: Ending,
  { scheduler, switches }: Pick<Tasks, 'scheduler' | 'switches'>,
): void {
  const stop = workspace.engine.operations.on((operation) => {
    if (operation.kind !== 'deleted') return;
    for (const { id: subjectId, name } of scheduler.lastKnownAgents(operation.path)) {
      const ended = Promise.all([
        switches.setRoutine(subjectId, false),
        workspace.registrations.letGo({ kind: 'routine', subjectId }),
      ]);
      ended.catch((error: unknown) => console.error(`the routine of ${name} could not be ended`, error));
    }
  });
  ending.add('the end of deleted routines', stop);
}
