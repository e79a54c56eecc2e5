// Why a tool may not touch a path. A refusal is an ordinary tool result: the model reads the sentence and adapts.
import {
  AGENTS_DIR,
  definitionOfDonePath,
  folderPagePath,
  INTEGRATIONS_DIR,
  isUnderFolder,
  MAX_NAME_BYTES,
  MEMORY_ROOT,
  PERSONAL_AGENTS_DIR,
  PERSONAL_INTEGRATIONS_DIR,
  PERSONAL_MEMORY_ROOT,
  projectNotesDir,
  schemeOf,
  schemeRelative,
  withoutTrailingSlash,
} from '@corvelane/protocol';
import { toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { isHiddenPath } from '@corvelane/storage';
import type { ToolContext } from '../context.ts';
import { canAccess, hasUnsafeSegment, inScopeFolder, isArtifactPath, memoryEnabled } from './access.ts';

type Refusal = string | undefined;
type Rule = (context: ToolContext, path: string) => Refusal;

/** Judges a path by where it really leads at this moment. The rules themselves know names alone. */
const judged =
  (rule: Rule) =>
  async (context: ToolContext, path: string): Promise<Refusal> => {
    const refused = spellingRefusal(path) ?? rule(context, path);
    if (refused) return refused;
    const { path: place } = await context.engine['file.place']({ path });
    if (isSamePlace(path, place)) return undefined;
    // By its own path a file has its own history, review and notes.
    return place === null || rule(context, place)
      ? `Access denied: a link leads from ${path} to a place that is closed to you.`
      : `${path} is reached through a link. Use its own path: ${place}.`;
  };

/** The engine knows a file by one spelling of its path; models like to begin theirs with a slash. */
function spellingRefusal(path: string): Refusal {
  const own = schemeOf(path) + schemeRelative(path).split('/').filter(Boolean).join('/');
  return own === '' || own === withoutTrailingSlash(path)
    ? undefined
    : `${path} has a slash too many. Use its own path: ${own}.`;
}

const isSamePlace = (path: string, place: string | null): boolean => place !== null && onDisk(place) === onDisk(path);

/** Fails for a mentioned file that is somewhere else: the person chose it by its name, or an agent did for a task. */
export async function assertNoLink({ engine }: Pick<ToolContext, 'engine'>, path: string): Promise<void> {
  const { path: place } = await engine['file.place']({ path });
  if (!isSamePlace(path, place)) throw new Error('a link leads from it to another place');
}

/** For reading a path. */
export const readRefusal = judged(readRefusalByName);
/** For changing, deleting, moving away or creating a path. */
export const refusal = judged(refusalByName);
/** For writing text into a path, and for the place that a copy or a move goes to. */
export const writeRefusal = judged(writeRefusalByName);

export function readRefusalByName(context: ToolContext, path: string): Refusal {
  return unsafeRefusal(path) ?? memoryRefusal(context, path) ?? boundsRefusal(context, path);
}

export function refusalByName(context: ToolContext, path: string): Refusal {
  return (
    unsafeRefusal(path) ??
    hiddenRefusal(path) ??
    projectRefusal(context, path) ??
    memoryRefusal(context, path) ??
    definitionRefusal(path) ??
    boundsRefusal(context, path) ??
    coordinatorRefusal(context, path)
  );
}

export function writeRefusalByName(context: ToolContext, path: string): Refusal {
  const refused = refusalByName(context, path);
  if (refused || !isArtifactPath(path) || toolFamilyOn(context.persona, 'artifacts')) return refused;
  return `${path} is an artifact, and building artifacts is switched off for you. Write a markdown page instead.`;
}

export const partialReadRefusal = (path: string): string =>
  `${path} was read in part this conversation; change it with edit_file, or read every page first.`;

/** Names the folders that a conversation is limited to. */
export function foldersPhrase(folders: readonly string[]): string {
  if (folders.length === 0) return 'no folders';
  if (folders.length > 3) return `${folders.length} folders`;
  const last = folders.at(-1)!;
  return folders.length === 1 ? last : `${folders.slice(0, -1).join(', ')} and ${last}`;
}

const unsafeRefusal = (path: string): Refusal =>
  hasUnsafeSegment(path) ? `Refused: ${path}. Paths may not contain '..' segments.` : undefined;

/** Other programs obey hidden files, some by running what these name. */
const hiddenRefusal = (path: string): Refusal =>
  isHiddenPath(path)
    ? `Refused: ${path}. Hidden files and folders are for the person alone. Choose a name that list_files would show.`
    : undefined;

function projectRefusal({ project, projectFolders = project ? [project.folder] : [] }: ToolContext, path: string) {
  const machinery = projectFolders.flatMap((folder) => [folderPagePath(folder), definitionOfDonePath(folder)]);
  return machinery.some((protectedPath) => onDisk(protectedPath) === onDisk(path))
    ? `${path} belongs to a project. Only the project tools and the project page change it; read_file may read it.`
    : undefined;
}

function memoryRefusal({ persona }: ToolContext, path: string): Refusal {
  if (!isProtectedBy([MEMORY_ROOT, PERSONAL_MEMORY_ROOT], path)) return undefined;
  return memoryEnabled(persona)
    ? `${path} is memory. Use read_memory, write_memory, edit_memory and forget_memory; the file tools cannot touch it.`
    : `${path} is memory, and yours is switched off. You keep nothing between runs.`;
}

function definitionRefusal(path: string): Refusal {
  if (isProtectedBy([AGENTS_DIR, PERSONAL_AGENTS_DIR], path)) {
    return `${path} holds an agent's settings, which only the person changes. To suggest a change, call offer_agent; the person reviews it and saves it.`;
  }
  return isProtectedBy([INTEGRATIONS_DIR, PERSONAL_INTEGRATIONS_DIR], path)
    ? `${path} holds an integration's settings, which only the person changes, in Settings.`
    : undefined;
}

function boundsRefusal(context: ToolContext, path: string): Refusal {
  const { persona, scopeFolders } = context;
  if (!inScopeFolder(context, path)) {
    return scopeFolders?.length
      ? `Access denied: ${path} is outside this conversation's folder limit (${foldersPhrase(scopeFolders)}).`
      : `Access denied: ${path}. This conversation is limited to no folders, so no path is readable or writable.`;
  }
  return canAccess(context, path)
    ? undefined
    : `Access denied: ${path} is outside your spaces (${persona.spaces.join(', ')}).`;
}

function coordinatorRefusal({ project }: ToolContext, path: string): Refusal {
  if (project?.role !== 'coordinator' || isUnderFolder(projectNotesDir(project.folder), path)) return undefined;
  return `${path}: as the coordinator you write only under Notes/ in the project folder. Start a thread for this work with create_task.`;
}

const isProtectedBy = (folders: readonly string[], path: string): boolean =>
  folders.some((folder) => isUnderFolder(onDisk(folder), onDisk(path)));

/**
 * The same text for every spelling that may name one file. Many disks ignore letter case and the composition of
 * letters, and Windows also dots and spaces at the end of a name and what follows a colon, so a protected file must not
 * be reachable under another spelling. Through upper case "ſ" meets "s".
 */
function onDisk(path: string): string {
  const names = schemeRelative(path)
    .split('/')
    .map((name) =>
      name
        .split(':')[0]!
        .slice(0, MAX_NAME_BYTES)
        .replace(/[. ]+$/, ''),
    );
  const segments = names.filter(Boolean).join('/');
  return schemeOf(path) + segments.normalize('NFC').toUpperCase().toLowerCase().normalize('NFC');
}
