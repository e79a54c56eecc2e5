// A template comes as a folder that mirrors a workspace, with "template.json" and "README.md" beside it.
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  AGENTS_DIR,
  DATA_DIR,
  documentBasename,
  errorCode,
  INTEGRATIONS_DIR,
  isPageDirectlyIn,
  isPagePath,
  isSkillKey,
  SKILL_FILE_NAME,
  skillBundleOf,
  TASKS_DIR,
  TEMPLATES_DIR,
  textField,
  toPublicPath,
  type z,
} from '@corvelane/protocol';
import { AgentDefinition } from '@corvelane/protocol/model/agents/personas';
import { ConnectorDefinition } from '@corvelane/protocol/model/connectors/connectors';
import { TemplateManifest } from '@corvelane/protocol/model/plugins/templates';
import { TaskDefinition } from '@corvelane/protocol/model/work/tasks';
import { firstIssueSentence } from '@corvelane/protocol/util/problem';
import { capGuard, readFrontmatter, SKIP_DIRS, type PageText } from '@corvelane/storage';
import { parseReadme, type BundleReadme } from './readme.ts';
import { TemplateInvalid } from './template-invalid.ts';

/** Of the manifest and of the story, which is parsed while the workspace waits. */
const MAX_ROOT_FILE_KIB = 256;

/**
 * The kinds that get a place of their own under the team. planContents passes over them, since
 * other planners handle them.
 */
type TeamKind = 'agent' | 'connector' | 'task' | 'taskTemplate' | 'skillFile';

export interface BundleFile {
  /** Within the bundle, with "/" between folders. */
  readonly path: string;
  /**
   * Decided by the place alone, in kindOf; the bytes are not looked at.
   */
  readonly kind: 'page' | 'artifact' | 'file' | TeamKind;
  readonly bytes: Uint8Array;
}

/** A page of the bundle's team. Without a definition there is a reason, which the validation reports. */
export interface Defined<Definition> {
  readonly file: BundleFile;
  /**
   * Taken from the file name and not from the frontmatter, so a page that cannot be read still has
   * one.
   */
  readonly name: string;
  /**
   * definedIn sets either this or `reason`, never both.
   */
  readonly definition?: Definition;
  readonly reason?: string;
}

interface BundleSkill {
  readonly key: string;
  readonly dir: string;
  /**
   * Name and description are empty strings when SKILL.md does not give them; `reason` is set then.
   */
  readonly name: string;
  readonly description: string;
  readonly reason?: string;
}

/**
 * A copy in memory of what the folder held. Agents, tasks, templates and connectors point to the
 * same file objects as `files`, so a team page is found in both.
 */
export interface Bundle {
  readonly root: string;
  readonly manifest: TemplateManifest;
  readonly readme: BundleReadme;
  /** All that may be installed, in path order. */
  readonly files: readonly BundleFile[];
  /** Relative to "Data", each after the one that it lies in. */
  readonly folders: readonly string[];
  /**
   * Files that have no place in a workspace. They are kept apart from `files`, which is what the
   * planners take contents from.
   */
  readonly extras: readonly BundleFile[];
  readonly agents: readonly Defined<AgentDefinition>[];
  readonly tasks: readonly Defined<TaskDefinition>[];
  readonly taskTemplates: readonly Defined<TaskDefinition>[];
  readonly connectors: readonly Defined<ConnectorDefinition>[];
  readonly skills: readonly BundleSkill[];
}

/**
 * Bytes that are not UTF-8 turn into replacement characters, so the text of a binary file cannot
 * be turned back into its bytes.
 */
export const textOf = ({ bytes }: Pick<BundleFile, 'bytes'>): string => Buffer.from(bytes).toString('utf8');

/** Only reads. Fails before much is read when the folder holds more than a template may. */
export async function readBundle(root: string): Promise<Bundle> {
  // The two root files come first: a folder without them fails before it is walked.
  const manifest = await readManifest(root);
  const readme = parseReadme(await readRootFile(root, 'README.md'));
  const entries = await entriesUnder(root);
  const files: BundleFile[] = [];
  const extras: BundleFile[] = [];
  // Collected over the whole loop, so that one error names each misplaced file and not just the
  // first.
  const misplaced: string[] = [];
  for (const { path, isFolder } of entries) {
    if (isFolder) continue;
    // An empty answer counts as no place, like a missing one. Such a file goes to the extras and
    // skips kindOf, which could refuse it.
    const place = toPublicPath(path) || undefined;
    const kind = place === undefined ? 'file' : kindOf(place);
    if (!kind) misplaced.push(`${path} is not a place a template can write.`);
    else (place === undefined ? extras : files).push({ path, kind, bytes: await readFile(join(root, path)) });
  }
  if (misplaced.length > 0) throw new TemplateInvalid(...misplaced);
  return {
    root,
    manifest,
    readme,
    files,
    extras,
    folders: entries
      .filter(({ path, isFolder }) => isFolder && path.startsWith(`${DATA_DIR}/`))
      .map(({ path }) => toPublicPath(path)!),
    agents: definedIn(files, 'agent', AgentDefinition),
    tasks: definedIn(files, 'task', TaskDefinition),
    taskTemplates: definedIn(files, 'taskTemplate', TaskDefinition),
    connectors: definedIn(files, 'connector', ConnectorDefinition),
    skills: readSkills(files),
  };
}

async function readManifest(root: string): Promise<TemplateManifest> {
  const text = await readRootFile(root, 'template.json');
  // Stays unknown until the schema has accepted it, as JSON.parse promises nothing about the
  // shape.
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new TemplateInvalid('template.json is not valid JSON.');
  }
  // Asked for first because it gives one readable sentence; by the time parse runs, the value is
  // known to fit.
  const problem = firstIssueSentence(TemplateManifest, value);
  if (problem !== undefined) throw new TemplateInvalid(`template.json: ${problem}.`);
  return TemplateManifest.parse(value);
}

async function readRootFile(root: string, name: string): Promise<string> {
  const path = join(root, name);
  // lstat does not follow links, so a link in place of the file is reported as missing. Other
  // failures, such as a lack of permission, go up unchanged and are not blamed on the template.
  const found = await lstat(path).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return null;
    throw error;
  });
  if (!found?.isFile()) throw new TemplateInvalid(`${name} is missing.`);
  // The limit is 256 * 1024 = 262144 bytes, and a file of exactly that size passes. The size is
  // checked before the file is read.
  if (found.size > MAX_ROOT_FILE_KIB * 1024) throw new TemplateInvalid(`${name} is over ${MAX_ROOT_FILE_KIB} KiB.`);
  return readFile(path, 'utf8');
}

interface Entry {
  readonly path: string;
  readonly isFolder: boolean;
}

/** Hidden and built things are left out, and so are links. Sizes are asked for before anything is read. */
async function entriesUnder(root: string): Promise<Entry[]> {
  const entries: Entry[] = [];
  // Told the size of each file as the walk meets it; folders are not counted.
  const count = capGuard('folder');
  const look = async (folder: string): Promise<void> => {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      const isFolder = entry.isDirectory();
      // A link is neither a folder nor a file here, so it drops out. The names in SKIP_DIRS apply
      // to folders only; a file of such a name stays.
      const isLeftOut = entry.name.startsWith('.') || (isFolder ? SKIP_DIRS.has(entry.name) : !entry.isFile());
      if (isLeftOut) continue;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      entries.push({ path, isFolder });
      if (isFolder) await look(path);
      else count((await lstat(join(root, path))).size);
    }
  };
  await look('');
  // Makes the order independent of the file system and puts a folder ahead of what it holds:
  // "Data/Notes", "Data/Notes.md", "Data/Notes/a.md". Folders are made in this order, so the outer
  // one is there first.
  return entries.toSorted((a, b) => (a.path < b.path ? -1 : 1));
}

/**
 * `as const` keeps the kinds as literals, so that kindOf can return the first of a pair as a kind.
 */
const TEAM_FOLDERS = [
  ['agent', AGENTS_DIR],
  ['connector', INTEGRATIONS_DIR],
  ['task', TASKS_DIR],
  ['taskTemplate', TEMPLATES_DIR],
] as const;

/** What a file becomes at its place in a workspace; nothing where a template may not write. */
function kindOf(place: string): BundleFile['kind'] | undefined {
  // Outside the team every place is allowed. The ending is compared as written, so "chart.html" is
  // an artifact and "chart.HTML" is not.
  if (!place.startsWith('team:')) {
    if (isPagePath(place)) return 'page';
    return place.endsWith('.html') ? 'artifact' : 'file';
  }
  // Only pages directly in the folder count. One in a subfolder falls through to the skill check
  // and is refused unless it belongs to a skill.
  const folder = TEAM_FOLDERS.find(([, dir]) => isPageDirectlyIn(dir, place));
  if (folder) return folder[0];
  const skill = skillBundleOf(place);
  // A file that sits where the skill's own folder should be is not part of a skill and is refused.
  return skill && skill.dir !== place ? 'skillFile' : undefined;
}

/**
 * Gives a reason back and does not throw, so one broken page does not hide the problems of the
 * others.
 */
function readPageOf(file: BundleFile): PageText | { reason: string } {
  try {
    return readFrontmatter(textOf(file));
  } catch (error) {
    // Keeps the first line only, so that the reason stays one sentence.
    const [line] = (error instanceof Error ? error.message : String(error)).split('\n');
    return { reason: `${file.path} has frontmatter that is not valid YAML: ${line}.` };
  }
}

const definedIn = <Schema extends z.ZodType>(
  files: readonly BundleFile[],
  kind: TeamKind,
  schema: Schema,
): Defined<z.output<Schema>>[] =>
  files
    .filter((file) => file.kind === kind)
    .map((file) => {
      // Both are read up front because each of the three results below needs the name.
      const [page, name] = [readPageOf(file), documentBasename(file.path)];
      if ('reason' in page) return { file, name, reason: page.reason };
      const problem = firstIssueSentence(schema, page.data);
      if (problem !== undefined) return { file, name, reason: `${file.path}: ${problem}.` };
      return { file, name, definition: schema.parse(page.data) };
    });

function readSkills(files: readonly BundleFile[]): BundleSkill[] {
  // "Team/Skills/notes/SKILL.md" splits into four parts, and the one at index 2 is "notes". The
  // set leaves one key for a skill of many files.
  const keys = new Set(files.filter(({ kind }) => kind === 'skillFile').map(({ path }) => path.split('/')[2]!));
  return Array.from(keys, (key) => {
    const dir = `Team/Skills/${key}`;
    // A skill folder without this file is still listed, so that the validation can report it.
    const file = files.find(({ path }) => path === `${dir}/${SKILL_FILE_NAME}`);
    const page = file ? readPageOf(file) : null;
    const data = page && 'data' in page ? page.data : null;
    const [name = '', description = ''] = [textField(data, 'name'), textField(data, 'description')];
    let reason: string | undefined;
    // The first reason that fits wins. Unreadable frontmatter also leaves name and description
    // empty, so it must be asked about first or the real cause would be lost.
    if (page && 'reason' in page) reason = page.reason;
    else if (!isSkillKey(key)) reason = `${dir} is not a usable skill key.`;
    else if (!name || !description) reason = `${dir} has no SKILL.md with a name and a description.`;
    return { key, dir, name, description, ...(reason !== undefined && { reason }) };
  });
}
