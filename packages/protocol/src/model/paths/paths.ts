// A workspace path is a scheme prefix, which names the tree, followed by a path relative to that tree's root.
// These functions assume well-formed paths; the path records of pages.ts refuse the others where they enter.
import type { DefinitionScope } from '../vocabulary.ts';

/** The workspace's machinery, shared by everyone who uses the workspace. */
export const TEAM_SCHEME = 'team:';
/** The person's own folder: agents, skills, connectors and memory that belong to no workspace. */
export const USER_SCHEME = 'user:';
export type Scheme = '' | typeof TEAM_SCHEME | typeof USER_SCHEME;

/** Where each scheme's tree lies below one folder on disk; an empty folder is that folder itself. */
export type PathLayout = ReadonlyMap<Scheme, string>;

export const DATA_DIR = 'Data';
export const TEAM_DIR = 'Team';
export const WORKSPACE_LAYOUT: PathLayout = new Map<Scheme, string>([
  ['', DATA_DIR],
  [TEAM_SCHEME, TEAM_DIR],
]);
export const PERSONAL_LAYOUT: PathLayout = new Map<Scheme, string>([[USER_SCHEME, '']]);

export const isTeamPath = (path: string): boolean => path.startsWith(TEAM_SCHEME);
export const isUserPath = (path: string): boolean => path.startsWith(USER_SCHEME);
export const isMachineryPath = (path: string): boolean => schemeOf(path) !== '';

export function schemeOf(path: string): Scheme {
  if (isTeamPath(path)) return TEAM_SCHEME;
  return isUserPath(path) ? USER_SCHEME : '';
}

export const schemeRelative = (path: string): string => path.slice(schemeOf(path).length);

const NAMESPACES = { '': 'content', [TEAM_SCHEME]: 'team', [USER_SCHEME]: 'user' } as const;
export const namespaceOf = (path: string): 'content' | 'team' | 'user' => NAMESPACES[schemeOf(path)];

export function scopeOfPath(path: string): DefinitionScope | undefined {
  if (isTeamPath(path)) return 'workspace';
  return isUserPath(path) ? 'personal' : undefined;
}

/** The place of a workspace path on disk, relative to the layout's folder. */
export function toDiskPath(path: string, layout: PathLayout = WORKSPACE_LAYOUT): string {
  const scheme = schemeOf(path);
  const folder = layout.get(scheme);
  if (folder === undefined) throw new Error(`no folder for ${scheme || 'content'} paths here`);
  const rest = schemeRelative(path);
  return folder && rest ? `${folder}/${rest}` : folder || rest;
}

/** The workspace path of a place on disk, or nothing when it lies outside every tree of the layout. */
export function toPublicPath(diskPath: string, layout: PathLayout = WORKSPACE_LAYOUT): string | undefined {
  for (const [scheme, folder] of layout) {
    if (!folder) return scheme + diskPath;
    if (diskPath === folder) return scheme;
    if (diskPath.startsWith(`${folder}/`)) return scheme + diskPath.slice(folder.length + 1);
  }
  return undefined;
}

export function parentPathOf(path: string): string {
  const rest = schemeRelative(path);
  return schemeOf(path) + rest.slice(0, Math.max(0, rest.lastIndexOf('/')));
}

/** The last name in a path; the empty text for the root of a tree. */
export const nameAt = (path: string): string => schemeRelative(path).split('/').at(-1) ?? '';

export const isRootPath = (path: string): boolean => schemeRelative(path) === '';

export const childPathOf = (parent: string, name: string): string =>
  isRootPath(parent) ? parent + name : `${parent}/${name}`;

/** Folders may be given with one trailing slash. */
export const withoutTrailingSlash = (folder: string): string => (folder.endsWith('/') ? folder.slice(0, -1) : folder);

/** Whether the path is the folder or lies in it. The content root is not expressed by this test. */
export function isUnderFolder(folder: string, path: string): boolean {
  const bare = withoutTrailingSlash(folder);
  return path === bare || path.startsWith(`${bare}/`);
}

/** The path after the page, file or folder at `from` moved to `to`, with all that lies in it. */
export const movedPath = (path: string, from: string, to: string): string =>
  isUnderFolder(from, path) ? to + path.slice(from.length) : path;

/** The folders above a path, outermost first, without the scheme's root. */
export function ancestorFolders(path: string): string[] {
  const segments = withoutTrailingSlash(path).split('/').slice(0, -1).filter(Boolean);
  return segments.map((_, index) => segments.slice(0, index + 1).join('/'));
}

// Extensions count in exactly this letter case: "Plan.MD" is a text file like any other.
export const MD_EXTENSION = '.md';
export const CANVAS_EXTENSION = '.excalidraw';
export const isPagePath = (path: string): boolean => path.endsWith(MD_EXTENSION);
export const isCanvasPath = (path: string): boolean => path.endsWith(CANVAS_EXTENSION);
export const isDocumentPath = (path: string): boolean => isPagePath(path) || isCanvasPath(path);

export const isPageDirectlyIn = (folder: string, path: string): boolean =>
  path.startsWith(`${folder}/`) && isPagePath(path) && !path.includes('/', folder.length + 1);
