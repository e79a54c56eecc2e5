import { computed } from '@angular/core';
import { type EngineClient, isUnderFolder, type ProjectDetail, type ProjectListItem } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import {
  MAX_PROJECT_UPLOAD_BYTES,
  MAX_PROJECT_UPLOADS,
  projectUploadLimits,
} from '@corvelane/protocol/model/threads/attachment-limits';
import type { Params } from '../contract.ts';
import { listedItems, touches } from '../listed-items.ts';
import type { Person } from '../person.ts';
import { uploadsOf } from '../uploads.ts';

type NewProject = Omit<Params<'project.create'>, 'by' | 'uploads' | 'attachmentSources'>;

export function projects(client: EngineClient, { actorName }: Person, refreshTrash: () => Promise<void>) {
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

      createProject: async (input: NewProject, files: readonly File[] = [], attachmentSources: string[] = []) => {
        if (files.length > MAX_PROJECT_UPLOADS || files.some(({ size }) => size > MAX_PROJECT_UPLOAD_BYTES)) {
          throw new Error(projectUploadLimits());
        }
        const uploads = await uploadsOf(files);
        return client['project.create']({ ...input, by: actorName(), attachmentSources, uploads });
      },
      updateProject: async (id: string, patch: Omit<Params<'project.update'>, 'id'>): Promise<void> => {
        await client['project.update']({ ...patch, id });
      },
      deleteProject: async (id: string): Promise<void> => {
        await client['project.delete']({ id });
        await refreshTrash();
      },
      pauseProject: async (id: string): Promise<void> => {
        await client['project.pause']({ id });
      },
      resumeProject: async (id: string): Promise<void> => {
        await client['project.resume']({ id });
      },
      projectItems: async (id: string, op: Params<'project.items'>['op']): Promise<void> => {
        await client['project.items']({ id, op });
      },
      startProjectThread: async (id: string, title: string, prompt: string, agent?: string) =>
        (await client['project.startThread']({ id, title, prompt, agent })).threadId,
    },
    hears: store.onEvent,
    later: [store.refreshList],
  } satisfies Concern<object>;
}
