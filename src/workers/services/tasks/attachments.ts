// A task keeps files of its own: copies that carry its id in their names, and go when it goes.
import type { Engine } from '@corvelane/core/engine/engine';
import type { Actor, AttachmentUpload } from '@corvelane/protocol';
import {
  isOwnedTaskAttachment,
  taskAttachmentName,
  taskAttachmentOriginalName,
} from '@corvelane/protocol/model/work/owned-attachments';

/** What a window sends along: files that the task keeps, files of the workspace to copy, and files from outside. */
export interface Attachments {
  readonly attachments: readonly string[];
  readonly attachmentSources: readonly string[];
  readonly uploads: readonly AttachmentUpload[];
}

export interface TaskFiles {
  /** Answers all files that the task then has. What was copied is noted, so that it can be taken back. */
  take(ownerId: string, pagePath: string, files: Attachments, copied: string[]): Promise<string[]>;
  /** Files that merely are attached belong to somebody else, and stay. */
  trashOwned(ownerId: string, paths: readonly string[]): Promise<void>;
  trash(paths: readonly string[]): Promise<void>;
}

export function taskFiles(engine: Engine, person: Actor): TaskFiles {
  const trash = async (paths: readonly string[]): Promise<void> => {
    for (const path of paths) {
      await engine
        .fileDelete(path, person, { alwaysTrash: true })
        .catch((error: unknown) => console.warn(`a task's file stays at ${path}`, error));
    }
  };
  return {
    trash,
    trashOwned: (ownerId, paths) => trash(paths.filter((path) => isOwnedTaskAttachment(ownerId, path))),
    async take(ownerId, pagePath, { attachments, attachmentSources, uploads }, copied) {
      // All are read before any is written, so that one that is gone costs nothing.
      const sources = await Promise.all(
        attachmentSources.map(async (path) => {
          const { bytes } = await engine.fileRead(path);
          return { name: taskAttachmentOriginalName(path), bytes };
        }),
      );
      const mine: string[] = [];
      for (const { name, bytes } of [...sources, ...uploads]) {
        const { relPath } = await engine.attachmentWrite(pagePath, taskAttachmentName(ownerId, name), bytes);
        mine.push(relPath);
        copied.push(relPath);
      }
      return [...attachments, ...mine];
    },
  };
}
