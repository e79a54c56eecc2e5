import { basename } from 'node:path';
import { record, z } from '@corvelane/protocol';
import {
  makeFolder,
  parseStoredJson,
  quarantineFile,
  readFileIfPresent,
  writeFileAtomic,
  type StoredFormat,
} from '@corvelane/storage';
import { APP_FOLDERS, appFolder } from './app-folder.ts';

const StoredWorkspaceMeta = record({
  schemaVersion: z.literal(1),
  workspaceId: z.string(),
  createdAt: z.string(),
});
type StoredWorkspaceMeta = z.infer<typeof StoredWorkspaceMeta>;

/** Who a workspace is. Its name is the folder's, so renaming the folder renames the workspace. */
export type WorkspaceMeta = StoredWorkspaceMeta & { name: string };

const WORKSPACE_META_FORMAT: StoredFormat = { key: 'schemaVersion', version: 1 };

/** Makes the app folder and answers the workspace's identity, a new one when there is none to read. */
export async function prepareWorkspace(root: string): Promise<WorkspaceMeta> {
  for (const folder of APP_FOLDERS) await makeFolder(appFolder(root, folder));
  const path = appFolder(root, 'workspace.json');
  const name = basename(root);
  const bytes = await readFileIfPresent(path);
  if (bytes) {
    const stored = parseStoredJson(path, bytes.toString('utf8'), StoredWorkspaceMeta, WORKSPACE_META_FORMAT);
    if (stored.ok) return { ...stored.value, name };
    await quarantineFile(path);
  }
  // Whoever keeps this folder with Git sees their own files there, unless they decided otherwise.
  const unlisted = appFolder(root, '.gitignore');
  if (!(await readFileIfPresent(unlisted))) await writeFileAtomic(unlisted, '*\n');
  const fresh: StoredWorkspaceMeta = {
    schemaVersion: 1,
    workspaceId: crypto.randomUUID(),
    createdAt: new Date().toISOString(),
  };
  await writeFileAtomic(path, `${JSON.stringify(fresh, null, 2)}\n`);
  return { ...fresh, name };
}
