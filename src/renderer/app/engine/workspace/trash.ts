import { signal } from '@angular/core';
import type { EngineClient, TrashEntry } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import type { Params } from '../contract.ts';
import type { Person } from '../person.ts';

export function trash(client: EngineClient, { actor }: Person, refreshTree: () => Promise<void>) {
  const entries = signal<TrashEntry[]>([]);
  const refreshTrash = async (): Promise<void> => entries.set((await client['trash.list']({})).entries);
  return {
    offers: {
      trash: entries.asReadonly(),
      refreshTrash,
      restoreFromTrash: async (id: string): Promise<string> => {
        const { path } = await client['trash.restore']({ id, actor: actor() });
        await refreshTree();
        await refreshTrash();
        return path;
      },
      restoreFromCloudTrash: async (id: Params<'trash.restoreFromCloud'>['id']) => {
        const answer = await client['trash.restoreFromCloud']({ id });
        await refreshTrash();
        return answer;
      },
      emptyTrash: async (ids: string[]): Promise<number> => {
        const { removed } = await client['trash.empty']({ ids });
        await refreshTrash();
        return removed;
      },
    },
    later: [refreshTrash],
  } satisfies Concern<object>;
}
