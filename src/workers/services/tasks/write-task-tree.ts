/*
 * Turns a parent draft and its subtask drafts into task pages that refer to each other. Ids and
 * paths are settled first, then attachments are taken and every page is rendered, and only then is
 * the first page written, so a failing attachment leaves no page behind.
 */
import type { Engine } from '@corvelane/core/engine/engine';
import { ensureFolder, reserveTaskPage, whileNamingTasks } from '@corvelane/orchestration/tasks/new-task-pages';
import { renderTaskPage, type TaskDraft } from '@corvelane/orchestration/tasks/task-pages';
import type { Actor } from '@corvelane/protocol';
import { newTaskId } from '@corvelane/protocol/model/work/tasks';
import type { Attachments, TaskFiles } from './attachments.ts';

/** A task to be written, with the files that it gets. */
export interface NewNode extends Attachments {
  readonly draft: Omit<TaskDraft, 'id'> & { readonly name: string };
}

/** Writes a new task with its subtasks, all of it or nothing. The task comes last, so that nobody finds it half there. */
export const writeTaskTree = (
  { engine, files, writer }: { engine: Engine; files: TaskFiles; writer: Actor },
  folder: string,
  parent: NewNode,
  subtasks: readonly NewNode[],
): Promise<{ path: string; id: string }> =>
  whileNamingTasks(async () => {
    const copied: string[] = [];
    const written: string[] = [];
    const parentId = newTaskId();
    const reserved = new Set<string>();
    const places: { path: string; id: string }[] = [];
    for (const { draft } of subtasks)
      places.push(await reserveTaskPage(engine, { name: draft.name }, folder, reserved));
    const subtaskIds = places.map(({ id }) => id);
    const own = await reserveTaskPage(engine, { name: parent.draft.name, id: parentId }, folder, reserved);
    // Both sides of the link are known before anything is written: subtasks carry the parent's id,
    // and the parent carries theirs in the order given. Two subtasks give first, second, parent.
    const nodes = [
      ...subtasks.map((node, at) => ({ ...node, ...places[at]!, more: { parent: parentId } })),
      { ...parent, ...own, more: { subtasks: subtaskIds } },
    ];
    try {
      await ensureFolder(engine, folder, writer);
      const pages = [];
      for (const { id, path, draft, more, ...node } of nodes) {
        const attachments = await files.take(id, path, node, copied);
        pages.push({ path, text: renderTaskPage({ ...draft, ...more, attachments, id }) });
      }
      for (const { path, text } of pages) {
        // Noted before the write, so that a page whose write fails halfway is deleted too, and at
        // the front, so that the parent goes before its subtasks.
        written.unshift(path);
        await engine.pageWrite(path, text, writer);
      }
    } catch (error) {
      await files.trash(copied);
      // A delete that fails is passed over, so the other pages still go and the caller gets the
      // error that stopped the writing.
      for (const path of written) await engine.pageDelete(path, writer).catch(() => undefined);
      throw error;
    }
    return own;
  });
