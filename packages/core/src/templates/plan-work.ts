/*
 * Plans the agents and tasks of a template, whose names may have to change to fit the workspace.
 * planAgents runs first: it picks the installed names and turns connector names into ids, and its
 * map of names lets planTasks hand each task to the agent as installed. Names are picked one at a
 * time, against those taken in the workspace and those given earlier in the same plan. Both add to
 * the shared `schedules`, which the preview shows.
 */
import { AGENTS_DIR, documentBasename, TASKS_DIR, TEMPLATES_DIR, withoutTrailingSlash } from '@corvelane/protocol';
import { newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import { AgentDefinition } from '@corvelane/protocol/model/agents/personas';
import type { TemplateGrant } from '@corvelane/protocol/model/plugins/installed-templates';
import { TaskDefinition } from '@corvelane/protocol/model/work/tasks';
import { isValidCron } from '@corvelane/protocol/util/cron';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { writePage } from '@corvelane/storage';
import { agentAllows } from './allows.ts';
import { bytesOf, filledPage } from './filled-pages.ts';
import { outcomeOf, type PlannedTask, type PlannedWrite, type Planning } from './install-plan.ts';
import { placedName } from './placed-name.ts';
import type { Defined } from './read-bundle.ts';
import { TemplateInvalid } from './template-invalid.ts';
import { isAmong, sameName, type WorkspaceView } from './workspace-view.ts';

/** In words. One that nobody can follow would never run, and nobody would notice. */
function scheduleLabel({ file }: Defined<unknown>, schedule: string): string {
  // Checked before it is put into words. The throw ends the whole plan, and prepareInstall passes
  // it on as an invalid template.
  if (!isValidCron(schedule)) throw new TemplateInvalid(`${file.path} has no usable schedule: ${schedule}.`);
  return cronToHuman(schedule);
}

/** Whether a page holds a name there, be it what it should be or not. */
const isPageIn =
  (view: WorkspaceView, folder: string) =>
  async (name: string): Promise<boolean> =>
    (await view.locate(`${folder}/${name}.md`)).exists;

export async function planAgents(
  { bundle, view, values, prefix, resume, allows, schedules }: Planning,
  ids: Map<string, string>,
) {
  const taken = await view.personaNames();
  // From the name in the bundle to the name as installed. Its values are also the names that later
  // agents must avoid.
  const names = new Map<string, string>();
  const grants: TemplateGrant[] = [];
  const writes: PlannedWrite[] = [];
  for (const defined of bundle.agents) {
    /* oxlint-disable no-await-in-loop -- each takes a name that the next one must not have */
    const { name, isThere } = await placedName(defined.name, {
      taken,
      given: [...names.values()],
      resumed: resume?.agents ?? [],
      isOccupied: isPageIn(view, AGENTS_DIR),
    });
    const { path } = await view.locate(`${AGENTS_DIR}/${name}.md`);
    /* oxlint-enable no-await-in-loop */
    names.set(defined.name, name);
    const { definition, body } = filledPage(defined, AgentDefinition, values);
    // Routine and connectors are taken out because the page gets them in another form; the other
    // settings go in as they are.
    const { routine, connectors = {}, ...settings } = definition;
    // For { mail: mode } and an id "c1" under "mail", the grant says connected and the page holds
    // { c1: mode }. Without an id the grant says not connected.
    const held = Object.entries(connectors).map(([connector, mode]) => ({ connector, mode, id: ids.get(connector) }));
    grants.push(
      ...held.map(({ connector, mode, id }) => ({ agent: name, connector, mode, connected: id !== undefined })),
    );
    // Leaves out what has no id, since the page names connectors by id. The grants above still
    // list it.
    const connected = held.flatMap(({ id, mode }) => (id === undefined ? [] : [[id, mode]]));
    const page = {
      id: newAgentId(),
      ...settings,
      // An empty one is the destination itself.
      spaces: settings.spaces.map((space) => withoutTrailingSlash(prefix + space)).filter(Boolean),
      // Where it runs is for the person to say.
      ...(routine && { routine: { schedule: routine.schedule, on: routine.on } }),
      ...(connected.length > 0 && { connectors: Object.fromEntries(connected) }),
    };
    // An agent left by an interrupted install adds nothing here; a renamed one does, as it is
    // still to be written.
    if (!isThere) allows.push(agentAllows(name, page));
    // A routine that has only `on` has no times to show, yet it still counts as a routine below
    // and gets its switch.
    if (routine?.schedule) {
      schedules.push({ kind: 'agent', name, scheduleLabel: scheduleLabel(defined, routine.schedule) });
    }
    writes.push({
      ...placedWrite('agent', defined.name, { name, isThere }),
      action: { kind: 'agent', name, path, bytes: bytesOf(writePage(page, body)), hasRoutine: routine !== undefined },
    });
  }
  return { writes, names, grants };
}

/**
 * `isResumed` makes runInstall set the switch of something it keeps, which it otherwise passes
 * over.
 */
function placedWrite(
  kind: 'agent' | 'task',
  target: string,
  { name, isThere }: { name: string; isThere: boolean },
): Omit<PlannedWrite, 'action'> {
  // "Writer" placed as "Writer 2" is shown as renamed, with "Writer 2" under `as`. If it is there
  // already it is shown as kept, still with `as`.
  const outcome = name === target ? 'new' : 'renamed';
  return {
    shown: { kind, target, outcome: isThere ? 'keeps' : outcome, ...(name !== target && { as: name }) },
    ...(isThere && { isResumed: true }),
  };
}

export async function planTasks(
  { bundle, view, values, resume, schedules }: Planning,
  agentNames: ReadonlyMap<string, string>,
): Promise<PlannedWrite[]> {
  const existing = await view.tasks();
  // Shared by templates and tasks, so both are filled and trimmed alike.
  const taskOf = (defined: Defined<TaskDefinition>, name: string): PlannedTask => {
    const { definition, body } = filledPage(defined, TaskDefinition, values);
    const { agent, ...when } = definition;
    // If "Writer" was installed as "Writer 2", its tasks go to "Writer 2". A name that the bundle
    // did not bring stays as written.
    return { ...when, name, agent: agent && (agentNames.get(agent) ?? agent), prompt: body.trim() };
  };
  const taken = existing.map(({ name }) => name);
  const templates = bundle.taskTemplates.map(async (defined): Promise<PlannedWrite> => {
    const { path, exists } = await view.locate(`${TEMPLATES_DIR}/${defined.name}.md`);
    // A template is never renamed: a taken name means it is kept. When an install is taken up
    // again, a page at its path is enough, even if no task of that name is listed.
    const isThere = isAmong(defined.name, taken) || (resume !== undefined && exists);
    return {
      shown: { kind: 'taskTemplate', target: path, outcome: outcomeOf(isThere) },
      action: { kind: 'task', isTemplate: true, task: taskOf(defined, documentBasename(path)) },
    };
  });
  const writes = await Promise.all(templates);
  // Grows with each task, so two tasks of the bundle cannot end up with one name.
  const given: string[] = [];
  for (const defined of bundle.tasks) {
    // oxlint-disable-next-line no-await-in-loop -- each takes a name that the next one must not have
    const placed = await placedName(defined.name, {
      taken,
      given,
      resumed: resume?.tasks ?? [],
      isOccupied: isPageIn(view, TASKS_DIR),
    });
    given.push(placed.name);
    const task = taskOf(defined, placed.name);
    // One that was cut off between its page and its switch is offered to be switched on again.
    const isOn = placed.isThere && existing.some(({ name, enabled }) => enabled && sameName(name, placed.name));
    // A task that is there and switched on has nothing left to decide. A new one, or one still
    // off, is offered with its schedule.
    if (task.schedule && !isOn) {
      schedules.push({ kind: 'task', name: placed.name, scheduleLabel: scheduleLabel(defined, task.schedule) });
    }
    writes.push({ ...placedWrite('task', defined.name, placed), action: { kind: 'task', isTemplate: false, task } });
  }
  return writes;
}
