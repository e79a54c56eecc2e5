// What a project is up to: active, paused, or done once everything is ticked and nothing runs any more.
import { setTimeout as pause } from 'node:timers/promises';
import { type AgentRun, type DoneItemOp, folderPagePath, type Project, type ProjectStatus } from '@corvelane/protocol';
import { ProjectSettings } from '@corvelane/protocol/model/work/projects';
import { typedOver } from '@corvelane/protocol/util/typed-over';
import { inBackground } from '../background.ts';
import { editChecklist } from './checklist-edits.ts';
import { conversationsOf, isRunning } from './conversations.ts';
import { listen, stopListening } from './listening.ts';
import { nowOf, projectOf, type ProjectsState, tellOf } from './state.ts';

/** How long the last writes of cancelled runs are waited for before their folder goes. */
const LAST_WRITES_MS = 5_000;

export const pauseProject = (state: ProjectsState, id: string): Promise<void> =>
  state.locks.run(id, async () => {
    // First nothing new begins, then what runs ends.
    await setStatus(state, await projectOf(state, id), 'paused');
    await cancelRuns(state, id);
  });

export async function resumeProject(state: ProjectsState, id: string): Promise<void> {
  await state.locks.run(id, async () => {
    await setStatus(state, await projectOf(state, id), 'active');
    await settle(state, id);
  });
  await goOn(state, id);
}

/** With what it was told while it could not. */
const goOn = async (state: ProjectsState, id: string): Promise<void> =>
  inBackground(state.scheduler.wake((await projectOf(state, id)).threadId), 'a project could not go on');

/** Its conversations stay: they tell what it cost. */
export const deleteProject = (state: ProjectsState, id: string): Promise<void> =>
  state.locks.run(id, async () => {
    const { folder } = await projectOf(state, id);
    const { orchestrator, client, person } = state;
    stopListening(state, id);
    const runs = await cancelRuns(state, id);
    const ended = Promise.all(runs.map((run) => orchestrator.whenRunEnded(run.id)));
    await Promise.race([ended, pause(LAST_WRITES_MS, undefined, { ref: false })]);
    await client['folder.delete']({ path: folder, actor: person });
    tellOf(state, id);
  });

/** Of the settings count those that differ from what the person `began` with, if that is known. */
export async function updateProject(
  state: ProjectsState,
  id: string,
  settings: ProjectSettings,
  began?: ProjectSettings,
): Promise<void> {
  await state.locks.run(id, async () => {
    const { folder } = await projectOf(state, id);
    const change = (now: Project): Project => {
      const present = ProjectSettings.parse(now);
      const { coordinator, on, ...others } = typedOver(began ?? present, settings, present);
      return { ...now, ...others, coordinator, on: on?.length ? on : undefined };
    };
    const project = await state.store.updateProject(folder, change, state.person);
    await listen(state, project);
    tellOf(state, id);
  });
  // The cap may be higher now.
  await goOn(state, id);
}

async function setStatus(state: ProjectsState, project: Project, status: ProjectStatus): Promise<void> {
  await state.store.updateRecord(project.folder, (record) => ({ ...record, status }), state.person);
  await listen(state, { ...project, status });
  tellOf(state, project.id);
}

async function cancelRuns({ threads, orchestrator }: ProjectsState, id: string): Promise<AgentRun[]> {
  const live = (await conversationsOf(threads, id)).flatMap(({ runs }) =>
    runs.filter(({ status }) => status === 'running'),
  );
  for (const run of live) orchestrator.cancel(run.id);
  return live;
}

/** Call it under the project's lock whenever an item or a run changed. */
export async function settle(state: ProjectsState, id: string): Promise<void> {
  const { list, store, threads, completed, scheduler } = state;
  const project = await list.find(id);
  if (!project) return;
  const { items } = await store.readChecklist(project.folder);
  const isOpen = items.some(({ status }) => status === 'open');
  if (isOpen || items.length === 0) completed.delete(id);
  if (isOpen && project.status === 'done') return setStatus(state, project, 'active');
  if (isOpen || items.length === 0 || project.status !== 'active') return;
  if ((await conversationsOf(threads, id)).some(isRunning)) return;
  await setStatus(state, project, 'done');
  if (completed.has(id)) return;
  completed.add(id);
  const { name, folder, threadId } = project;
  const detail = `The project '${name}' is done.`;
  scheduler.raise(
    { event: 'project.finished', at: nowOf(state).toISOString(), path: folderPagePath(folder), detail },
    threadId,
  );
}

export async function editItems(state: ProjectsState, id: string, op: DoneItemOp): Promise<void> {
  const { folder } = await projectOf(state, id);
  await state.store.updateChecklist(folder, (checklist) => editChecklist(checklist, op), state.person);
  await state.locks.run(id, () => settle(state, id));
  tellOf(state, id);
}

/** A run that was just about to start when the person paused its project. What the person says still has an answer. */
export async function stopIfPaused(state: ProjectsState, { id, threadId, trigger, ...run }: AgentRun): Promise<void> {
  const { list, locks, threads, orchestrator } = state;
  const byItself = trigger === 'report' || trigger === 'project';
  const projectId = run.projectId ?? (byItself ? (await threads.readMeta(threadId))?.projectId : undefined);
  if (projectId === undefined) return;
  await locks.run(projectId, async () => {
    if ((await list.find(projectId))?.status === 'paused') orchestrator.cancel(id);
  });
}

/** New work for a project that was done. Others heard that it is, and need not hear it again for the same items. */
export const takeUpWork = (state: ProjectsState, id: string): Promise<void> =>
  state.locks.run(id, async () => {
    const project = await state.list.find(id);
    if (project?.status !== 'done') return;
    state.completed.add(id);
    await setStatus(state, project, 'active');
  });
