// Which workspace paths a turn may read. What it is granted is compared letter by letter.
import { posix } from 'node:path';
import { isMachineryPath, isUnderFolder, schemeRelative, type MemoryEntry, type Persona } from '@corvelane/protocol';
import type { ToolContext } from '../context.ts';

type Spaces = Pick<Persona, 'spaces'>;
type FolderLimit = Pick<ToolContext, 'scopeFolders'>;
type Holder = { readonly persona: Spaces } & Pick<ToolContext, 'project'>;
export type Reader = Holder & FolderLimit & Pick<ToolContext, 'readScope'>;

/** Whether a path could lead elsewhere than it says. */
export const hasUnsafeSegment = (path: string): boolean =>
  path.includes('\\') ||
  schemeRelative(path)
    .split('/')
    .some((segment) => segment === '.' || segment === '..');

export const normalizedWorkspacePath = (path: string): string => posix.normalize(path).replace(/^\/+|\/+$/g, '');

/** Web pages that agents build, in any letter case of their extension. */
export const isArtifactPath = (path: string): boolean => /\.html?$/i.test(path);

const underAny = (folders: readonly string[], path: string): boolean =>
  folders.some((folder) => isUnderFolder(folder, path));

const pathAllowed = ({ spaces }: Spaces, path: string): boolean => spaces.length === 0 || underAny(spaces, path);

export const inProjectFolder = ({ project }: Pick<ToolContext, 'project'>, path: string): boolean =>
  project !== undefined && !hasUnsafeSegment(path) && isUnderFolder(project.folder, path);

export const canAccess = (holder: Holder, path: string): boolean =>
  pathAllowed(holder.persona, path) || inProjectFolder(holder, path);

export const inScopeFolder = ({ scopeFolders }: FolderLimit, path: string): boolean =>
  !scopeFolders || (!hasUnsafeSegment(path) && underAny(scopeFolders, path));

const inReadScope = (scopes: readonly string[], path: string): boolean =>
  scopes.some((scope) => (scope === '' ? !isMachineryPath(path) : isUnderFolder(scope, path)));

/** For listings and searches. A file that is named outright is judged by `readRefusal`. */
export const readable = (reader: Reader, path: string): boolean =>
  !hasUnsafeSegment(path) &&
  inReadScope(reader.readScope, path) &&
  inScopeFolder(reader, path) &&
  canAccess(reader, path);

/** Listings leave machinery out, but a turn may read it by name, and what it learns there must not be lost to it. */
export const memoryReadable = (reader: Reader, { sources = [] }: Pick<MemoryEntry, 'sources'>): boolean =>
  sources.every((folder) =>
    isMachineryPath(folder) ? inScopeFolder(reader, folder) && canAccess(reader, folder) : readable(reader, folder),
  );

export const memoryEnabled = ({ memory }: Pick<Persona, 'memory'>): boolean => memory !== false;

/** The folders a search may look in; nothing when it may look everywhere. */
export function effectiveFolders({
  persona: { spaces },
  scopeFolders,
}: { readonly persona: Spaces } & FolderLimit): readonly string[] | undefined {
  if (!scopeFolders) return spaces.length > 0 ? spaces : undefined;
  if (spaces.length === 0) return scopeFolders;
  const common = scopeFolders.flatMap((limit) =>
    spaces.flatMap((space) => {
      if (isUnderFolder(limit, space)) return [space];
      return isUnderFolder(space, limit) ? [limit] : [];
    }),
  );
  return [...new Set(common)];
}

interface TagCount {
  tag: string;
  count: number;
}

/** The workspace's tags as seen from an agent's spaces. */
export async function scopedTags(
  persona: Spaces,
  tags: readonly TagCount[],
  pagesOf: (tag: string) => Promise<readonly string[]>,
): Promise<readonly TagCount[]> {
  if (persona.spaces.length === 0) return tags;
  const seen = await Promise.all(
    tags.map(async ({ tag }) => {
      const pages = await pagesOf(tag);
      return { tag, count: pages.filter((page) => pathAllowed(persona, page)).length };
    }),
  );
  return seen.filter(({ count }) => count > 0);
}
