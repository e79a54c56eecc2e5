// The catalogue of templates, read from a folder that holds one folder for each.
import { globSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import {
  TemplateIndex,
  TemplateManifest,
  type TemplateIndexEntry,
  type TemplateReadme,
} from '@corvelane/protocol/model/plugins/templates';
import { isObject, textField } from '@corvelane/protocol/util/objects';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { zipSync } from 'fflate';
import { parse } from 'yaml';

/**
 * Turns a folder of template bundles into an index, zip archives and cover images. A bundle is
 * found by its `template.json`, and everything is read from disk at each call. The index gives out
 * archive and cover names built from id and version, and the readers find a bundle by building the
 * same names again. Agents, tasks, skills and pages come from the bundle's files, the rest mostly
 * from its manifest.
 */
const FEATURED = 6;

interface Bundle {
  readonly folder: string;
  readonly manifest: TemplateManifest;
}

/**
 * Sorted, so that the catalogue's order does not depend on the file system. One manifest that is
 * not JSON or does not fit the schema throws and fails the whole call.
 */
const bundlesIn = (folder: string): Bundle[] =>
  globSync('*/template.json', { cwd: folder })
    .toSorted()
    .map((file) => ({
      folder: join(folder, file, '..'),
      manifest: TemplateManifest.parse(JSON.parse(readFileSync(join(folder, file), 'utf8'))),
    }));

const archiveName = ({ id, version }: TemplateManifest): string => `${id}-${version}.zip`;
const coverName = ({ id, version }: TemplateManifest): string => `${id}-${version}.png`;

/** Featured are those with a cover, then others, over again where there are too few. */
export function readCatalogue(folder: string, builtAt: string): TemplateIndex {
  const bundles = bundlesIn(folder);
  // Two passes over the sorted list put covered bundles first and keep the order within each
  // group.
  const templates = [true, false]
    .flatMap((covered) => bundles.filter(({ manifest }) => (manifest.cover !== undefined) === covered))
    .map(entryOf);
  // With 4 templates the six places take numbers 0, 1, 2, 3, 0, 1. With none, the remainder is
  // NaN, the lookup finds nothing and each place becomes 'none'.
  const featured = Array.from({ length: FEATURED }, (_, place) => templates[place % templates.length]?.id ?? 'none');
  return TemplateIndex.parse({ formatVersion: 1, builtAt, featured, templates });
}

export function readArchive(folder: string, name: string): Uint8Array | null {
  // The name is compared with those built from the manifests, so an archive of another version is
  // not found.
  const bundle = bundlesIn(folder).find(({ manifest }) => archiveName(manifest) === name);
  if (!bundle) return null;
  // The glob lists folders too, and reading one as a file would throw.
  const files = pathsUnder(bundle.folder).filter((path) => !isFolder(bundle.folder, path));
  return zipSync(Object.fromEntries(files.map((path) => [path, readFileSync(join(bundle.folder, path))])));
}

export function readCover(folder: string, name: string): Uint8Array | null {
  const bundle = bundlesIn(folder).find(({ manifest }) => coverName(manifest) === name);
  // Null stands for an unknown name as well as for a bundle without a cover.
  return bundle?.manifest.cover ? readFileSync(join(bundle.folder, bundle.manifest.cover)) : null;
}

function entryOf({ folder, manifest }: Bundle): TemplateIndexEntry {
  const { id, name, version, summary, category, tags, needs, icon, asks, recommends, destination } = manifest;
  const { cover, artifact = null, firstRun } = manifest;
  const readme = readmeOf(readFileSync(join(folder, 'README.md'), 'utf8'));
  // Holds folders as well as files, which is why the counts below go by extension.
  const data = pathsUnder(join(folder, 'Data'));
  // The file's name is spread last, so it wins over a `name` in the frontmatter.
  const pagesIn = (kind: string): ({ name: string } & Record<string, unknown>)[] =>
    globSync(`Team/${kind}/*.md`, { cwd: folder })
      .toSorted()
      .map((file) => ({ ...frontmatterOf(join(folder, file)), name: basename(file, '.md') }));
  const [agents, tasks] = [pagesIn('Agents'), pagesIn('Tasks')];
  const skills = globSync('Team/Skills/*/SKILL.md', { cwd: folder }).map((file) => {
    // Here the frontmatter gives the name, and the skill's folder gives the key.
    const { name, description } = frontmatterOf(join(folder, file));
    return { key: basename(join(file, '..')), name: String(name), description: String(description) };
  });
  const ending = (extension: string): number => data.filter((path) => path.endsWith(extension)).length;
  return {
    id,
    name,
    version,
    summary,
    category,
    tags,
    needs,
    ...(icon !== undefined && { icon }),
    asks,
    recommends,
    destination,
    headline: readme.headline,
    readme,
    screenshots: [],
    archive: archiveName(manifest),
    ...(cover !== undefined && { cover: coverName(manifest) }),
    agents: agents.map(({ name, role, routine, icon, color }) => ({
      name,
      role: textIn(role),
      scheduleLabel: scheduleIn(routine),
      ...(typeof icon === 'string' && { icon }),
      ...(typeof color === 'string' && { color }),
    })),
    tasks: tasks.map(({ name, ...task }) => ({ name, scheduleLabel: scheduleIn(task) })),
    taskTemplates: pagesIn('Templates').map(({ name }) => name),
    skills,
    pages: data,
    counts: {
      pages: ending('.md'),
      agents: agents.length,
      skills: skills.length,
      tasks: tasks.length,
      artifacts: ending('.html'),
    },
    artifact,
    firstRunAgent: firstRun.agent,
  };
}

const isFolder = (root: string, path: string): boolean => statSync(join(root, path)).isDirectory();
const pathsUnder = (folder: string): string[] => globSync('**/*', { cwd: folder }).toSorted();
const textIn = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Takes an agent's `routine` or a task's whole frontmatter; without a schedule the label is empty.
 */
function scheduleIn(holder: unknown): string {
  const schedule = textField(holder, 'schedule');
  return schedule ? cronToHuman(schedule) : '';
}

function frontmatterOf(file: string): Record<string, unknown> {
  // The block must open the file. Without one, or with YAML that is no object, the result is an
  // empty record.
  const [, yaml = ''] = /^---\n([\s\S]*?)\n---\n/.exec(readFileSync(file, 'utf8')) ?? [];
  const fields: unknown = parse(yaml);
  return isObject(fields) ? fields : {};
}

/** The paragraphs before "How it works", and the numbered steps after it. */
function readmeOf(text: string): TemplateReadme {
  const [before = '', after = ''] = text.split(/^#+ how it works$/im);
  // The first block that is left becomes the headline. A block starting with `#` is dropped whole,
  // including text that follows the heading without a blank line.
  const [headline = '', ...story] = before
    .split(/\n{2,}/)
    .map((block) => block.trim())
    .filter((block) => block && !block.startsWith('#'));
  // `1. **Connect** your mail` gives the lead "Connect" and the rest "your mail". A numbered line
  // that does not begin in bold is skipped.
  const steps = [...after.matchAll(/^\d+\. \*\*(.+?)\*\* ?(.*)$/gm)].map(([, lead = '', rest = '']) => ({
    lead,
    rest,
  }));
  return { headline, story, steps };
}
