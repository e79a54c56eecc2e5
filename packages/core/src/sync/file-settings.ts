/*
 * Tells the workspace which file settings changed, in one request. A folder without a binding
 * sends nothing, and neither do equal settings.
 */
import type { FileSettings } from '@corvelane/protocol';
import type { WorkspaceSettingsChanges } from '@corvelane/protocol/model/cloud/cloud-workspace-settings';
import { FilesAndLinks } from '@corvelane/protocol/model/settings/preferences';
import { binding, following, type SyncState } from './state.ts';

/** They hold for everybody in the workspace. Fails when the cloud does not take them. */
export async function sendFileSettings(sync: SyncState, before: FileSettings, now: FileSettings): Promise<void> {
  const bound = binding(sync);
  if (!bound) return;
  const { attachmentLocation, attachmentPath, deleteBehaviour } = now;
  const isMoved = attachmentLocation !== before.attachmentLocation || attachmentPath !== before.attachmentPath;
  // Location and path are checked and sent as a pair, even if one changed. A pair that does not
  // pass is left out, while a changed `deleteBehaviour` still goes.
  const place = FilesAndLinks.safeParse({ attachmentLocation, attachmentPath });
  const changes: WorkspaceSettingsChanges = {
    ...(deleteBehaviour !== before.deleteBehaviour && { trashBehaviour: deleteBehaviour }),
    ...(isMoved && place.success && { filesAndLinks: place.data }),
  };
  if (Object.keys(changes).length > 0) await following(sync).client.changeSettings(bound.workspaceId, changes);
}
