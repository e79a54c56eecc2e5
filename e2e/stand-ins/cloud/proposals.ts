// Changes of pages that a cloud run proposed. The cloud carries out what the person decides about them.
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import { randomId } from '@corvelane/protocol/util/random-id';
import { findAt, textOf, write } from './content.ts';
import type { CloudRun } from './runs.ts';
import type { Cloud, Workspace } from './state.ts';
import type { Thread } from './threads.ts';

/** Devices show what lies in "Data" as the workspace itself. */
const publicPath = (path: string): string => path.replace(/^Data\//, '');

export function proposeChange({ clock }: Cloud, run: CloudRun, path: string, after: string): void {
  const page = findAt(run.workspace, path);
  const [at, id] = [clock.instant(), randomId('chg_')];
  run.thread.checkpoints.set(id, {
    id,
    pagePath: publicPath(path),
    actor: run.actor,
    status: 'pending',
    startedAt: at,
    endedAt: at,
    before: page ? textOf(page) : '',
    after,
    runId: run.id,
    threadId: run.thread.meta.id,
    intent: 'write',
    ...(page && { resourceId: page.id }),
  });
}

/** Writes it as the agent, unless the page has changed since; then it goes on waiting and says why. */
export async function applyChange(cloud: Cloud, workspace: Workspace, thread: Thread, change: Checkpoint) {
  const path = `Data/${change.pagePath}`;
  const page = findAt(workspace, path);
  if ((page ? textOf(page) : '') !== change.before) {
    thread.checkpoints.set(change.id, { ...change, refused: 'file_changed' });
    return;
  }
  await write(cloud, workspace, { path, content: change.after, actor: change.actor });
  thread.checkpoints.set(change.id, { ...change, status: 'applied', endedAt: cloud.clock.instant() });
}
