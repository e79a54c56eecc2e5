/*
 * Fills the task board through the engine with tasks that wait, tasks that fire at once and one
 * that is marked done. The model replies are registered between the first two groups, because a
 * fired task may ask the model straight away. What a task becomes depends on its fields and on the
 * reply that its name matches.
 */
import type { Page } from 'playwright-core';
import { askEngine } from './ask-engine.ts';
import type { ChatApp } from './chat-app.ts';

const [SCOUT, QUILL, TALLY] = ['agt_scout', 'agt_quill', 'agt_tally'];

/** Work in every lane of the board, as the design shows it. */
export async function giveSampleTasks({ page, models }: Pick<ChatApp, 'page' | 'models'>): Promise<void> {
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString();
  // The type is taken from the second parameter of `create`, without `prompt`, which the loop
  // below fills with the name.
  const work: Omit<Parameters<typeof create>[1], 'prompt'>[] = [
    { name: 'Send samples to the six reviewers' },
    { name: 'Order one lamp ourselves' },
    { name: 'Draft the newsletter', agent: QUILL },
    { name: 'Find British plugs', agent: SCOUT },
    { name: 'Answer press questions', agent: QUILL, at: tomorrow },
    { name: 'Sum up the week', agent: TALLY, schedule: '0 10 * * 6' },
    { name: 'Check new prices', agent: TALLY, on: [{ event: 'page.changed', in: 'Suppliers' }] },
  ];
  // Awaiting each call in turn creates the tasks in the order of the list.
  for (const task of work) await create(page, { ...task, prompt: task.name });

  // The first reply has an `endsAfter` promise that never settles, which keeps its run open; the
  // second brings a status 400 for the task whose name contains `plug maker`. Both phrases work
  // because the name is sent as the prompt.
  models.reply(
    { to: 'Compare stand prices', text: 'Two stands are left.', endsAfter: new Promise(() => undefined) },
    { to: 'plug maker', status: 400, message: 'The page did not answer in time.' },
  );
  for (const task of [
    { name: 'Check the April budget', agent: TALLY },
    { name: 'Read the plug maker’s prices', agent: SCOUT },
    { name: 'Shorten the shop page', agent: QUILL, requireReview: true },
    { name: 'Compare stand prices', agent: SCOUT },
  ]) {
    await create(page, { ...task, prompt: task.name, fireNow: true });
  }
  // Created without `fireNow` and then marked done by hand, so this lane does not depend on a
  // model reply.
  const photos = await create(page, { name: 'Take the press photos', prompt: '' });
  await askEngine(page, 'task.markDone', { id: photos.id });
}

/**
 * A `const` below its users is fine here, since they run after the module has loaded.
 */
const create = (page: Page, task: Parameters<typeof askEngine<'task.create'>>[2]) =>
  askEngine(page, 'task.create', task);
