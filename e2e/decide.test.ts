/*
 * Lets agents with scripted replies leave questions, proposed changes, failed runs and a task,
 * settles them mostly in the inbox, and checks what became of them on disk, in the model's last
 * request or in the conversation. `turn` and `turnOf` queue the replies and have the engine run an
 * agent; the first test starts its run from the home screen instead. All tests share one app and
 * one page, so an item left unsettled would keep a later wait for `CAUGHT_UP` from ending.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasDocument } from '@corvelane/protocol';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import type { Reply } from './stand-ins/model-server.ts';

// What agents leave for a person to decide. Each test begins and ends with nothing that waits.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(() => app?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

const CAUGHT_UP = "You're all caught up";
/**
 * The hash goes in as an argument because the function runs in the page. An empty address gives
 * '#/', the home screen.
 */
const go = (address: string): Promise<string> => page.evaluate((hash) => (location.hash = hash), `#/${address}`);
const inbox = (): Locator => page.locator('cvl-inbox');
/**
 * Finds an entry by text anywhere inside it, so the text has to fit a single entry. The locator
 * looks again at each use, so one constant can serve for entries that come, go and come back.
 */
const item = (text: string): Locator => inbox().locator('article', { hasText: text });
const button = (within: Locator, name: string): Locator => within.getByRole('button', { name, exact: true });
const onDisk = (path: string): string => readFileSync(join(app.workspace, 'Data', path), 'utf8');
/**
 * Repeats a check until it stops throwing, for at most 20 seconds. It serves where the value comes
 * from a function run in the page and not from a locator's own wait.
 */
const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, 20_000);

async function turn(prompt: string, ...replies: Reply[]): Promise<void> {
  await turnOf('agt_quill', prompt, ...replies);
}
async function turnOf(agentId: string, prompt: string, ...replies: Reply[]): Promise<void> {
  // Queued before the run starts, since the run uses the replies up in this order, one for each
  // request to the model.
  app.models.reply(...replies);
  await askEngine(page, 'agent.run', { agentId, prompt });
}

test('a question that came of a message on the home screen is answered in the inbox, by keyboard', async () => {
  await go('');
  const options = ['Yes, hold one', 'Not yet'];
  const input = { question: 'Shall I ask the fair to hold a table until Friday?', options };
  // One reply is enough here: the run stops at the question. The reply that ends it is queued
  // further down, before the answer is sent.
  app.models.reply({ calls: [{ id: 'q1', name: 'ask_user', input }] });
  await page.locator('cvl-home .cm-content').click();
  await page.keyboard.type('Compare stand prices');
  await page.keyboard.press('Enter');
  await page.getByText('1 thing waits for you').waitFor();
  const chat = page.locator('cvl-agent-panel');
  await chat.getByText(input.question).waitFor();
  await chat.locator('cvl-reply-footer').getByText('Waiting for you').waitFor();
  await button(chat, 'Past conversations').press('Enter');
  await chat.getByRole('button', { name: /Compare stand prices .* Waiting for you/ }).waitFor();
  expect(await page.locator('cvl-home').getByText('asked you about').innerText()).toContain('Compare stand prices');

  await button(page.locator('cvl-home'), 'Open Inbox').press('Enter');
  const question = item(input.question);
  // Neither an option is chosen nor anything typed yet, so there is nothing to send.
  expect(await button(question, 'Send').isDisabled()).toBe(true);
  app.models.reply({ text: 'I will ask for two.' });
  await question.getByRole('textbox', { name: 'Your answer' }).focus();
  await page.keyboard.type('Two tables, please');
  await page.keyboard.press('Enter');
  await page.getByText(CAUGHT_UP).waitFor();
  // An answer in the person's own words, matching neither option, reaches the model just as it was
  // typed.
  expect(app.models.asked.at(-1)?.lastText).toBe('Two tables, please');
  await page.getByRole('button', { name: 'Inbox', exact: true }).waitFor();
});

test('proposed changes show what they would do, and do that', async () => {
  const box = (id: string, x: number) => ({
    op: 'add',
    element: { id, type: 'rectangle', x, y: 0, width: 160, height: 90 },
  });
  const call = (id: string, name: string, input: object) => ({ id, name, input });
  // The page reads "14 days" until its script adds " to go". Finding "14 days to go" in the frame
  // further down proves that the preview runs scripts.
  const html = '<h1>14 days</h1><script>document.querySelector("h1").append(" to go")</script>';
  await go('inbox');
  // Five proposals from a single turn. They stay in the inbox until each is decided, and the steps
  // below take them one by one.
  await turn(
    'Get everything ready',
    {
      calls: [
        call('page', 'edit_file', { path: 'Launch/Shop page.md', old_text: 'One lamp.', new_text: 'One warm lamp.' }),
        call('canvas', 'edit_canvas', {
          path: 'Launch/Stand layout.excalidraw',
          ops: [box('new table', 0), box('new lamp', 200)],
        }),
        call('artifact', 'write_file', { path: 'Launch/Countdown.html', content: html }),
        call('delete', 'delete_file', { path: 'Launch/Press kit.md' }),
        call('move', 'move', { from: 'Notes/Monday.md', to: 'Notes/Week 10.md' }),
      ],
    },
    { text: 'Ready.' },
  );

  const edit = item('Shop page.md');
  const shown = (): Promise<string[]> => edit.locator('del, ins').allInnerTexts();
  await expect.poll(shown).toEqual(['One lamp. One price.', 'One warm lamp. One price.']);
  // Somebody goes on writing the page meanwhile.
  const markdown = '# Shop page\nOne lamp. One fair price.\n';
  // The proposal replaces "One lamp.", which the page still contains, so it is worked out anew on
  // the changed text: "One lamp. One fair price." becomes "One warm lamp. One fair price."
  // Applying it must not bring back the older "One price."
  await askEngine(page, 'page.write', { path: 'Launch/Shop page.md', markdown, actor: { kind: 'user', id: 'mara' } });
  const lines = ['One lamp. One fair price.', 'One warm lamp. One fair price.'];
  await expect.poll(shown).toEqual(lines);
  await button(edit, 'Show all changes').click();
  await expect.poll(() => edit.locator('.cvl-old, .cvl-new').allInnerTexts()).toEqual(lines);
  // Pressed by key and not clicked, because the focus has to move on to the next entry once this
  // one is gone.
  await button(edit, 'Apply').press('Enter');
  await edit.waitFor({ state: 'detached' });
  expect(onDisk('Launch/Shop page.md')).toBe('# Shop page\nOne warm lamp. One fair price.\n');
  // Whoever works by keyboard goes on with the next.
  const next = item('Stand layout.excalidraw');
  await eventually(async () => expect(await next.evaluate((it) => it === document.activeElement)).toBe(true));

  const picture = next.getByRole('img', { name: 'Preview of the proposed canvas' });
  // `naturalWidth` is 0 until the picture has loaded, so the check is repeated.
  await eventually(async () =>
    expect(await picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(300),
  );
  await next.getByText('2 added, 0 removed, 0 changed').waitFor();
  await button(next, 'Show as it is now').click();
  await next.getByRole('img', { name: 'The canvas as it is now' }).waitFor();
  await button(next, 'Apply').click();
  await next.waitFor({ state: 'detached' });
  // The new elements are looked for among whatever the canvas held before, so its own elements do
  // not disturb the check.
  const { elements } = JSON.parse(onDisk('Launch/Stand layout.excalidraw')) as CanvasDocument;
  expect(elements.map(({ id }) => id)).toEqual(expect.arrayContaining(['new table', 'new lamp']));

  const artifact = item('Countdown.html');
  await artifact.frameLocator('iframe').getByText('14 days to go').waitFor();
  await button(artifact, 'Reject').click();
  await artifact.waitFor({ state: 'detached' });
  expect(existsSync(join(app.workspace, 'Data/Launch/Countdown.html'))).toBe(false);

  const deletion = item('Press kit.md');
  // The one page that links here is Launch plan, which "Show them" then lists. The deletion is
  // rejected, so the file must still be there at the end.
  await deletion.getByText('1 page links here. That link breaks.').waitFor();
  await button(deletion, 'Show them').click();
  await button(deletion, 'Launch/Launch plan.md').waitFor();
  await button(deletion, 'Reject').click();
  await deletion.waitFor({ state: 'detached' });
  // Found by the destination of the move, and its button says Move where the edits say Apply.
  await item('to Notes/Week 10.md').getByRole('button', { name: 'Move', exact: true }).click();
  await page.getByText(CAUGHT_UP).waitFor();
  expect(onDisk('Notes/Week 10.md')).toContain('Call the printer.');
  expect(onDisk('Launch/Press kit.md')).toContain('Dusk');
});

test('a canvas that cannot be shown is not applied, not even with all others', async () => {
  await go('inbox');
  // The sketch's JSON lacks its closing brace, so there is no canvas to draw. The two plain pages
  // beside it show that one bad proposal does not hold up the others.
  await turn(
    'Draw and write',
    {
      calls: [
        { id: 'bad', name: 'write_file', input: { path: 'Notes/Sketch.excalidraw', content: '{"type":"excalidraw"' } },
        { id: 'one', name: 'write_file', input: { path: 'Notes/One.md', content: 'One' } },
        { id: 'two', name: 'write_file', input: { path: 'Notes/Two.md', content: 'Two' } },
      ],
    },
    { text: 'Done.' },
  );
  const sketch = item('Sketch.excalidraw');
  await sketch.getByText('This proposal could not be previewed, so it cannot be applied.').waitFor();
  expect(await button(sketch, 'Apply').isDisabled()).toBe(true);
  // Passes over the sketch, which stays until it is rejected. The wait is for the page proposed
  // last, and the texts are trimmed so that a line break at the end does not matter.
  await button(inbox(), 'Approve all').click();
  await item('Two.md').waitFor({ state: 'detached' });
  expect([onDisk('Notes/One.md'), onDisk('Notes/Two.md')].map((text) => text.trim())).toEqual(['One', 'Two']);
  await button(sketch, 'Reject').click();
  await page.getByText(CAUGHT_UP).waitFor();
  expect(existsSync(join(app.workspace, 'Data/Notes/Sketch.excalidraw'))).toBe(false);
});

test('a run that failed says why, and its button leads on', async () => {
  await go('inbox');
  // The model's server answers 401 instead of a reply, so the run fails. The inbox explains this
  // in its own words, not with the server's message.
  await turn('Count the lamps', { status: 401, message: 'No such key' });
  const refused = item('Your API key was rejected.');
  await button(refused, 'Open Settings').click();
  await page.waitForURL(/#\/settings/);
  // Opening the settings settles nothing: the entry is still there on return. The reply is queued
  // before "Try again", because that runs the agent at once.
  await go('inbox');
  app.models.reply({ text: 'There are 500.' });
  await button(refused, 'Try again').click();
  await page.getByText(CAUGHT_UP).waitFor();

  // Fails a second time, since the retry cleared the first entry and "Dismiss" needs one of its
  // own.
  await turn('Count the stands', { status: 401, message: 'No such key' });
  await button(refused, 'Dismiss').click();
  await page.getByText(CAUGHT_UP).waitFor();
});

test('work for another agent is turned down in the inbox, and its conversation shows that', async () => {
  await go('inbox');
  await askEngine(page, 'agent.update', { agentId: 'agt_scout', patch: { collaborators: ['agt_quill'] } });
  // The schedule is in cron form: minute 0, hour 9, any day of the month, any month, weekday 1.
  // The conversation shows it as "Every Monday at 09:00".
  const input = { agent: 'agt_quill', title: 'Write the letter', prompt: 'Write to Priya.', schedule: '0 9 * * 1' };
  await turnOf(
    'agt_scout',
    'Have a letter written',
    { calls: [{ id: 'task', name: 'create_task', input }] },
    { text: 'Proposed.' },
  );
  // Opens the conversation next to the inbox, so both are on the page at once. The rejection is
  // made in the inbox, and the open conversation has to show it without being opened again.
  await button(inbox(), 'Open conversation').click();
  const inChat = page.locator('cvl-agent-panel cvl-pending-actions-panel');
  await inChat.getByText('Write the letter · Every Monday at 09:00').waitFor();
  await button(item('Write to Priya.'), 'Reject').click();
  await page.getByText(CAUGHT_UP).waitFor();
  await inChat.getByText('For Quill · rejected').waitFor();
});
