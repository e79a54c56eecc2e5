// The task, routine or project behind an approval for the cloud: its page, its agents, and the mark by which devices leave it
// alone.
import { setRoutineCloud } from '@corvelane/agents/personas/pages';
import { ProjectStore } from '@corvelane/agents/tools/projects/store';
import { folderPagePath, type Persona, type Project, type RegistrationSubject, type Task } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Workspace } from '../../../workspace/workspace.ts';

interface CloudSubject {
  readonly path: string;
  /** Whoever runs it; null when no agent does. */
  readonly persona: Persona | null;
  /** With those of a task's steps. */
  readonly agents: readonly Persona[];
}

/**
 * Looks everything up afresh on each call and throws when the task, project or routine's agent is
 * gone. A task or project whose agent cannot be found still has a path, with null for the persona.
 */
export async function subjectOf(
  { orchestrator, client, tasks }: Workspace,
  { kind, subjectId }: RegistrationSubject,
): Promise<CloudSubject> {
  const personas = await orchestrator.personas();
  const agent = (id: string | undefined): Persona | null => personas.find((persona) => persona.id === id) ?? null;
  const runBy = (path: string, persona: Persona | null): CloudSubject => ({
    path,
    persona,
    agents: persona ? [persona] : [],
  });
  if (kind === 'routine') {
    const persona = agent(subjectId);
    if (!persona) throw new Error(`agent not found: ${subjectId}`);
    return runBy(persona.path, persona);
  }
  if (kind === 'project') {
    const project = await projectOf(new ProjectStore(client), subjectId);
    // A project without a coordinator is run by the assistant.
    return runBy(folderPagePath(project.folder), agent(project.coordinator ?? ASSISTANT_ID));
  }
  const all = await tasks.scheduler.tasks();
  const task = taskOf(all, subjectId);
  const steps = all.filter(({ id }) => task.subtasks.includes(id));
  // All personas come from the one list read above, so the set drops repeats by identity: a task
  // of agent A with steps by A and B gives A and B once each.
  const agents = new Set([task, ...steps].flatMap((part) => agent(part.agent) ?? []));
  return { path: task.path, persona: agent(task.agent), agents: [...agents] };
}

function taskOf(tasks: readonly Task[], id: string): Task {
  const task = tasks.find((one) => one.id === id);
  if (!task) throw new Error(`task not found: ${id}`);
  return task;
}

async function projectOf(store: ProjectStore, id: string): Promise<Project> {
  const project = await store.find(id);
  if (!project) throw new Error(`project not found: ${id}`);
  return project;
}

/** Answers whether that changed anything. */
export async function markCloud(workspace: Workspace, subject: RegistrationSubject, cloud: boolean): Promise<boolean> {
  const { engine, person, tasks, client } = workspace;
  const { kind, subjectId } = subject;
  if (kind === 'project') {
    const store = new ProjectStore(client);
    const project = await projectOf(store, subjectId);
    // A missing mark counts as false, so unmarking a project that never had one writes nothing.
    if ((project.cloud ?? false) === cloud) return false;
    // Stored as true or left undefined, never as false.
    const marked = cloud || undefined;
    await store.updateRecord(project.folder, (record) => ({ ...record, cloud: marked }), person);
    return true;
  }
  let path: string;
  if (kind === 'task') {
    const task = taskOf(await tasks.scheduler.tasks(), subjectId);
    if ((task.cloud ?? false) === cloud) return false;
    ({ path } = task);
    // Null takes the key out of the frontmatter, so an unmarked page has no cloud line at all.
    await engine.pagePatchFrontmatter(path, { cloud: cloud || null }, person);
    tasks.scheduler.pagesChanged();
  } else {
    ({ path } = await subjectOf(workspace, subject));
    const { markdown } = await engine.pageRead(path);
    // Text that comes out the same means that the routine already stands as asked.
    if (setRoutineCloud(markdown, cloud) === markdown) return false;
    // Applied anew to the text at the time of writing, since the page may have changed after it
    // was read above.
    await engine.pageChange(path, (current) => setRoutineCloud(current, cloud), person);
  }
  // For tasks and routines only; a project has returned by now.
  engine.events.emit({ type: 'tree.changed', paths: [path] });
  return true;
}
