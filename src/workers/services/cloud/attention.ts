import type { AttentionItem, CloudSyncStatus } from '@corvelane/protocol/model/cloud/cloud-sync';
import { type EngineHandlers, USER_SCHEME } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

/** Marks what waits in the person's own folder; everything else waits in the workspace's. */
const PERSONAL = 'personal:';

/** What waits for the person, in both folders. */
export function attentionHandlers({ cloud, personalFolder }: Workspace) {
  const holder = async (id: string) => {
    const own = id.startsWith(PERSONAL) ? await personalFolder.opened : null;
    return own ? { sync: own.sync, id: id.slice(PERSONAL.length) } : { sync: cloud, id };
  };
  return {
    'cloud.attention': async () => {
      const own = await personalFolder.opened;
      return { items: [...(await cloud.attention()), ...((await own?.sync.attention()) ?? []).map(asPersonal)] };
    },
    'cloud.attend': async ({ id, choice, name }): Promise<CloudSyncStatus> => {
      const waits = await holder(id);
      const status = await waits.sync.attend(waits.id, choice, name);
      return waits.sync === cloud ? status : cloud.status();
    },
    'cloud.candidateText': async ({ id }) => {
      const waits = await holder(id);
      return { text: await waits.sync.candidateText(waits.id) };
    },
  } satisfies Partial<EngineHandlers>;
}

/** Windows find the set-aside copy from the workspace, which shows the person's own folder under its scheme. */
const asPersonal = (item: AttentionItem): AttentionItem => ({
  ...item,
  id: PERSONAL + item.id,
  ...(item.candidatePath !== undefined && { candidatePath: USER_SCHEME + item.candidatePath }),
});
