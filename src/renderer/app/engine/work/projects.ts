import { computed } from '@angular/core';
import { type EngineClient, isUnderFolder, type ProjectDetail, type ProjectListItem } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { listedItems, touches } from '../listed-items.ts';

export function projects(client: EngineClient) {
  const store = listedItems<ProjectListItem, ProjectDetail>({
    list: async () => (await client['project.list']({})).projects,
    detail: (id) => client['project.get']({ id }),
    concerns: (event, rows) =>
      event.type === 'project.updated' ||
      touches(event, (path) => rows.some(({ folder }) => isUnderFolder(folder, path))),
  });

  return {
    offers: {
      projectRows: store.rows,
      /** Without the pages whose project cannot be read. */
      projects: computed(() => store.rows().filter((row) => row.kind !== 'broken')),
      projectListFailed: store.listFailed,
      refreshProjects: store.refreshList,
      openProjectDetail: store.open,
      projectDetail: store.detailOf,
      projectDetailFailed: store.failedFor,
    },
    hears: store.onEvent,
    later: [store.refresh],
  } satisfies Concern<object>;
}
