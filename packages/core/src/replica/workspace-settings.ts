// What holds for everybody in the workspace stands in its settings in the cloud, and from there in those of each folder.
import { type FileSettings, sameValue } from '@corvelane/protocol';
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import { FilesAndLinks } from '@corvelane/protocol/model/settings/preferences';
import { changeSettings, DEFAULT_SETTINGS, loadSettings } from '../workspace/settings.ts';
import { ReplicaEnded, type ReplicaState, workspaceId } from './state.ts';

/** Takes what the workspace's settings say in the cloud. */
export async function applySettings(replica: ReplicaState): Promise<void> {
  const { client, engine } = replica;
  const { settings, filesAndLinks } = await client.settings(workspaceId(replica));
  // Only a workspace without a place for attachments is offered this folder's, and that before the
  // local settings are changed.
  if (!filesAndLinks) await offerFiles(replica, (await loadSettings(engine.root)).files);
  const { trashBehaviour: deleteBehaviour = 'trash', templates: inCloud = {} } = settings;
  // Remembered for pushUnsyncedTemplates, which measures the local records against it.
  replica.cloudTemplates = inCloud;
  let isNews = false;
  await changeSettings(engine.root, (here) => {
    const unsent = Object.entries(here.templates).filter(([id, record]) => isUnsent(record, inCloud[id]));
    // The order of the spreads decides: the cloud's values replace the local ones, and
    // deleteBehaviour comes last, falling back to "trash" when the cloud names none.
    const files = { ...here.files, ...filesAndLinks?.value, deleteBehaviour };
    // Records the cloud still lacks, or has in an older state, go on top, so taking the cloud's
    // settings does not undo a fresh install.
    const templates = { ...inCloud, ...Object.fromEntries(unsent) };
    // Without a difference the callback returns null and no event is emitted below.
    isNews = !sameValue([files, { ...here.templates, ...templates }], [here.files, here.templates]);
    return isNews ? { files, templates } : null;
  });
  if (isNews) engine.events.emit({ type: 'settings.changed' });
}

/** Proposes this folder's place for attachments to a workspace that has none. */
async function offerFiles(replica: ReplicaState, { attachmentLocation, attachmentPath }: FileSettings): Promise<void> {
  const place = FilesAndLinks.safeParse({ attachmentLocation, attachmentPath });
  const usual = DEFAULT_SETTINGS.files;
  const isUsual = attachmentLocation === usual.attachmentLocation && attachmentPath === usual.attachmentPath;
  // These early returns leave hasOfferedFiles as it is, so a place chosen later can still be
  // offered.
  if (replica.hasOfferedFiles || !place.success || isUsual) return;
  try {
    await replica.client.changeSettings(workspaceId(replica), { filesAndLinks: place.data }, true);
  } catch (error) {
    // Only admins decide for the workspace. The folder keeps its own place.
    if (!(error instanceof CloudRefused) || error.code !== 'permission_denied') throw error;
  }
  // Also set after a denied permission, so a member who may not decide asks once. Any other error
  // is thrown before this line, and the next call offers again.
  replica.hasOfferedFiles = true;
}

/** Whether the cloud should still get this device's record of an installed template. */
export function isUnsent(here: TemplateInstallRecord, inCloud: TemplateInstallRecord | undefined): boolean {
  if (!inCloud) return true;
  // Between two installs the later one wins. For the same install only a finished first run is
  // news: "pending" in the cloud and something else here gives true, the reverse gives false.
  if (here.installedAt !== inCloud.installedAt) return inCloud.installedAt < here.installedAt;
  return here.version === inCloud.version && here.firstRun !== 'pending' && inCloud.firstRun === 'pending';
}

export async function pushUnsyncedTemplates(replica: ReplicaState): Promise<void> {
  // Without the cloud's templates every local record would look unsent.
  if (!replica.cloudTemplates) await applySettings(replica);
  const { templates } = await loadSettings(replica.engine.root);
  for (const record of Object.values(templates)) {
    if (!isUnsent(record, replica.cloudTemplates?.[record.id])) continue;
    // One failed push does not hold up the others, and its record stays unsent for the next call.
    // Only the end of the replica breaks off the loop.
    await pushTemplate(replica, record).catch((error: unknown) => {
      if (error instanceof ReplicaEnded) throw error;
      console.error(`the install of ${record.id} could not be recorded in the cloud`, error);
    });
  }
}

export async function pushTemplate(replica: ReplicaState, record: TemplateInstallRecord): Promise<void> {
  const templates = { [record.id]: record };
  await replica.client.changeSettings(workspaceId(replica), { templates });
  // Updated only after the cloud has accepted the record; done earlier, a failed push would pass
  // for a sent one.
  replica.cloudTemplates = { ...replica.cloudTemplates, ...templates };
}
