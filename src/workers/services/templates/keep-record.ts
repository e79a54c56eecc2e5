import { changeSettings } from '@corvelane/core/workspace/settings';
import type { WorkspaceSettingsFile } from '@corvelane/protocol';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { Workspace } from '../../workspace/workspace.ts';

type ArtifactGrants = WorkspaceSettingsFile['artifacts']['grants'];

/** Stores what was installed, for everybody in the workspace to know. */
export async function keepRecord(
  { engine, cloud }: Pick<Workspace, 'engine' | 'cloud'>,
  record: TemplateInstallRecord,
  grantsNow?: (grants: ArtifactGrants) => ArtifactGrants,
): Promise<void> {
  await changeSettings(engine.root, ({ artifacts }) => ({
    templates: { [record.id]: record },
    ...(grantsNow && { artifacts: { grants: grantsNow(artifacts.grants) } }),
  }));
  engine.events.emit({ type: 'settings.changed' });
  // The cloud may take its time; what it misses now, the next round of syncing sends.
  cloud.templateChanged(record).catch((error: unknown) => {
    console.warn('the template install could not be recorded in the cloud', error);
  });
}
