// Wiki links name a document loosely: by title or path, whatever its letter case, accents and punctuation.
import { isMachineryPath } from '../model/paths/paths.ts';
import { documentBasename } from './names.ts';

export const DOCUMENT_EXT_RE = /\.(md|excalidraw)$/i;

/** Accents, and what only says how a sign is drawn. The vowel signs of other scripts are part of their words. */
const DECORATION = /[\u0300-\u036f\u20d0-\u20f0\ufe00-\ufe0f\u{e0100}-\u{e01ef}]/gu;
/** Hebrew has marks inside of words, which stay; the letters that look like an apostrophe are often typed as one. */
const SEPARATORS = /(?:[^\p{L}\p{M}\p{N}\u0590-\u05ff]|[\u02b9-\u02c1])+/gu;

/** The form in which two names are compared. */
export const slugify = (text: string): string =>
  text.normalize('NFKD').replace(DECORATION, '').toLowerCase().replace(SEPARATORS, '-').replace(/^-|-$/g, '');

/** Parts a link's target from its heading ("#") or block ("^"), whose mark stays with the fragment. */
export function splitWikiTarget(target: string): { page: string; fragment: string } {
  const mark = target.search(/[#^]/);
  return mark < 0 ? { page: target, fragment: '' } : { page: target.slice(0, mark), fragment: target.slice(mark) };
}

/** Documents by the slug of their name and of their path. Build it once to resolve many targets. */
export interface WikiLinkTargets {
  readonly byBasename: ReadonlyMap<string, readonly string[]>;
  readonly byPath: ReadonlyMap<string, readonly string[]>;
  /** By the slugs of their folder's name and their own. */
  readonly byEnd: ReadonlyMap<string, readonly string[]>;
  /** What was looked up before: many links have the same target. */
  readonly known: Map<string, Named>;
}

/** The documents that a target may mean, the first choice first. */
interface Named {
  readonly paths: readonly string[];
  /** How many segments of a path the target gives. */
  readonly segments: number;
}

export function indexWikiLinkTargets(documentPaths: Iterable<string>): WikiLinkTargets {
  const steps = indexingWikiLinkTargets(documentPaths);
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

const PATHS_A_STEP = 500;

/** The same in small steps, for whoever cannot be away for as long as a large workspace takes. */
export function* indexingWikiLinkTargets(
  documentPaths: Iterable<string>,
  isWanted: (path: string) => boolean = () => true,
): Generator<void, WikiLinkTargets, void> {
  // There are far fewer folders than documents.
  const folders = new Map<string, string>();
  const slugOfFolder = (folder: string): string => {
    let slug = folders.get(folder);
    if (slug === undefined) folders.set(folder, (slug = slugify(folder)));
    return slug;
  };
  const byBasename = new Map<string, string[]>();
  const byPath = new Map<string, string[]>();
  const byEnd = new Map<string, string[]>();
  const add = (documents: Map<string, string[]>, slug: string, path: string): void => {
    const namesakes = documents.get(slug);
    if (namesakes) namesakes.push(path);
    else documents.set(slug, [path]);
  };
  let looked = 0;
  for (const path of documentPaths) {
    if ((looked += 1) % PATHS_A_STEP === 0) yield;
    if (!isWanted(path)) continue;
    const name = slugify(documentBasename(path));
    const folder = path.slice(0, Math.max(0, path.lastIndexOf('/')));
    const whole = slugOfFolder(folder);
    add(byBasename, name, path);
    add(byPath, whole && name ? `${whole}-${name}` : whole || name, path);
    add(byEnd, folder ? `${slugOfFolder(lastSegments(folder, 1))}/${name}` : name, path);
  }
  return { byBasename, byPath, byEnd, known: new Map() };
}

/**
 * The one document that a link in the page `from` means by its target. What is spelled just so comes before what only
 * slugs alike; then the page's own folder, the shortest path, and the first in order.
 */
export function resolveWikiLink(
  target: string,
  documents: Iterable<string> | WikiLinkTargets,
  from = '',
): string | undefined {
  const index = 'byPath' in documents ? documents : indexWikiLinkTargets(documents);
  const { paths, segments } = documentsNamed(target, index);
  if (paths.length < 2) return paths[0];
  const folder = from.slice(0, from.lastIndexOf('/') + 1);
  const depth = folder.split('/').length + segments - 1;
  return paths.find((path) => path.startsWith(folder) && path.split('/').length === depth) ?? paths[0];
}

/** The shortest target that means this document alone, wherever the link stands. */
export function wikiTargetFor(path: string, { byBasename, byPath }: WikiLinkTargets): string {
  const isAlone = (sameSlug: readonly string[] = []): boolean => sameSlug.every((other) => other === path);
  const name = documentBasename(path);
  if (isAlone(byBasename.get(slugify(name)))) return name;
  // By its name alone a page outside of all folders could be taken for its namesake beside the link.
  const place = path.includes('/') ? path : `/${path}`;
  const whole = withoutExtension(place);
  return isAlone(byPath.get(slugify(whole))) ? whole : place;
}

/** What a target may mean; which of them it is depends on where the link stands. */
function documentsNamed(target: string, documents: WikiLinkTargets): Named {
  let named = documents.known.get(target);
  if (!named) documents.known.set(target, (named = lookUp(target, documents)));
  return named;
}

interface Wanted {
  segments: readonly string[];
  extension: string;
  isPath: boolean;
}

function wantedBy(target: string): Wanted {
  // Inside of a table a backslash stands before the bar that parts the label.
  const page = splitWikiTarget(target).page.trimEnd().replace(/\\$/, '').trimEnd();
  const extension = DOCUMENT_EXT_RE.exec(page)?.[0].toLowerCase() ?? '';
  const name = page.slice(0, page.length - extension.length);
  if (!name.includes('/')) return { segments: [name], extension, isPath: false };
  const segments = name.split('/').filter((segment) => !['', '.', '..'].includes(segment.trim()));
  return { segments, extension, isPath: true };
}

/** A target can only mean a document if one of these is the slug of its name or of its path. */
function slugsMeantBy(target: string): string[] {
  const { segments } = wantedBy(target);
  const name = slugify(segments.at(-1) ?? '');
  return segments.length > 1 ? [name, slugify(segments.join('/'))] : [name];
}

/** A name that begins so has a slug that begins so. The others may lose their first sign. */
const BEGINS_SLUG = /(?![\u02b9-\u02c1])[\p{L}\p{N}]/u;

export interface Namesakes {
  /** Whether a link with this target may mean one of them. */
  hasTarget: (target: string) => boolean;
  hasDocument: (path: string) => boolean;
}

/** Tells quickly who among many has the name of one of a few documents: most names begin with another letter. */
export function namesakesOf(paths: readonly string[]): Namesakes {
  const slugsOfDocument = (path: string): string[] => [
    slugify(documentBasename(path)),
    slugify(withoutExtension(path)),
  ];
  const slugs = new Set(paths.flatMap(slugsOfDocument));
  const beginnings = new Set(Array.from(slugs, ([letter]) => letter));
  const mayBeginAt = (text: string, at: number): boolean => {
    const letter = text.charAt(at).normalize('NFKD').charAt(0);
    return !BEGINS_SLUG.test(letter) || beginnings.has(letter.toLowerCase());
  };
  const has = (text: string, slugsIn: (text: string) => readonly string[]): boolean =>
    (mayBeginAt(text, 0) || mayBeginAt(text, text.lastIndexOf('/') + 1)) &&
    slugsIn(text).some((slug) => slugs.has(slug));
  return {
    hasTarget: (target) => has(target, slugsMeantBy),
    hasDocument: (path) => has(path, slugsOfDocument),
  };
}

function lookUp(target: string, documents: WikiLinkTargets): Named {
  const { segments, extension, isPath } = wantedBy(target);
  const name = segments.join('/');
  const having = (paths: readonly string[] = []): readonly string[] =>
    paths.filter((path) => path.toLowerCase().endsWith(extension));

  let paths = isPath ? having(documents.byPath.get(slugify(name))) : [];
  if (paths.length === 0)
    paths = having(segments.length > 1 ? endingIn(name, documents) : documents.byBasename.get(slugify(name)));
  return { paths: firstChoices(paths, name, segments.length), segments: segments.length };
}

function endingIn(path: string, { byEnd }: WikiLinkTargets): readonly string[] | undefined {
  const slugs = slugsOf(path);
  const { length } = slugs.split('/');
  return byEnd
    .get(lastSegments(slugs, 2))
    ?.filter((candidate) => slugsOf(lastSegments(withoutExtension(candidate), length)) === slugs);
}

/** Those whose spelling is nearest to the name, the shortest first. What the application hides comes after all else. */
function firstChoices(paths: readonly string[], name: string, segments: number): readonly string[] {
  // Names of signs alone all have the empty slug, which says nothing.
  const isVague = !slugify(name);
  if (paths.length < 2 && !isVague) return paths;
  const wanted = name.normalize();
  const distanceOf = (path: string): number => {
    const spelled = lastSegments(withoutExtension(path), segments).normalize();
    const spelling = spelled === wanted ? 0 : spelled.toLowerCase() === wanted.toLowerCase() ? 1 : 2;
    return spelling + (isMachineryPath(path) ? 3 : 0);
  };
  const near = Map.groupBy(paths, distanceOf);
  const nearest = Math.min(...near.keys());
  if (isVague && nearest % 3 === 2) return [];
  return (near.get(nearest) ?? []).toSorted((a, b) => a.length - b.length || (a < b ? -1 : 1));
}

const withoutExtension = (path: string): string => path.replace(DOCUMENT_EXT_RE, '');
const lastSegments = (path: string, count: number): string => path.split('/').slice(-count).join('/');
const slugsOf = (path: string): string => path.split('/').map(slugify).join('/');
