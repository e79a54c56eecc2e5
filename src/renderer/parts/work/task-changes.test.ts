import { afterEach, expect, test } from 'vitest';
import { openWindow } from '../../app/engine/test/window.ts';
import { taskChanges } from './task-changes.ts';

let window: Awaited<ReturnType<typeof openWindow>>;
afterEach(() => window.close());

test('the files of a task and of its steps arrive as bytes', async () => {
  const created: unknown[] = [];
  window = await openWindow({
    'task.create': (task) => {
      created.push(task.uploads, task.subtasks[0]?.uploads);
      return { path: 'team:Tasks/Tidy.md', id: 'tsk_1' };
    },
  });
  await window.engine.connect();
  const subtasks = [{ name: 'Step', prompt: '', uploads: [new File(['b'], 'b.txt')] }];
  const uploads = [new File(['a'], 'a.txt')];
  expect(await taskChanges(window.engine).createTask({ name: 'Tidy', prompt: '', uploads, subtasks })).toBe('tsk_1');
  expect(created).toEqual([
    [{ name: 'a.txt', bytes: new Uint8Array([97]) }],
    [{ name: 'b.txt', bytes: new Uint8Array([98]) }],
  ]);
});
