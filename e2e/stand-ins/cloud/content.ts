// What lies in a workspace, by path: to fill it as other people would, and to compare folders with it.
import { PAGE_TEXT_KEY } from '@corvelane/protocol/model/pages/page-document';
import { isCanvasPath, isPagePath } from '@corvelane/protocol/model/paths/paths';
import { newResourceId, type ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import { newBlob } from './blobs.ts';
import { commitVersion } from './file-versions.ts';
import { refuse } from './refusal.ts';
import type { Relay } from './relay.ts';
import { actorOf, type Cloud, type Person, type Resource, type Workspace } from './state.ts';
import { create, liveIn, pathOf } from './tree.ts';

export const findAt = (workspace: Workspace, path: string): Resource | undefined =>
  liveIn(workspace).find((resource) => pathOf(workspace, resource) === path);

const kindAt = (path: string): ResourceKind => {
  if (isPagePath(path)) return 'markdown';
  return isCanvasPath(path) ? 'canvas' : 'file';
};

function make(workspace: Workspace, path: string, kind: ResourceKind): Resource {
  const there = findAt(workspace, path);
  if (there) return there;
  const cut = path.lastIndexOf('/');
  if (cut < 0) return refuse('root_folder', `${path} lies in none of the workspace's root folders.`);
  const parent = make(workspace, path.slice(0, cut), 'folder');
  return create(workspace, { id: newResourceId(), parentId: parent.id, kind, name: path.slice(cut + 1) });
}

/** Makes or changes a page or a file, such as "Data/Notes/Monday.md", with the folders above it. */
export async function write(
  cloud: Cloud,
  relay: Relay,
  workspace: Workspace,
  { path, content, person }: { path: string; content: string | Uint8Array; person: Person },
): Promise<void> {
  const resource = make(workspace, path, kindAt(path));
  if (resource.kind === 'file') {
    const blob = newBlob(cloud, resource.id, Buffer.from(content), 'application/octet-stream');
    commitVersion(cloud, workspace, resource, blob);
    return;
  }
  if (resource.kind !== 'markdown') return refuse('not_a_file', `${path} is neither a page nor a file.`);
  await relay.edit(workspace, resource, actorOf(person), (document) => {
    const text = document.getText(PAGE_TEXT_KEY);
    text.delete(0, text.length);
    text.insert(0, content.toString());
  });
}

/** Every live folder (null), page (its text) and file (its bytes) by its path. */
export function contentsOf(workspace: Workspace): Map<string, string | Buffer | null> {
  return new Map(
    liveIn(workspace).map((resource) => {
      const { kind, versions, history } = resource;
      const text = history.at(-1)?.after ?? '';
      const content = kind === 'folder' ? null : kind === 'file' ? (versions.at(-1)?.blob.bytes ?? text) : text;
      return [pathOf(workspace, resource), content];
    }),
  );
}
