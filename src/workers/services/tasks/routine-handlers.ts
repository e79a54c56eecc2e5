import type { EngineHandlers } from '@corvelane/protocol';
import { cloudNotRunning } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { personaById } from '../agents/find-persona.ts';

/** The routines of agents, and which device runs what. */
export function routineHandlers(workspace: Workspace) {
  const { scheduler, switches } = workspace.tasks;
  return {
    'routine.list': async () => ({ routines: await scheduler.routineStatuses() }),
    'routine.run': async ({ agentId }) => {
      const persona = (await workspace.orchestrator.personas()).find(({ id }) => id === agentId);
      if (persona?.routine?.cloud) throw cloudNotRunning();
      return { ranOn: 'device' as const, runId: await scheduler.runRoutineNow(agentId) };
    },
    'routine.setEnabled': async ({ agentId, enabled }) => {
      if ((await personaById(workspace, agentId)).routine?.cloud) throw cloudNotRunning();
      const subject = { kind: 'routine', id: agentId } as const;
      return enabled ? switches.switchOn(subject) : switches.switchOff(subject);
    },
    'hold.takeOver': ({ kind, subjectId }) => switches.takeOver({ kind, id: subjectId }),
  } satisfies Partial<EngineHandlers>;
}
