import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { askEngine } from './ask-engine.ts';
import type { RunningApp } from './running-app.ts';
import type { Reply } from './stand-ins/model-server.ts';

/**
 * The replies pick items by position, 0 to 2, so a new item belongs at the end; one put in front
 * would shift the evidence to the wrong statement. One reply also speaks of seven things, which is
 * the length of this list.
 */
const ITEMS = [
  'The price is agreed with Jonas',
  'Press photos are in the press kit',
  'The first letters are out',
  'The shop page fits on one screen',
  'Six reviewers have a lamp',
  'One test order arrived at our own door',
  'Every press question has an answer',
];
/**
 * Without further arguments `paths` is an empty array, as for the first item, whose evidence is
 * text alone.
 */
const tick = (item: string, text: string, ...paths: string[]) => ({
  name: 'mark_done',
  input: { item, status: 'done', evidence: { text, paths } },
});
/**
 * The prompt is also the key to the answer: `Write six letters` is met by the pattern `^Write six
 * letters`, so reword both together. The three prompts handed out below get different ends: a
 * text, a status 400, and a reply whose `endsAfter` promise never settles.
 */
const handOut = (agent: string, title: string, prompt: string) => ({
  name: 'create_task',
  input: { agent, title, prompt },
});

/** What the agents of the sample project say, as the design shows it. */
export const PROJECT_REPLIES: readonly Reply[] = [
  {
    to: '^This project was just created',
    calls: [
      { name: 'define_done', input: { add: ITEMS } },
      tick(ITEMS[0]!, 'He wrote so on Monday.'),
      tick(ITEMS[1]!, 'Six photographs from a real bedroom, named and sized for print.', 'Press kit.md'),
      handOut('agt_quill', 'Write the first letters', 'Write six letters'),
      handOut('agt_tally', 'Count what a lamp costs', 'Count the parts'),
      handOut('agt_quill', 'Shorten the shop page', 'Make the shop page fit'),
    ],
  },
  {
    to: '^\\{"status":"dispatched"',
    text: 'I wrote seven things that must be true on that day. Quill takes the shop page and the letters, Tally the costs.',
  },
  {
    to: '(finished|could not finish) "',
    text: 'The letters are out. Meanwhile I need a word from you: the price of the British plug is still open, and the costs hang on it.',
  },
  { to: '^This turn was started by an event', text: 'I wait for what they report.' },
  {
    to: '^Write six letters',
    text: 'Six letters, one for each reviewer, each with a reason why it is them.',
  },
  { to: '^Count the parts', status: 400, message: 'The price list did not open.' },
  { to: '^Make the shop page fit', text: 'It is shorter now.', endsAfter: new Promise(() => undefined) },
  {
    to: '^Review the thread "Write the first letters"',
    calls: [tick(ITEMS[2]!, 'All six were sent on 4 March.')],
  },
  { to: '^Ticked', text: 'Ticks **The first letters are out**: all six were sent on 4 March.' },
];

/** A project in the middle of its work, on a folder that was there before. */
export async function giveSampleProject({ page, workspace }: Pick<RunningApp, 'page' | 'workspace'>): Promise<string> {
  // The page must be there already, or the read below throws.
  const scout = join(workspace, 'Team/Agents/Scout.md');
  // `replace` with a string touches the first match alone, which is the opening fence, so the new
  // line lands at the top of the front matter and the closing fence stays as it is. The two ids
  // are those that the scripted replies hand tasks to.
  writeFileSync(scout, readFileSync(scout, 'utf8').replace('---\n', '---\ncollaborators: [agt_quill, agt_tally]\n'));
  const settings = { context: ['Roadmap.md'], monthlyCapUsd: 25, stuckThreads: 3, by: 'Mara Lind' };
  const { id } = await askEngine(page, 'project.create', {
    ...settings,
    name: 'Launch',
    folder: 'Launch',
    goal: 'Get Dusk ready for 14 April. We start in Europe, with 500 lamps.',
    coordinator: 'agt_scout',
    on: [{ event: 'page.changed', in: 'Launch' }, { event: 'task.finished' }],
  });
  return id;
}
