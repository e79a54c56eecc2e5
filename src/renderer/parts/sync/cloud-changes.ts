import type { AttentionChoice, CloudSyncStatus, ImportChoice, SyncSelection } from '@corvelane/protocol';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';

/** Lets this folder and the person's own follow the cloud, and decides what waits. Each shows the new state at once. */
export function cloudChanges(engine: EngineService) {
  const { client, cloudStatus, withCloudStatus: withStatus, showCloudStatus, showPersonalStatus } = engine;
  return {
    cloudConnect: (workspaceId: string, name: string) => withStatus(client['cloud.connect']({ workspaceId, name })),
    cloudSync: () => withStatus(client['cloud.sync']({})),
    cloudDisconnect: () => withStatus(client['cloud.disconnect']({})),
    cloudPause: () => withStatus(client['cloud.pause']({})),
    cloudResume: () => withStatus(client['cloud.resume']({})),
    cloudSelect: (selection: SyncSelection) => withStatus(client['cloud.select'](selection)),
    cloudPreview: (workspaceId: string) => client['cloud.preview']({ workspaceId }),
    cloudFolders: async () => (await client['cloud.folders']({})).folders,
    cloudAttend: async (id: string, choice: AttentionChoice, name?: string): Promise<CloudSyncStatus> => {
      const status = await client['cloud.attend']({ id, choice, name });
      await showCloudStatus(status);
      return status;
    },
    cloudCandidateText: async (id: string) => (await client['cloud.candidateText']({ id })).text,
    personalPreview: () => client['personal.preview']({}),
    personalConnect: async (choices: ImportChoice[]): Promise<CloudSyncStatus> => {
      const status = await client['personal.connect']({ choices });
      showPersonalStatus(status);
      inBackground('Reading the state of sync', cloudStatus());
      return status;
    },
  };
}
