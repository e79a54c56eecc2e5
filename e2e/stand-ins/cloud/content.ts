// What lies in a workspace, by path: to fill it as other people would, and to compare folders with it.
import { CanvasDocument } from '@corvelane/protocol/model/canvas/canvas';
import { PAGE_TEXT_KEY } from '@corvelane/protocol/model/pages/page-document';
import { isCanvasPath, isPagePath } from '@corvelane/protocol/model/paths/paths';
import { newResourceId, type ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import { ContentEpoch, type Actor } from '@corvelane/protocol/model/vocabulary';
import { newBlob } from './blobs.ts';
import { saveScene } from './canvases.ts';
import { commitVersion } from './file-versions.ts';
import { refuse } from './refusal.ts';
import { changed, type Cloud, type Resource, type Workspace } from './state.ts';
import { create, liveIn, pathOf } from './tree.ts';

export const findAt = (workspace: Workspace, path: string): Resource | undefined =>
  liveIn(workspace).find((resource) => pathOf(workspace, resource) === path);

export const textOf = ({ history }: Resource): string => history.at(-1)?.after ?? '';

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

/** Makes or changes a page, a canvas or a file, such as "Data/Notes/Monday.md", with the folders above it. */
export async function write(
  cloud: Cloud,
  workspace: Workspace,
  { path, content, actor }: { path: string; content: string | Uint8Array; actor: Actor },
): Promise<void> {
  const resource = make(workspace, path, kindAt(path));
  if (resource.kind === 'file') {
    const blob = newBlob(cloud, resource.id, Buffer.from(content), 'application/octet-stream');
    commitVersion(cloud, workspace, resource, blob);
    return;
  }
  if (resource.kind === 'canvas') {
    const { elements } = CanvasDocument.parse(JSON.parse(content.toString()));
    saveScene(cloud, workspace, resource, { elements, writer: { actor } });
    return;
  }
  await cloud.relay!.edit(workspace, resource, actor, (document) => {
    const text = document.getText(PAGE_TEXT_KEY);
    text.delete(0, text.length);
    text.insert(0, content.toString());
  });
}

/** Lets a page's live document begin anew, empty: devices that held the old one can't go on with it. */
export function beginAnew(cloud: Cloud, workspace: Workspace, path: string): void {
  const page = findAt(workspace, path) ?? refuse('not_found');
  cloud.relay?.shut(workspace, page);
  page.contentEpoch = ContentEpoch.parse(page.contentEpoch + 1);
  page.state = null;
  changed(workspace, { kind: 'resource.content_changed', resourceId: page.id, contentEpoch: page.contentEpoch });
}

/** The current texts of pages and canvases in the trash. */
export const trashedTexts = (workspace: Workspace): string[] =>
  [...workspace.resources.values()].filter(({ kind, trashed }) => trashed && kind !== 'file').map(textOf);

/** Every live folder (null), page (its text) and file (its bytes) by its path. */
export function contentsOf(workspace: Workspace): Map<string, string | Buffer | null> {
  return new Map(
    liveIn(workspace).map((resource) => {
      const { kind, versions } = resource;
      const content = kind === 'file' ? (versions.at(-1)?.blob.bytes ?? '') : textOf(resource);
      return [pathOf(workspace, resource), kind === 'folder' ? null : content];
    }),
  );
}
