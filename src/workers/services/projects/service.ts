import { wallClock } from '@corvelane/orchestration/clock';
import { Projects } from '@corvelane/orchestration/projects/projects';
import type { Service } from '../../workspace/workspace.ts';
import { projectHandlers } from './handlers.ts';

export const projects: Service<Projects> = {
  // Nothing is waited for here: the scheduler's first look around is to know which projects are paused.
  start({ engine, orchestrator, person, tasks: { scheduler } }, ending) {
    const tasks = scheduler.tasks;
    const created = new Projects({ engine, orchestrator, scheduler, person, tasks, clock: wallClock });
    created.start();
    ending.add('the projects', () => created.stop());
    return created;
  },
  handlers: projectHandlers,
};
