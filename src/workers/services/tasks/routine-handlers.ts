/*
 * Lists, runs and switches the routines of agents. The persona's `routine.cloud` decides who does
 * the work: the registration in the cloud, or the scheduler and the switches of this device.
 */
import type { EngineHandlers } from '@corvelane/protocol';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { personaById } from '../agents/find-persona.ts';

/** The routines of agents, and which device runs what. */
export function routineHandlers(workspace: Workspace) {
  const { registrations, tasks } = workspace;
  const { scheduler, switches } = tasks;
  return {
    'routine.list': async () => ({ routines: await scheduler.routineStatuses() }),
    'routine.run': async ({ agentId }) => {
      // An agent that is not found is not refused here: it counts as not in the cloud, and its id
      // goes to the local scheduler.
      const persona = (await workspace.orchestrator.personas()).find(({ id }) => id === agentId);
      if (persona?.routine?.cloud) {
        // The cloud is only told to fire, so this answer has no `runId`, unlike the one for a run
        // on this device.
        await inCloud(() => registrations.fire({ kind: 'routine', subjectId: agentId }));
        return { ranOn: 'cloud' as const };
      }
      return { ranOn: 'device' as const, runId: await scheduler.runRoutineNow(agentId) };
    },
    'routine.setEnabled': async ({ agentId, enabled }) => {
      if ((await personaById(workspace, agentId)).routine?.cloud) {
        await inCloud(() => registrations.switch({ kind: 'routine', subjectId: agentId }, enabled));
        return {};
      }
      const subject = { kind: 'routine', id: agentId } as const;
      return enabled ? switches.switchOn(subject) : switches.switchOff(subject);
    },
    'hold.takeOver': ({ kind, subjectId }) => switches.takeOver({ kind, id: subjectId }),
  } satisfies Partial<EngineHandlers>;
}
