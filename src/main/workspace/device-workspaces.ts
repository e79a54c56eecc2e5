import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { CloudWorkspace, RecentWorkspace } from '@corvelane/shared/bridge/workspaces';
import { cloudBindingOf } from './cloud-binding.ts';

/** The workspaces that this device knows and still has. */
export const deviceWorkspaces = (recent: readonly string[], current: string | null): RecentWorkspace[] =>
  recent
    .filter((path) => existsSync(path))
    .map((path) => ({
      path,
      parent: dirname(path),
      name: basename(path),
      current: path === current,
      cloud: cloudBindingOf(path),
    }));

/** Finds for each cloud workspace the folder that follows it, the open one before all others. */
export function placeOnDevice(
  list: readonly Pick<CloudWorkspace, 'id' | 'name' | 'role'>[],
  device: readonly RecentWorkspace[],
): CloudWorkspace[] {
  return list.map((entry) => {
    const folders = device.filter(({ cloud }) => cloud?.id === entry.id);
    const folder = folders.find(({ current }) => current) ?? folders[0];
    return { ...entry, localPath: folder?.path ?? null, current: folder?.current ?? false };
  });
}
