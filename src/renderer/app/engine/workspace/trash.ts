import { signal } from '@angular/core';
import type { EngineClient, TrashEntry } from '@corvelane/protocol';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import type { Concern } from '../concerns.ts';
import { shownInOrder } from '../connection/reads.ts';
import type { Params } from '../contract.ts';
import type { Person } from '../person.ts';

const FILES_AT_ONCE = 16;

export function trash(client: EngineClient, { actor }: Person, refreshTree: () => Promise<void>) {
  const entries = signal<TrashEntry[]>([]);
  const refreshTrash = shownInOrder(
    () => client['trash.list']({}),
    (answer) => entries.set(answer.entries),
  );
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
      /** Answers where each of them is now. One that cannot come back holds up none of the others. */
      restoreAllFromTrash: async (ids: readonly string[]): Promise<string[]> => {
        const paths: string[] = [];
        const failures: unknown[] = [];
        await fewAtATime(ids, FILES_AT_ONCE, (id) =>
          client['trash.restore']({ id, actor: actor() }).then(
            ({ path }) => paths.push(path),
            (error: unknown) => failures.push(error),
          ),
        );
        await refreshTree();
        await refreshTrash();
        if (failures.length) throw failures[0];
        return paths;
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
