/*
 * Follows a task to its page and back, then tries pages and tasks that must be turned down. The
 * first case renders a task and parses the text again, the table feeds faulty frontmatter to
 * `readTask`, and the last asks which tasks may fire alone. The cases share one path, which gives
 * the name in each problem sentence.
 */
import type { Task } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { fireRefusal, parseTask, readTask, renderTaskPage } from './task-pages.ts';

const switches = { taskOn: (id: string) => id === 'tsk_on', offReason: () => undefined };
const path = 'team:Tasks/Water the trees.md';
const read = (frontmatter: string): ReturnType<typeof readTask> =>
  readTask(path, `---\n${frontmatter}\n---\n\nAll of them.\n`, switches);

test('a page says what a task is, and a task comes back from its page as it was', () => {
  const task = {
    id: 'tsk_on',
    prompt: ' All of them. ',
    agent: 'agt_scout',
    at: '2026-03-02T08:00:00Z',
    requireReview: false,
    subtasks: [],
    reportDepth: 0,
    readOnly: false,
    name: 'Other',
    enabled: false,
  };
  // The padded prompt is trimmed, and neither "Other" nor `enabled: false` reaches the page: the
  // name comes back from the path and `enabled` from the switches. `reportDepth: 0` is written,
  // while false and empty lists are left out.
  const page = renderTaskPage(task);
  expect(page).toBe(
    '---\nid: tsk_on\nagent: agt_scout\nat: "2026-03-02T08:00:00Z"\nreportDepth: 0\n---\n\nAll of them.\n',
  );
  expect(parseTask(path, page, switches)).toMatchObject({
    name: 'Water the trees',
    prompt: 'All of them.',
    at: '2026-03-02T08:00:00Z',
    enabled: true,
    requireReview: false,
    subtasks: [],
  });
});

test.each([
  ['id: 7', 'id'],
  ['id: tsk_1\nschedule: 0 9 * * *\nat: "2026-03-02"', 'a task has either a schedule or an at, never both'],
  ['id: tsk_1\nat: 2026-03-02T08:00:00Z', 'at: put the date in quotes'],
  ['id: tsk_1\non: [{ event: rain }]', 'on.0.event'],
  ['id: tsk_1\nstatus: gone', 'status'],
  ['id: [', 'its frontmatter is not valid YAML'],
])('a page with the mistake %j says so in one sentence', (frontmatter, problem) => {
  expect(read(frontmatter)).toEqual({ problem: expect.stringContaining(problem) as string });
  expect(read(frontmatter)).toEqual({ problem: expect.stringMatching(/^"Water the trees" is no task.*\.$/) as string });
});

test('templates and subtasks do not run by themselves', () => {
  const refusals = [{ path }, { path: 'team:Templates/a.md' }, { path, parent: 'tsk_1' }].map((task) =>
    fireRefusal(task as Task),
  );
  expect(refusals).toEqual([null, expect.stringContaining('template'), expect.stringContaining('subtask')]);
});
