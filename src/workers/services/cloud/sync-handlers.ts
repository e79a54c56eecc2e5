/*
 * Answers the windows' requests about the synced folder, most of them by passing them straight to
 * the sync. The ones that do more keep two things in order: the agents' memory moves along when a
 * folder is connected or disconnected, and cloud failures become answers that a window can show.
 */
import type { EngineHandlers } from '@corvelane/protocol';
import { cloudFailureKind, CommandRefused } from '@corvelane/storage/cloud/failures';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { attentionHandlers } from './attention.ts';
import { moveDefinition } from './move-definition.ts';
import { bringMemoryBack, takeMemoryIn } from './personal-folder.ts';
import { cloudUsage } from './usage.ts';

/**
 * Other kinds of failure are not covered by this, so the trash does not treat them as the cloud
 * being away.
 */
const OUT_OF_REACH: ReadonlySet<string> = new Set(['refused', 'signed_out', 'unreachable']);
/** Of these the trash shows what this device has. */
const isOutOfReach = (failure: unknown): boolean => OUT_OF_REACH.has(cloudFailureKind(failure));

export function syncHandlers(workspace: Workspace) {
  const { cloud, engine } = workspace;
  return {
    'cloud.status': () => cloud.status(),
    'cloud.activity': () => ({ entries: cloud.activity() }),
    'cloud.preview': ({ workspaceId }) => inCloud(() => cloud.preview(workspaceId)),
    'cloud.connect': async ({ workspaceId, name }) => {
      // The memory is taken in only after this has succeeded; a connect that fails leaves it where
      // it was.
      const status = await inCloud(() => cloud.connect(workspaceId, name));
      await takeMemoryIn(workspace, workspace.personalFolder.open());
      return status;
    },
    'cloud.disconnect': async () => {
      // Read while the folder is still bound, because the id is needed to bring the memory back.
      const followed = cloud.binding()?.workspaceId;
      // First: after a crash in between, its agents would have forgotten all they know.
      if (followed) await bringMemoryBack(workspace, followed);
      return cloud.disconnect();
    },
    'cloud.sync': () => cloud.syncNow(),
    'cloud.pause': () => cloud.pause(),
    'cloud.resume': () => cloud.resume(),
    'cloud.select': (selection) => cloud.select(selection),
    'cloud.folders': async () => ({ folders: await inCloud(() => cloud.folders()) }),
    'cloud.mayOnlyRead': async () => ({ mayOnlyRead: await inCloud(() => cloud.mayOnlyRead('')) }),
    'cloud.named': ({ name }) => cloud.named(name),
    ...attentionHandlers(workspace),
    'cloud.readMarks': ({ marks }) => cloud.readMarks(marks),
    'cloud.usage': ({ window }) => cloudUsage(workspace, window),
    'page.markOpened': async ({ path }) => {
      const read = await engine.markOpened(path);
      // The time passed on is the one that the engine answered with. Without an answer there is
      // nothing to tell the cloud.
      if (read) cloud.pageRead(path, read.at);
      return {};
    },

    'canvas.saveFiles': ({ path, files }) => inCloud(() => cloud.saveCanvasImages(path, files)),
    'canvas.loadFiles': ({ path, fileIds }) => inCloud(() => cloud.loadCanvasImages(path, fileIds)),

    'trash.list': async () => ({ entries: await engine.trashList(isOutOfReach) }),
    'trash.empty': ({ ids }) => engine.trashEmpty(ids, isOutOfReach),
    'trash.restoreFromCloud': async ({ id }) => {
      try {
        return await engine.trashRestoreFromCloud(id);
      } catch (error) {
        // Checked before the general kinds, so that the window gets the exact code of the refusal.
        if (error instanceof CommandRefused) return { refused: error.code };
        const kind = cloudFailureKind(error);
        // A fault of the program itself is thrown on; the other kinds are returned as an ordinary
        // answer.
        if (kind === 'app_error') throw error;
        return { failed: kind };
      }
    },

    'definition.move': ({ path, to }) => moveDefinition(workspace, path, to),
  } satisfies Partial<EngineHandlers>;
}
