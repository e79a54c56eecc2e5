// Carries a plan out as ordinary changes of the workspace. Whatever is there already stays as it is.
import {
  errorCode,
  isDocumentPath,
  STALE_OVERWRITE,
  type Actor,
  type EngineClient,
  type Persona,
} from '@corvelane/protocol';
import type { TemplateInstallResult, TemplateWrite } from '@corvelane/protocol/model/plugins/templates';
import { reasonOf } from '@corvelane/storage';
import type { FileToWrite, InstallAction, InstallPlan, PlannedTask } from './install-plan.ts';
import { sameName, type WorkspaceView } from './workspace-view.ts';

interface Installer {
  readonly client: EngineClient;
  readonly actor: Actor;
  readonly view: WorkspaceView;
  /** By "agent:" or "task:" and the installed name; what is left out is switched on. */
  readonly switches: Readonly<Record<string, boolean>>;
  /** Told before each write, so that an install that is cut off there can be taken up again. */
  readonly beforeWrite: (written: readonly TemplateWrite[], next: TemplateWrite) => Promise<void>;
}

/** Stops at the first failure. What was written until then stays. */
export async function runInstall(
  { writes }: InstallPlan,
  installer: Installer,
): Promise<Pick<TemplateInstallResult, 'written' | 'error'>> {
  const written: TemplateWrite[] = [];
  try {
    for (const write of writes) {
      const { shown, action } = write;
      /* oxlint-disable no-await-in-loop -- tasks need their agents, and agents their connectors */
      if (shown.outcome === 'keeps') {
        if (write.isResumed) await setSwitch(installer, action);
        continue;
      }
      await installer.beforeWrite(written, shown);
      if ((await hasAppeared(installer.view, action)) || !(await make(installer, action))) {
        written.push({ kind: shown.kind, target: shown.target, outcome: 'keeps' });
        continue;
      }
      written.push(shown);
      await setSwitch(installer, action);
      /* oxlint-enable no-await-in-loop */
    }
    return { written };
  } catch (error) {
    return { written, error: reasonOf(error) };
  }
}

/** Whether something of that name came since the person saw the preview. */
async function hasAppeared(view: WorkspaceView, action: InstallAction): Promise<boolean> {
  if (action.kind === 'task') return (await view.tasks()).some(({ name }) => sameName(name, action.task.name));
  return isThere(view, action.kind === 'skill' ? action.page : action.path);
}

const isThere = async (view: WorkspaceView, path: string): Promise<boolean> =>
  (await view.exists(path)) || (await view.locate(path)).exists;

/** Answers whether it was made; not so when somebody else was a moment faster. */
async function make(installer: Installer, action: InstallAction): Promise<boolean> {
  const { client, actor } = installer;
  switch (action.kind) {
    case 'folder':
      await client['folder.create']({ path: action.path, actor });
      return true;
    case 'skill': {
      // The page makes it a skill, so it comes last: a skill is never there by half.
      const files = action.files.toSorted((a, b) => Number(a.path === action.page) - Number(b.path === action.page));
      for (const file of files) {
        // oxlint-disable-next-line no-await-in-loop
        if (!(await isThere(installer.view, file.path))) await writeFile(installer, file);
      }
      return true;
    }
    case 'task':
      await createTask(installer, action);
      return true;
    case 'agent':
    case 'file':
      return writeFile(installer, action);
  }
}

async function writeFile({ client, actor }: Installer, { path, bytes }: FileToWrite): Promise<boolean> {
  if (!isDocumentPath(path) && !path.endsWith('.html')) {
    await client['file.writeBinary']({ path, bytes, actor });
    return true;
  }
  try {
    const content = Buffer.from(bytes).toString('utf8');
    await client['file.write']({ path, content, actor, basedOn: '' });
    return true;
  } catch (error) {
    if (errorCode(error) === STALE_OVERWRITE) return false;
    throw error;
  }
}

async function createTask(
  { client, actor }: Installer,
  { isTemplate, task }: Extract<InstallAction, { kind: 'task' }>,
): Promise<void> {
  const agent = task.agent && (await agentIdNamed(client, task.agent));
  await client['task.create']({ ...task, agent, on: task.on ?? [], template: isTemplate, actor });
}

async function agentIdNamed(client: EngineClient, name: string): Promise<string> {
  const agent = (await agentsOf(client)).find((persona) => sameName(persona.name, name));
  if (!agent) throw new Error(`The agent ${name} was not found, so no task could be given to it.`);
  return agent.id;
}

const agentsOf = async (client: EngineClient): Promise<readonly Persona[]> => (await client['agent.list']({})).personas;

/** Lets an agent's routine or a task run by itself, or not, as the person chose. */
async function setSwitch(installer: Installer, action: InstallAction): Promise<void> {
  const { client, switches } = installer;
  if (action.kind === 'agent' && action.hasRoutine) {
    const agent = (await agentsOf(client)).find(({ path }) => path === action.path);
    if (!agent) throw new Error(`The agent ${action.name} was written but could not be found.`);
    await client['routine.setEnabled']({ agentId: agent.id, enabled: switches[`agent:${action.name}`] ?? true });
  }
  if (action.kind === 'task' && !action.isTemplate) await switchTask(installer, action.task);
}

/** A new task is on. One that an interrupted install left may still be off. */
async function switchTask({ client, switches }: Installer, { name }: PlannedTask): Promise<void> {
  const wanted = switches[`task:${name}`] ?? true;
  const task = (await client['task.list']({})).tasks.find((one) => sameName(one.name, name));
  if (task && task.enabled !== wanted && !task.status) {
    await client['task.setEnabled']({ id: task.id, enabled: wanted });
  }
}
