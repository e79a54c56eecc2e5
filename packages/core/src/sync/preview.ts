// What following a cloud workspace would mean for this folder, before anything is done.
import {
  ancestorFolders,
  isAgentPath,
  isIntegrationPath,
  isMachineryPath,
  isMemoryPath,
  isRootPath,
  isTaskPath,
  isWorkspaceMemoryPath,
  nameAt,
  parentPathOf,
  type PathLayout,
  skillBundleKey,
  toDiskPath,
  toPublicPath,
} from '@corvelane/protocol';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { ManifestEntry, WorkspaceManifest } from '@corvelane/protocol/model/cloud/cloud-feed';
import { collisionKey, type ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { SkipReason, UploadPreview } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { FileStore } from '@corvelane/storage';
import { kindOf, nameProblem, type SiblingNames } from '../replica/names.ts';
import { parentsFirst } from '../replica/pull/parents-first.ts';
import { suggestedName } from '../replica/registry/unsynced.ts';
import { LARGEST_PAGE_BYTES } from '../workspace/huge-pages.ts';

/** Two paths that differ only in capitals or in how letters are composed have one key. */
const keyOf = (path: string): string => path.split('/').map(collisionKey).join('/');
/**
 * A folder's path is the start of the paths inside it, so this order puts the folder first. The
 * skipping in previewUpload depends on that.
 */
const byPath = (one: { path: string }, other: { path: string }): number => one.path.localeCompare(other.path);

interface CloudPaths {
  /**
   * Holds the root folders too, which the other two maps leave out, because children find their
   * parent's path here.
   */
  paths: Map<ManifestEntry['id'], string>;
  /** By the key of their path. */
  kinds: Map<string, ResourceKind>;
  /** By folder. */
  names: Map<string, string[]>;
}

/** Where the workspace's content stands, or would, in a folder laid out so. */
function cloudPaths({ entries }: WorkspaceManifest, layout: PathLayout): CloudPaths {
  const found: CloudPaths = { paths: new Map(), kinds: new Map(), names: new Map() };
  // Parents have to come first, since a child's path is built from the one already found for its
  // parent.
  for (const { id, parentId, name, kind } of parentsFirst(entries)) {
    const parent = parentId === null ? null : found.paths.get(parentId);
    // Null means the entry is at the top, undefined that its parent got no path. In the second
    // case everything below is dropped as well.
    if (parent === undefined) continue;
    // Names are joined on the disk form of the parent's path and the result is turned back, so the
    // layout decides where an entry shows. A page on disk at Data/Plan.md comes out as Plan.md.
    const folder = parent === null ? '' : toDiskPath(parent, layout);
    const path = toPublicPath(folder ? `${folder}/${name}` : name, layout);
    if (path === undefined) continue;
    found.paths.set(id, path);
    if (isRootPath(path)) continue;
    found.kinds.set(keyOf(path), kind);
    const beside = found.names.get(parentPathOf(path));
    if (beside) beside.push(name);
    else found.names.set(parentPathOf(path), [name]);
  }
  return found;
}

/** What the first sync with the workspace would send, and what it would not. */
export async function previewUpload(files: FileStore, manifest: WorkspaceManifest): Promise<UploadPreview> {
  const { disk } = files;
  const cloud = cloudPaths(manifest, files.layout);
  const walked = (await Promise.all(disk.ownSchemes.map((scheme) => disk.walk(scheme)))).flat();
  // Workspace memory is neither counted nor reported as skipped.
  const entries = walked.filter(({ path }) => !isWorkspaceMemoryPath(path)).toSorted(byPath);
  // Includes siblings the loop has yet to reach, so that a suggested name avoids those too.
  const here = Map.groupBy(entries, ({ path }) => parentPathOf(path));
  /** The names that each folder will have in the cloud. */
  const sent = new Map(Array.from(cloud.names, ([folder, names]) => [folder, siblings(names)]));
  const preview = emptyPreview(manifest.storage);
  // Whatever lies in a skipped folder is passed over without an entry of its own: taken is
  // reported, taken/inside.md is not.
  const skippedFolders = new Set<string>();
  const isInSkipped = (path: string): boolean => ancestorFolders(path).some((folder) => skippedFolders.has(folder));

  for (const { path, kind: onDisk, size } of entries) {
    if (isInSkipped(path)) continue;
    const isFolder = onDisk === 'directory';
    const kind = isFolder ? 'folder' : kindOf(path);
    const [folder, name] = [parentPathOf(path), nameAt(path)];
    const names = sent.get(folder) ?? siblings([]);
    // Stored at once, so that later siblings in a folder new to the cloud check against the same
    // map.
    sent.set(folder, names);
    const suggestion = (): { suggestion?: string } => {
      const others = here.get(folder)!.map((entry) => nameAt(entry.path));
      // The entry's own name is left out of the local ones, but a name the cloud holds still
      // counts as in use.
      const beside = [...others.filter((other) => other !== name), ...(cloud.names.get(folder) ?? [])];
      const free = suggestedName(kind, name, beside);
      return free === null ? {} : { suggestion: free };
    };

    const held = cloud.kinds.get(keyOf(path));
    // A path the cloud holds skips the other checks. Whether that is a clash or a match is decided
    // next, by kind.
    const reason = held ? 'taken_in_workspace' : await reasonAgainst(disk, kind, path, size, names, manifest);
    // Same path and same kind means the two are joined, whatever their contents. They add nothing
    // to the page, folder or byte counts.
    if (held === kind) {
      if (!isFolder) preview.alsoInWorkspace += 1;
      preview.alsoHeld.push({ path, folder: isFolder, ...suggestion() });
    } else if (reason === null) count(preview, kind, path, size);
    else {
      // Another name would not help a file that is too large or a canvas that cannot be parsed.
      const isNamed = reason !== 'too_large' && reason !== 'unreadable';
      const why = { ...(reason === 'too_large' && { size }), ...(isNamed && suggestion()) };
      preview.skipped.push({ path, reason, folder: isFolder, ...why });
      if (isFolder) skippedFolders.add(path);
      // Leaves the name unregistered, so a skipped entry does not stand in the way of a later
      // sibling.
      continue;
    }
    names.set(collisionKey(name), name);
  }

  const links = (await Promise.all(disk.ownSchemes.map((scheme) => disk.links(scheme)))).flat();
  for (const path of links) {
    if (isInSkipped(path) || isWorkspaceMemoryPath(path)) continue;
    preview.skipped.push({ path, reason: 'link', folder: false });
  }
  // The links were added after the sorted entries, so the list needs sorting again.
  preview.skipped.sort(byPath);
  return preview;
}

const siblings = (names: readonly string[]): SiblingNames => new Map(names.map((name) => [collisionKey(name), name]));

const emptyPreview = (storage: WorkspaceManifest['storage']): UploadPreview => ({
  pages: 0,
  memories: 0,
  canvases: 0,
  files: 0,
  folders: 0,
  bytes: 0,
  alsoInWorkspace: 0,
  alsoHeld: [],
  definitions: { agents: 0, skills: 0, tasks: 0, integrations: 0 },
  storage,
  skipped: [],
});

/**
 * Answers with the first obstacle, names before sizes, so a file with both problems is reported
 * for its name. A size equal to the limit passes. Canvases have no size check here, and are read
 * only once their name has passed.
 */
async function reasonAgainst(
  files: FileStore,
  kind: ResourceKind,
  path: string,
  size: number,
  names: SiblingNames,
  { storage }: WorkspaceManifest,
): Promise<SkipReason | null> {
  const problem = nameProblem(kind, nameAt(path), names);
  if (problem) return problem.reason;
  if (kind === 'file' && size > storage.maxFileBytes) return 'too_large';
  if (kind === 'markdown' && size > LARGEST_PAGE_BYTES) return 'too_large';
  return kind === 'canvas' && !(await isReadable(files, path)) ? 'unreadable' : null;
}

/**
 * A failed read and a failed parse both come out as false, so one bad canvas does not end the
 * whole preview.
 */
async function isReadable(files: FileStore, path: string): Promise<boolean> {
  try {
    parseCanvas(await files.read(path));
    return true;
  } catch {
    return false;
  }
}

/**
 * An agent, skill, task or memory page is counted as a page too, so those numbers are shares of
 * pages and not additions to it.
 */
function count(preview: UploadPreview, kind: ResourceKind, path: string, size: number): void {
  if (kind === 'folder') preview.folders += 1;
  else preview.bytes += size;
  if (kind === 'canvas') preview.canvases += 1;
  if (kind === 'file') preview.files += 1;
  if (kind !== 'markdown') return;
  const { definitions } = preview;
  preview.pages += 1;
  if (isMemoryPath(path)) preview.memories += 1;
  if (isAgentPath(path)) definitions.agents += 1;
  if (skillBundleKey(path) !== undefined) definitions.skills += 1;
  if (isTaskPath(path)) definitions.tasks += 1;
  if (isIntegrationPath(path)) definitions.integrations += 1;
}

/** The folders of content that a device may leave out, there or here. */
export async function selectableFolders(files: FileStore, manifest: WorkspaceManifest): Promise<string[]> {
  const { paths } = cloudPaths(manifest, files.layout);
  // Entries without a parent are the workspace's roots, which are not offered, and neither are
  // machinery folders.
  const inCloud = manifest.entries.flatMap(({ id, kind, parentId }) => {
    const path = paths.get(id);
    return kind === 'folder' && parentId !== null && path !== undefined && !isMachineryPath(path) ? [path] : [];
  });
  const here = (await files.disk.walk('')).filter(({ kind }) => kind === 'directory').map(({ path }) => path);
  // The set merges folders that stand on both sides under the same path.
  return [...new Set([...inCloud, ...here])].toSorted((one, other) => one.localeCompare(other));
}
