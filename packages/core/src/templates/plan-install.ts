// Turns a bundle and the person's answers into the writes of an install. Nothing is written here.
import {
  AGENTS_DIR,
  documentBasename,
  INTEGRATIONS_DIR,
  isSafeFileName,
  RpcError,
  TASKS_DIR,
  TEMPLATE_SETTINGS_INVALID,
  TEMPLATES_DIR,
  toPublicPath,
  withoutTrailingSlash,
  type z,
} from '@corvelane/protocol';
import { newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import { AgentDefinition } from '@corvelane/protocol/model/agents/personas';
import { ConnectorDefinition, newConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import type { TemplateGrant, TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type {
  TemplateInstallPreview,
  TemplateManifest,
  TemplateSchedule,
  TemplateSettings,
  TemplateWrite,
} from '@corvelane/protocol/model/plugins/templates';
import { TaskDefinition } from '@corvelane/protocol/model/work/tasks';
import { isValidCron } from '@corvelane/protocol/util/cron';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { readFrontmatter, writePage, type PageText } from '@corvelane/storage';
import { agentAllows, artifactAllows, connectorAllows, firstRunAllows } from './allows.ts';
import { placedName } from './placed-name.ts';
import { askValues, holdsPlaceholders, substituteAsks, type AskValues } from './placeholders.ts';
import { textOf, type Bundle, type BundleFile, type Defined } from './read-bundle.ts';
import { TemplateInvalid } from './template-invalid.ts';
import { isAmong, sameName, type WorkspaceView } from './workspace-view.ts';

export interface PlannedTask extends Pick<TaskDefinition, 'schedule' | 'at' | 'on' | 'requireReview'> {
  readonly name: string;
  /** The name of its agent. */
  readonly agent: string | undefined;
  readonly prompt: string;
}

export interface FileToWrite {
  readonly path: string;
  readonly bytes: Uint8Array;
}

export type InstallAction =
  | { readonly kind: 'folder'; readonly path: string }
  | ({ readonly kind: 'file' } & FileToWrite)
  | { readonly kind: 'skill'; readonly page: string; readonly files: readonly FileToWrite[] }
  | ({ readonly kind: 'agent'; readonly name: string; readonly hasRoutine: boolean } & FileToWrite)
  | { readonly kind: 'task'; readonly isTemplate: boolean; readonly task: PlannedTask };

interface PlannedWrite {
  readonly shown: TemplateWrite;
  /** An earlier install that was cut short made it; only its switch is still set. */
  readonly isResumed?: true;
  readonly action: InstallAction;
}

/** The agents and tasks of an install that was cut short, by the names that it gave them. */
export type Resume = NonNullable<TemplateInstallRecord['incomplete']>;

export interface InstallPlan {
  readonly preview: Omit<TemplateInstallPreview, 'previewId'>;
  /** In the order in which they are made. */
  readonly writes: readonly PlannedWrite[];
  /** The settings as they hold: the destination spelled as the workspace has it. */
  readonly settings: TemplateSettings;
  /** What the install brings or was pointed to; its artifacts may use these folders without a question. */
  readonly ownFolders: readonly string[];
}

/** What each part of the plan is made from. */
interface Planning {
  readonly bundle: Bundle;
  readonly view: WorkspaceView;
  readonly resume: Resume | undefined;
  readonly values: AskValues;
  /** What stands before every path of the template's content. */
  readonly prefix: string;
  readonly allows: string[];
  readonly schedules: TemplateSchedule[];
}

export async function planInstall(
  bundle: Bundle,
  asked: TemplateSettings,
  view: WorkspaceView,
  resume?: Resume,
): Promise<InstallPlan> {
  const { manifest } = bundle;
  const refusal = settingsRefusal(manifest, asked);
  if (refusal !== undefined) throw new RpcError(refusal, TEMPLATE_SETTINGS_INVALID);
  const destination = asked.destination && (await view.locate(asked.destination)).path;
  const settings = { ...asked, destination };
  const planning: Planning = {
    bundle,
    view,
    resume,
    values: askValues(manifest, settings),
    prefix: destination && `${destination}/`,
    allows: [],
    schedules: [],
  };

  const skills = await planSkills(planning);
  const connectors = await planConnectors(planning);
  const folders = await planFolders(planning, destination);
  const brought = folders.filter(({ shown }) => shown.outcome === 'new').map(({ shown }) => shown.target);
  const ownFolders = destination ? [destination, ...brought] : brought;
  const contents = await planContents(planning, ownFolders);
  const agents = await planAgents(planning, connectors.ids);
  const tasks = await planTasks(planning, agents.names);
  const writes = [skills, connectors.writes, folders, contents, agents.writes, tasks].flat();
  const { id, name, version, needs } = manifest;
  return {
    writes,
    settings,
    ownFolders,
    preview: {
      template: { id, name, version, destination },
      writes: writes.map(({ shown }) => shown),
      schedules: planning.schedules,
      needs,
      grants: agents.grants,
      allows: [firstRunAllows(agents.names.get(manifest.firstRun.agent)!), ...planning.allows],
    },
  };
}

/** What is wrong with the person's answers, in one sentence. */
function settingsRefusal(manifest: TemplateManifest, { destination, asks }: TemplateSettings): string | undefined {
  if (manifest.destination === 'folder' && !destination) return 'destination needs a folder name.';
  if (/['"`]/.test(destination)) return 'destination cannot contain quotes.';
  if (destination && !isSafeFileName(destination)) return 'destination must be one folder name, not a path.';
  for (const { key, kind } of manifest.asks) {
    const answer = ownEntry(asks, key);
    if (answer === undefined) continue;
    if (kind === 'list' && !Array.isArray(answer)) return `asks.${key} must be a list.`;
    if (kind !== 'list' && typeof answer !== 'string') return `asks.${key} must be text.`;
  }
  return undefined;
}

const outcomeOf = (isThere: boolean): 'keeps' | 'new' => (isThere ? 'keeps' : 'new');

const filledBytes = (file: BundleFile, values: AskValues): Uint8Array =>
  holdsPlaceholders(file.path) ? bytesOf(substituteAsks(textOf(file), values)) : file.bytes;
const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

async function planSkills({ bundle, view, values }: Planning): Promise<PlannedWrite[]> {
  const known = await view.skillKeys();
  return bundle.skills.map(({ key, dir }) => ({
    shown: { kind: 'skill', target: key, outcome: outcomeOf(isAmong(key, known)) },
    action: {
      kind: 'skill',
      page: toPublicPath(`${dir}/SKILL.md`)!,
      files: bundle.files
        .filter(({ path }) => path.startsWith(`${dir}/`))
        .map((file) => ({ path: toPublicPath(file.path)!, bytes: filledBytes(file, values) })),
    },
  }));
}

/** A page whose answers are filled in, checked anew: an answer may have broken it. */
function filledPage<Schema extends z.ZodType>(
  { file }: Defined<unknown>,
  schema: Schema,
  values: AskValues,
): { definition: z.output<Schema>; body: string } {
  let page: PageText;
  try {
    page = readFrontmatter(substituteAsks(textOf(file), values));
  } catch {
    throw new TemplateInvalid(`${file.path} has frontmatter that is not valid YAML.`);
  }
  const checked = schema.safeParse(page.data);
  if (!checked.success) throw new TemplateInvalid(`${file.path} does not parse once the asks are filled in.`);
  return { definition: checked.data, body: page.content };
}

/** In words. One that nobody can follow would never run, and nobody would notice. */
function scheduleLabel({ file }: Defined<unknown>, schedule: string): string {
  if (!isValidCron(schedule)) throw new TemplateInvalid(`${file.path} has no usable schedule: ${schedule}.`);
  return cronToHuman(schedule);
}

/** The connectors by what agents call them: an entry of the catalog, or a name. */
async function planConnectors({ bundle, view, values, allows }: Planning) {
  const rows = await view.connectors();
  const ids = new Map(rows.flatMap(({ connector }) => (connector?.catalog ? [[connector.catalog, connector.id]] : [])));
  const writes: PlannedWrite[] = [];
  for (const defined of bundle.connectors) {
    const { name } = defined;
    const { definition, body } = filledPage(defined, ConnectorDefinition, values);
    const row = rows.find((one) => sameName(one.name, name));
    const id = row?.connector?.id ?? newConnectorId();
    if (!row || row.connector) ids.set(name, id);
    // oxlint-disable-next-line no-await-in-loop -- a handful
    const { path, exists } = await view.locate(`${INTEGRATIONS_DIR}/${name}.md`);
    const isThere = row !== undefined || exists;
    if (!isThere) allows.push(connectorAllows(name, definition));
    writes.push({
      shown: { kind: 'connector', target: path, outcome: outcomeOf(isThere) },
      action: { kind: 'file', path, bytes: bytesOf(writePage({ id, ...definition }, body)) },
    });
  }
  return { writes, ids };
}

function planFolders({ bundle, view, prefix }: Planning, destination: string): Promise<PlannedWrite[]> {
  const folders = [...(destination ? [destination] : []), ...bundle.folders.map((folder) => prefix + folder)];
  return Promise.all(
    folders.map(async (folder) => {
      const { path, exists } = await view.locate(folder);
      return { shown: { kind: 'folder', target: path, outcome: outcomeOf(exists) }, action: { kind: 'folder', path } };
    }),
  );
}

/** Pages and files in path order, then the artifacts, which may show what is in them. */
async function planContents(
  { bundle, view, values, prefix, allows }: Planning,
  ownFolders: readonly string[],
): Promise<PlannedWrite[]> {
  const isArtifact = ({ kind }: BundleFile): boolean => kind === 'artifact';
  const contents = bundle.files.filter(({ kind }) => kind === 'page' || kind === 'file');
  const planned = await Promise.all(
    [...contents, ...bundle.files.filter(isArtifact)].map(async (file) => {
      const { path, exists } = await view.locate(prefix + toPublicPath(file.path)!);
      return { kind: file.kind as 'page' | 'file' | 'artifact', path, exists, bytes: filledBytes(file, values) };
    }),
  );
  for (const { kind, path, exists, bytes } of planned) {
    if (kind === 'artifact' && !exists) allows.push(...artifactAllows(path, textOf({ bytes }), ownFolders));
  }
  return planned.map(({ kind, path, exists, bytes }) => ({
    shown: { kind, target: path, outcome: outcomeOf(exists) },
    action: { kind: 'file', path, bytes },
  }));
}

/** Whether a page holds a name there, be it what it should be or not. */
const isPageIn =
  (view: WorkspaceView, folder: string) =>
  async (name: string): Promise<boolean> =>
    (await view.locate(`${folder}/${name}.md`)).exists;

async function planAgents(
  { bundle, view, values, prefix, resume, allows, schedules }: Planning,
  ids: Map<string, string>,
) {
  const taken = await view.personaNames();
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
    const { routine, connectors = {}, ...settings } = definition;
    const held = Object.entries(connectors).map(([connector, mode]) => ({ connector, mode, id: ids.get(connector) }));
    grants.push(
      ...held.map(({ connector, mode, id }) => ({ agent: name, connector, mode, connected: id !== undefined })),
    );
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
    if (!isThere) allows.push(agentAllows(name, page));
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

function placedWrite(
  kind: 'agent' | 'task',
  target: string,
  { name, isThere }: { name: string; isThere: boolean },
): Omit<PlannedWrite, 'action'> {
  const outcome = name === target ? 'new' : 'renamed';
  return {
    shown: { kind, target, outcome: isThere ? 'keeps' : outcome, ...(name !== target && { as: name }) },
    ...(isThere && { isResumed: true }),
  };
}

async function planTasks(
  { bundle, view, values, resume, schedules }: Planning,
  agentNames: ReadonlyMap<string, string>,
): Promise<PlannedWrite[]> {
  const existing = await view.tasks();
  const taskOf = (defined: Defined<TaskDefinition>, name: string): PlannedTask => {
    const { definition, body } = filledPage(defined, TaskDefinition, values);
    const { agent, ...when } = definition;
    return { ...when, name, agent: agent && (agentNames.get(agent) ?? agent), prompt: body.trim() };
  };
  const taken = existing.map(({ name }) => name);
  const templates = bundle.taskTemplates.map(async (defined): Promise<PlannedWrite> => {
    const { path, exists } = await view.locate(`${TEMPLATES_DIR}/${defined.name}.md`);
    const isThere = isAmong(defined.name, taken) || (resume !== undefined && exists);
    return {
      shown: { kind: 'taskTemplate', target: path, outcome: outcomeOf(isThere) },
      action: { kind: 'task', isTemplate: true, task: taskOf(defined, documentBasename(path)) },
    };
  });
  const writes = await Promise.all(templates);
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
    if (task.schedule && !isOn) {
      schedules.push({ kind: 'task', name: placed.name, scheduleLabel: scheduleLabel(defined, task.schedule) });
    }
    writes.push({ ...placedWrite('task', defined.name, placed), action: { kind: 'task', isTemplate: false, task } });
  }
  return writes;
}
