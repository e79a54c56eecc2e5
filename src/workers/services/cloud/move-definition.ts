/*
 * Moves an agent, skill or connector between the workspace and the person's own folder. All
 * refusals come before the rename, so a refused move leaves everything where it was. After an
 * agent has moved, the repeating tasks that use it are switched off with a reason, and their
 * number is returned.
 */
import { isTemplate } from '@corvelane/orchestration/tasks/task-pages';
import {
  AGENT_RUNNING,
  agentsDirOf,
  type DefinitionScope,
  integrationsDirOf,
  isAgentPath,
  isIntegrationPath,
  NAME_TAKEN,
  nameAt,
  NOT_FOUND,
  PERMISSION_DENIED,
  type Persona,
  RpcError,
  scopeOfPath,
  skillFolderKey,
  skillsDirOf,
  type Task,
} from '@corvelane/protocol';
import { INVALID_PATH } from '@corvelane/protocol/ipc/refusal-codes';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import { cloudWorkspacesApi } from '@corvelane/storage/cloud/account-api';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { cloudScope } from './scope.ts';

/** Between the workspace and the person's own folder. Memory, sign-ins and approvals stay where they are. */
export async function moveDefinition(
  workspace: Workspace,
  path: string,
  to: DefinitionScope,
): Promise<{ path: string; pausedTasks: number }> {
  const { engine, person } = workspace;
  const from = scopeOfPath(path);
  if (!from || from === to) throw new RpcError(`${path} is not a definition that can move there`, INVALID_PATH);
  // Also refuses paths that are no definition, before anything on disk or in the cloud is asked.
  const target = placeIn(to, path);
  const isSkill = skillFolderKey(path) !== undefined;
  // A skill moves as a whole folder, so a single file that stands among the skills is refused.
  if (isSkill && !(await engine.files.stat(path)).directory) throw notADefinition(path);
  if (to === 'workspace') await mustMayWrite(workspace);
  // Must be looked up before the rename, since it is found by its old path; its id and name are
  // needed afterwards to pause the tasks.
  const persona = isAgentPath(path) ? await idleAgent(workspace, path) : null;
  if (await engine.files.exists(target)) throw new RpcError(`${target} is already there`, NAME_TAKEN);
  const move = isSkill ? engine.folderRename : engine.pageRename;
  // With `keep`, links in the text stay as written: `[[Plan]]` is still `[[Plan]]` after the move.
  await move(path, target, person, { links: 'keep' });
  return { path: target, pausedTasks: persona ? await pauseTasks(workspace, persona, to) : 0 };
}

function placeIn(scope: DefinitionScope, path: string): string {
  const name = nameAt(path);
  if (isAgentPath(path)) return `${agentsDirOf(scope)}/${name}`;
  if (isIntegrationPath(path)) return `${integrationsDirOf(scope)}/${name}`;
  if (skillFolderKey(path) !== undefined) return `${skillsDirOf(scope)}/${name}`;
  throw notADefinition(path);
}

const notADefinition = (path: string): RpcError =>
  new RpcError(`${path} is not an agent, skill or connector`, INVALID_PATH);

async function mustMayWrite(workspace: Workspace): Promise<void> {
  const current = cloudScope(workspace).current();
  // A workspace that is not connected to the cloud has no roles to check.
  if (!current) return;
  const { workspaces } = await inCloud(() => cloudWorkspacesApi(current.session).list());
  if (workspaces.find(({ id }) => id === current.workspaceId)?.role === 'viewer') {
    throw new RpcError('you can read this workspace but not add to it', PERMISSION_DENIED);
  }
}

async function idleAgent({ orchestrator }: Workspace, path: string): Promise<Persona> {
  const persona = (await orchestrator.personas()).find((one) => one.path === path);
  if (!persona) throw new RpcError(`no agent at ${path}`, NOT_FOUND);
  // A running agent is not moved from under its run.
  if (orchestrator.isRunningAgent(persona.id)) throw new RpcError(`${persona.name} is running`, AGENT_RUNNING);
  return persona;
}

/** Work that repeats waits until it is given an agent again: whoever else runs it may not have this one any more. */
async function pauseTasks(
  { tasks, registrations }: Workspace,
  { id, name }: Persona,
  to: DefinitionScope,
): Promise<number> {
  const moved =
    to === 'personal'
      ? `${name} is now a personal agent, which teammates cannot see.`
      : `${name} now belongs to the workspace.`;
  const { scheduler, switches } = tasks;
  // A task that is off here may be running on another device, and that one has to be paused too.
  const runs = ({ id: taskId, enabled }: Task): boolean =>
    enabled || switches.runsWhere(taskId, 'task')?.kind === 'other_device';
  // One-time tasks, templates and tasks that run nowhere are left alone and not counted.
  const repeating = (await scheduler.tasks()).filter(
    (task) => task.agent === id && isRecurringTask(task) && !isTemplate(task) && runs(task),
  );
  for (const task of repeating) {
    await switches.setTask(task.id, false, `${moved} Choose the agent for this task again.`);
  }
  // Follows once every task is switched off, and is awaited so that the move does not report
  // success before the registrations are told.
  await Promise.all(repeating.map((task) => registrations.agentMoved({ kind: 'task', subjectId: task.id })));
  return repeating.length;
}
