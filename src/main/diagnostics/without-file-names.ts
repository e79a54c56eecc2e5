import { homedir } from 'node:os';
import { Trash } from '@corvelane/core/trash/trash';
import { ancestorFolders, documentBasename, isMachineryPath, nameAt, schemeRelative } from '@corvelane/protocol';
import { scrubText } from '@corvelane/shared/scrub-paths';
import { FileStore } from '@corvelane/storage';
import type { Shell } from '../shell.ts';

/** Windows load the person's files from such addresses. */
const FILE_ADDRESS = /(\.cvl-(?:asset|attachment)\.localhost:\d+\/)[^\s"'`<>)]+/g;
const FILE = '<workspace file>';
/** A page that has another name by now, or is gone. Where its name begins in a sentence cannot be told. */
const OTHER_PAGE = /(?<=^|[\]:] |["'“])[^"'“”:<>[\]\n]*?\.(?:md|excalidraw)(?![\p{L}\p{N}_])/gmu;
const MEANT_BY_PATTERNS = /[\\^$.*+?()[\]{}|/]/g;
/** Shorter ones are parts of everything, and tell nothing. */
const SHORTEST_NAME = 4;

type Places = Pick<Shell, 'workspace' | 'personalRoot'>;

/**
 * A part of the log as it may leave this computer: without the places of the person's folders and what lies in them. The
 * engine's sentences name single pages, tasks and agents.
 */
export async function withoutFileNames(text: string, places: Places): Promise<string> {
  const { workspace, personalRoot } = places;
  const scrubbed = scrubText(text.replace(FILE_ADDRESS, `$1${FILE}`), {
    home: homedir(),
    workspaceRoots: [personalRoot, workspace.path ?? []].flat(),
  });
  const named = (await namesIn(places)).filter(namedIn(scrubbed));
  // The longest first: a page's name may be part of another one's.
  const forms = named.toSorted((a, b) => b.length - a.length).map((name) => name.replace(MEANT_BY_PATTERNS, '\\$&'));
  const known = new RegExp(`(?<![\\p{L}\\p{N}_])(?:${forms.join('|')})(?![\\p{L}\\p{N}_])`, 'gu');
  return (forms.length > 0 ? scrubbed.replace(known, FILE) : scrubbed).replace(OTHER_PAGE, FILE);
}

/**
 * Whether a text holds a name, for a hundred thousand of them. Most have some letters together that the text has nowhere,
 * and the shell serves the windows meanwhile.
 */
function namedIn(text: string): (name: string) => boolean {
  const partsOf = (whole: string): string[] =>
    Array.from({ length: whole.length - SHORTEST_NAME + 1 }, (_, at) => whole.slice(at, at + SHORTEST_NAME));
  const parts = new Set(partsOf(text));
  return (name) => partsOf(name).every((part) => parts.has(part)) && text.includes(name);
}

/** All that the person has given a name: files and folders, and what lies in the trash. */
async function namesIn({ workspace: { path: root }, personalRoot }: Places): Promise<string[]> {
  if (root === null) return [];
  const files = new FileStore(root, { personalRoot });
  const there = await Promise.all(files.schemes.map((scheme) => files.walk(scheme).catch(() => [])));
  const trash = new Trash(root);
  const gone = (await Promise.all([trash.list(), trash.listFolders()]).catch(() => [])).flat();
  const goneFolders = new Set(gone.flatMap(({ originalPath }) => ancestorFolders(originalPath)));
  // The folders of agents and tasks are called that everywhere.
  const own = there.flat().filter(({ path, kind }) => kind === 'file' || !isMachineryPath(path));
  const paths = [
    ...own.map(({ path }) => path),
    ...gone.map(({ originalPath }) => originalPath),
    ...Array.from(goneFolders).filter((path) => !isMachineryPath(path)),
  ];
  const names = paths.flatMap((path) => [schemeRelative(path), nameAt(path), documentBasename(path)]);
  return [...new Set(names)].filter((name) => name.length >= SHORTEST_NAME);
}
