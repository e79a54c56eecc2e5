import {
  MAX_PROJECT_UPLOAD_BYTES,
  MAX_PROJECT_UPLOADS,
  projectUploadLimits,
} from '@corvelane/protocol/model/threads/attachment-limits';
import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { uploadsOf } from '../../app/engine/uploads.ts';

type NewProject = Omit<Params<'project.create'>, 'by' | 'uploads' | 'attachmentSources'>;

export function projectChanges({ client, actorName, refreshTrash }: EngineService) {
  return {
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
  };
}
