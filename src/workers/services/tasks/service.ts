import type { DispatchHandOff } from '@corvelane/agents/actions/hand-off';
import type { FollowUpTimers } from '@corvelane/agents/runtime/turn/turn-params';
import type { Service } from '../../workspace/workspace.ts';

export interface Tasks {
  /** Null where there are no tasks to hand work to. */
  readonly dispatch: DispatchHandOff | null;
  readonly followUps: FollowUpTimers | null;
}

/** This build has no tasks and no schedules. */
export const tasks: Service<Tasks> = {
  start: () => ({ dispatch: null, followUps: null }),
  handlers: () => ({
    'task.list': () => ({ tasks: [], orphans: [] }),
    'task.listTemplates': () => ({ templates: [] }),
    'routine.list': () => ({ routines: [] }),
    'occurrence.list': () => ({ occurrences: [], elsewhere: [] }),
  }),
};
