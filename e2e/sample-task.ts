/*
 * Creates tasks that fire at once and holds the model replies that their runs meet. The replies
 * are matched by phrases from the step names and prompts below, so they should be registered
 * before a task is created. One task carries three steps and is made once per workspace; the other
 * is there to fail.
 */
import type { Page } from 'playwright-core';
import { askEngine } from './ask-engine.ts';
import type { Reply } from './stand-ins/model-server.ts';

/**
 * `Search papers` and `Add the quotes` are the beginnings of two step names, while `British plug`
 * occurs in the prompt of the failing task and brings a status 400. Rewording a step or prompt
 * means changing its phrase here.
 */
export const TASK_REPLIES: readonly Reply[] = [
  { to: 'Search papers', text: 'Three new texts. *The Quiet Room* calls Dusk “the lamp that lets the day go”.' },
  { to: 'Add the quotes', text: 'They stand under Press kit.' },
  { to: 'British plug', status: 400, message: 'The page did not answer in time.' },
];

/** A task with steps that has begun to run, as the design shows it. */
export async function writeSampleTask(page: Page): Promise<string> {
  // Looks for the task by name first, so a second call returns the same id instead of creating and
  // firing a twin.
  const { tasks } = await askEngine(page, 'task.list', {});
  const known = tasks.find(({ name }) => name === 'Collect press mentions');
  if (known) return known.id;
  // The step prompt is empty, which leaves the name to carry the instruction. The last step below
  // passes no agent, so `agent` is undefined there.
  const step = (name: string, agent?: string, requireReview = false) => ({ name, agent, requireReview, prompt: '' });
  const { id } = await askEngine(page, 'task.create', {
    name: 'Collect press mentions',
    agent: 'agt_scout',
    prompt:
      'Find every text about Dusk since the last run, in papers, blogs and forums.\n\n- One line each: who wrote it, where, and the best sentence.\n- Say plainly when somebody did not like the lamp.',
    schedule: '0 8 * * *',
    on: [{ event: 'page.created', in: 'Launch/Reviewers' }],
    attachments: ['Budget.csv'],
    subtasks: [
      step('Search papers and blogs', 'agt_scout'),
      step('Add the quotes to the press kit', 'agt_quill', true),
      step('Thank the writers'),
    ],
    fireNow: true,
  });
  return id;
}

/** A task whose only run did not come to its end. */
export async function writeFailedTask(page: Page): Promise<string> {
  // Nothing checks for an earlier task here, so each call creates and fires another one.
  const { id } = await askEngine(page, 'task.create', {
    name: 'Read the plug maker’s prices',
    agent: 'agt_scout',
    prompt: 'What does the British plug cost at 500 pieces? Note it in [[Budget]].',
    fireNow: true,
  });
  return id;
}
