/*
 * Translates the project calls of windows into calls on the `projects` service and shapes the
 * replies. Most of them pass straight through; creating first gathers the attachments, and
 * deleting also lets go of what was registered for the project.
 */
import type { EngineHandlers } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

/** Projects as windows write and steer them. */
export function projectHandlers({ projects, client, registrations }: Workspace) {
  return {
    'project.list': async () => ({ projects: await projects.list() }),
    'project.get': ({ id }) => projects.get(id),
    'project.create': async ({ attachmentSources, uploads, ...input }) => {
      // All are read before anything is written.
      const copies = await Promise.all(
        attachmentSources.map(async (path) => ({ name: path, bytes: (await client['file.read']({ path })).bytes })),
      );
      // Copies come before uploads, and that order decides which of two files with the same name
      // gets the lower number.
      const { id, folder, threadId } = await projects.create(input, [...copies, ...uploads]);
      return { id, folder, threadId };
    },
    'project.update': async ({ id, began, ...settings }) => {
      await projects.update(id, settings, began);
      return {};
    },
    'project.pause': async ({ id }) => {
      await projects.pause(id);
      return {};
    },
    'project.resume': async ({ id }) => {
      await projects.resume(id);
      return {};
    },
    'project.delete': async ({ id }) => {
      await projects.delete(id);
      // Comes after the deletion, so that a project whose deletion fails keeps its registrations.
      await registrations.letGo({ kind: 'project', subjectId: id });
      return {};
    },
    'project.items': async ({ id, op }) => {
      await projects.items(id, op);
      return {};
    },
    'project.startThread': async ({ id, ...work }) => {
      // Starting may yield no thread id, and the key is then left out of the reply.
      const threadId = await projects.startThread(id, work);
      return threadId === undefined ? {} : { threadId };
    },
  } satisfies Partial<EngineHandlers>;
}
