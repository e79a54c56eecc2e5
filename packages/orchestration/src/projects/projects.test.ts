import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Project, ProjectCreateInput } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Reply } from '../../../../e2e/stand-ins/model-server.ts';
import { Office } from '../test/office.ts';

let office: Office;
/** How often others were told that a project is done. */
let finished = 0;
beforeEach(async () => {
  office = await Office.open();
  finished = 0;
  office.place.engine.events.on((event) => {
    if (event.type === 'workspace.event' && event.event.event === 'project.finished') finished += 1;
  });
});
afterEach(() => office.close());

const wish: ProjectCreateInput = {
  name: 'Orchard',
  goal: 'Plant an orchard',
  context: [],
  coordinator: 'agt_boss',
  monthlyCapUsd: 25,
  stuckThreads: 3,
  by: 'Ada',
};
const create = async (more: Partial<ProjectCreateInput> = {}): Promise<Project> => {
  const project = await office.shift.projects.create({ ...wish, ...more }, []);
  await office.idle();
  return project;
};
const reply = (...replies: Reply[]): void => office.place.models.reply(...replies);
const call = (name: string, input: object): Reply => ({ calls: [{ name, input }] });
const page = (path: string): string => readFileSync(join(office.place.root, 'Data', path), 'utf8');
const asked = (): string[] => office.place.models.asked.map(({ lastText }) => lastText);

test('a coordinator defines what is to be done, hands it out, is reviewed, and ends', async () => {
  const evidence = { text: 'The plan names nine trees.', paths: ['Plan.md'] };
  reply(
    { to: '^This project was just created', ...call('define_done', { add: ['There is a plan'] }) },
    { to: '^Added', ...call('create_task', { agent: 'agt_scout', title: 'Plan', prompt: 'Write the plan' }) },
    { to: '^Write the plan', ...call('write_file', { path: 'Projects/Orchard/Plan.md', content: 'Nine trees' }) },
    { to: '^Review the thread "Plan"', ...call('mark_done', { item: 'There is a plan', status: 'done', evidence }) },
    { to: '^Ticked', text: 'The plan is there.' },
    { to: 'finished "Plan"', text: 'All is done.' },
  );
  const project = await create();
  expect(page('Projects/Orchard/Definition of done.md')).toBe(
    '- [x] There is a plan\n      Shown by the review: The plan names nine trees. ([[Projects/Orchard/Plan]])\n',
  );
  const { threads, files, summary: found, items } = await office.shift.projects.get(project.id);
  expect(found).toMatchObject({ state: 'done', doneCount: 1, itemCount: 1, working: 0, waitingOnYou: 0 });
  expect(found.spendUsd).toBeGreaterThan(0);
  expect(items).toMatchObject([{ by: 'review' }]);
  expect(files).toMatchObject([{ path: 'Projects/Orchard/Plan.md', group: 'files' }]);
  expect(threads).toMatchObject([
    {
      title: 'Plan',
      agentName: 'scout',
      state: 'done',
      result: 'ok',
      review: 'The plan is there.',
      files: [files[0]!.path],
    },
  ]);
  // The coordinator reads of it once it is judged, and says so. That opens nothing anew.
  expect(office.place.models.asked).toHaveLength(8);
  expect(asked().at(-1)).toContain('Review: The plan is there.');
  expect(finished).toBe(1);
  expect((await office.place.store.listThreads()).filter(({ hidden }) => hidden)).toHaveLength(2);
});
