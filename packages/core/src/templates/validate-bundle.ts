/*
 * Collects every objection to a template bundle as sentences and throws none of them. Each check
 * takes the bundle or one of its files and answers an array, empty when all is well, and
 * validateBundle joins these in a fixed order. The checks share no state, so one that finds
 * something does not keep the others from running; those that parse text catch the failure
 * themselves.
 */
import { isCanvasPath, isPagePath, toPublicPath } from '@corvelane/protocol';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { readFrontmatter, unsafeBundlePathReason } from '@corvelane/storage';
import { findSecret } from './find-secret.ts';
import { DESTINATION_KEY, holdsPlaceholders, placeholdersIn } from './placeholders.ts';
import { textOf, type Bundle, type BundleFile } from './read-bundle.ts';
import { sharedScriptReason } from './shared-script.ts';

const SCANNED_EXTENSIONS: ReadonlySet<string> = new Set(
  ['md', 'html', 'json', 'js', 'mjs', 'ts', 'py', 'txt', 'yaml', 'yml', 'csv'], //
);

/** Every reason why a bundle cannot be installed, so that its author sees them all at once. */
export function validateBundle(bundle: Bundle, { knownSkills }: { knownSkills: readonly string[] }): string[] {
  return [
    ...bundle.files.flatMap(pageReasons),
    ...[...bundle.files, ...bundle.extras].flatMap(secretReasons),
    ...definitionReasons(bundle),
    ...bundle.files.flatMap(canvasReasons),
    ...agentReasons(bundle, knownSkills),
    ...manifestReasons(bundle),
    ...bundle.files
      .filter(({ kind }) => kind === 'artifact')
      .flatMap((file) => sharedScriptReason(file.path, textOf(file)) ?? []),
    ...placeholderReasons(bundle),
  ];
}

function pageReasons(file: BundleFile): string[] {
  const unsafe = unsafeBundlePathReason(file.path);
  const reasons = unsafe === null ? [] : [`${file.path}: ${unsafe}.`];
  if (hasId(file)) reasons.push(`${file.path} has an id, and a template holds none.`);
  return reasons;
}

/**
 * Asks only whether the key is there, so an id with a null value counts too.
 */
function hasId(file: BundleFile): boolean {
  if (!isPagePath(file.path)) return false;
  try {
    return Object.hasOwn(readFrontmatter(textOf(file)).data, 'id');
  } catch {
    // Frontmatter that cannot be read counts as holding no id, which keeps one broken page from
    // ending the whole validation.
    return false;
  }
}

function secretReasons(file: BundleFile): string[] {
  // `a/B.MD` gives `md`. Without a dot lastIndexOf answers -1 and the slice starts at 0, so
  // `Makefile` is looked up as `makefile` and goes unscanned.
  const extension = file.path.slice(file.path.lastIndexOf('.') + 1).toLowerCase();
  const secret = SCANNED_EXTENSIONS.has(extension) ? findSecret(textOf(file)) : undefined;
  return secret === undefined ? [] : [`${file.path} holds what looks like ${secret}.`];
}

function canvasReasons(file: BundleFile): string[] {
  if (!isCanvasPath(file.path)) return [];
  try {
    parseCanvas(textOf(file));
    return [];
  } catch {
    return [`${file.path} is not a valid canvas.`];
  }
}

/**
 * Each definition was judged when the bundle was read; a definition without a reason adds nothing
 * here, since flatMap flattens the empty array away.
 */
const definitionReasons = ({ agents, tasks, taskTemplates, connectors, skills }: Bundle): string[] =>
  [...agents, ...tasks, ...taskTemplates, ...connectors, ...skills].flatMap(({ reason }) => reason ?? []);

/** An agent may name only what comes with the template or is there already. */
function agentReasons({ agents, skills, connectors, manifest }: Bundle, knownSkills: readonly string[]): string[] {
  // Skills may also come from outside the bundle, through knownSkills, while connectors must be
  // named in the manifest's needs or shipped with it.
  const known = new Set([...knownSkills, ...skills.map(({ key }) => key)]);
  const grantable = new Set([...manifest.needs, ...connectors.map(({ name }) => name)]);
  return [
    ...agents.flatMap(({ file, definition }) =>
      (definition?.skills ?? [])
        .filter((key) => !known.has(key))
        .map((key) => `${file.path} names the skill ${key}, which neither this template nor the app ships.`),
    ),
    ...agents.flatMap(({ file, definition }) =>
      Object.keys(definition?.connectors ?? {})
        .filter((key) => !grantable.has(key))
        .map((key) => `${file.path} switches on ${key}, which the template neither needs nor ships.`),
    ),
  ];
}

function manifestReasons({ manifest, files, extras, agents }: Bundle): string[] {
  const { artifact, cover, firstRun } = manifest;
  const reasons: string[] = [];
  // The manifest names the artifact by its public path, so each file's path is converted before
  // the two are compared. The cover below is compared as written, and among the extras.
  if (artifact !== undefined && !files.some(({ path }) => toPublicPath(path) === artifact)) {
    reasons.push(`template.json names the artifact ${artifact}, which is not in Data/.`);
  }
  if (!agents.some(({ name }) => name === firstRun.agent)) {
    reasons.push(`template.json names ${firstRun.agent} for the first run, which is not an agent of this template.`);
  }
  if (cover !== undefined && !extras.some(({ path }) => path === cover)) {
    reasons.push(`template.json names the cover ${cover}, which is missing.`);
  }
  return reasons;
}

function placeholderReasons({ manifest, files }: Bundle): string[] {
  // The destination needs no ask of its own. As the idle check below walks the manifest's asks, an
  // unused destination is not reported there either.
  const asked = new Set([DESTINATION_KEY, ...manifest.asks.map(({ key }) => key)]);
  const used = new Set(placeholdersIn(manifest.firstRun.message));
  const reasons: string[] = [];
  for (const file of files.filter(({ path }) => holdsPlaceholders(path))) {
    // The set gives one reason per key and file: a page that uses an unknown key three times is
    // named once, and two such pages are named separately.
    for (const key of new Set(placeholdersIn(textOf(file)))) {
      used.add(key);
      if (!asked.has(key)) reasons.push(`${file.path} uses {{${key}}}, which no ask provides.`);
    }
  }
  // Runs after the loop because `used` is complete only then; a key that occurs in the first
  // message alone is already in it.
  const idle = manifest.asks.filter(({ key }) => !used.has(key));
  return [...reasons, ...idle.map(({ key }) => `template.json asks for ${key}, which no file uses.`)];
}
