// Changes that somebody else makes in the cloud workspace.
import { toPublicPath } from '@corvelane/protocol';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { cloudWorkspaceClient, type ResourceCommand } from '@corvelane/storage/cloud/workspace-client';
import type { CloudWorkspace, StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { findAt } from '../../../../../e2e/stand-ins/cloud/content.ts';

export interface OtherDevice {
  write(path: string, content: string): Promise<void>;
  rename(path: string, name: string): Promise<void>;
  /**
   * `folder` is the path of the new parent. Without `name` the resource keeps the one it has.
   */
  move(path: string, folder: string, name?: string): Promise<void>;
  delete(path: string): Promise<void>;
  /** Brings back what was deleted last. */
  restore(): Promise<void>;
}

/** Paths begin at the workspace's root folders. */
export function otherDevice(cloud: StandInCloud, workspace: CloudWorkspace): OtherDevice {
  // Signs in with another account than the one openDevice takes by default.
  const client = cloudWorkspaceClient({ api: cloud.address, cookie: cloud.jonas.cookie });
  // Something has to be at the path at that moment, or reading the id throws.
  const at = (path: string) => findAt(workspace.state, path)!.id;
  // Ids of what was deleted, the latest at the end; a restore needs the id and gets no path.
  const deleted: ReturnType<typeof at>[] = [];
  const base = () => ({ version: 1, commandId: newCommandId() }) as const;
  const send = async (command: ResourceCommand): Promise<void> => {
    await client.send(workspace.id, command);
  };
  return {
    write: async (path, content) => {
      // Counted before the write, since an entry that came in between would otherwise go unnoticed
      // and the loop below would wait for ever. The text alone is not enough either: writing what
      // a page already says would match at once, before the feed has grown.
      const before = workspace.state.feed.length;
      await workspace.write(path, content);
      // The relay stores a page a moment after it was written.
      while (workspace.contents().get(path)?.toString() !== content || workspace.state.feed.length === before) {
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    },
    rename: (path, name) => send({ kind: 'rename', resourceId: at(path), request: { ...base(), name } }),
    move: (path, folder, name) =>
      send({
        kind: 'move',
        resourceId: at(path),
        request: { ...base(), parentId: at(folder), ...(name !== undefined && { name }) },
      }),
    delete: (path) => {
      // The id is noted before the command is sent, while the path still leads to it.
      deleted.push(at(path));
      return send({ kind: 'delete', resourceId: at(path), request: base() });
    },
    // Takes the latest id off the list: after deleting a.md and then F, the first restore brings
    // back F and the second a.md. It needs a delete before it.
    restore: () => send({ kind: 'restore', resourceId: deleted.pop()!, request: base() }),
  };
}

/** What the cloud holds, as a folder that follows it should. */
export const cloudContents = (workspace: CloudWorkspace): Record<string, string | null> =>
  Object.fromEntries(
    Array.from(workspace.contents())
      .map(([path, content]) => [toPublicPath(path)!, content?.toString() ?? null] as const)
      .filter(([path]) => path !== '' && path !== 'team:'),
  );
