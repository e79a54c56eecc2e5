/*
 * Holds conversations with agents in the real application, against a model that answers from a
 * script, and checks the panel, the focus, the announcements and the files in the workspace. One
 * application serves the whole run, so drafts, open conversations and written pages pass from test
 * to test, and tests that type something they do not send clear it again. The small helpers build
 * their locators anew at each call and so find the panel even after it was closed or the page
 * reloaded. Killing the engine and reopening the workspace shows what survives.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp, type RecordedThread } from './chat-app.ts';
import { FAIR_REPLIES } from './sample-chat.ts';

declare const corvelane: Bridge;

// A conversation with an agent, held by keyboard. Each test goes on where the one before it ended.

const MANY = 300;
const long: RecordedThread = {
  id: 'thr_long',
  agentId: 'agt_quill',
  title: 'A long talk',
  messages: Array.from({ length: MANY }, (_, place) => ({
    id: `m${place}`,
    role: place % 2 ? ('assistant' as const) : ('user' as const),
    parts: [{ type: 'text', text: `Message ${place}\n\n${'And more of it. '.repeat(place % 20)}` }],
  })),
};

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp({ threads: [long], replies: FAIR_REPLIES });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
  // Opens a page before the panel, because the first test needs an editor in which one can go on
  // writing.
  await page.getByRole('treeitem', { name: 'Roadmap', exact: true }).click();
  await page.locator('cvl-editor-island .cm-content').waitFor();
  await page.getByRole('button', { name: 'Toggle right panel' }).click();
  await message().waitFor();
});
afterAll(() => app?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * For what has to pass through the engine and the model, and may take longer than a change in the
 * window.
 */
const PATIENCE = { timeout: 20_000 };
const chat = (): Locator => page.locator('cvl-agent-panel');
const message = (): Locator => chat().getByRole('textbox', { name: 'Message' });
const button = (name: string): Locator => chat().getByRole('button', { name, exact: true });
const focused = (): Promise<string | null | undefined> => page.evaluate(() => document.activeElement?.ariaLabel);
/** What a screen reader was given to say last. */
const heard = (): Promise<string> => page.locator('.cdk-live-announcer-element').innerText();
/** How much of the conversation is below what is in sight. */
const toEnd = (): Promise<number> =>
  chat()
    .locator('.cvl-chat')
    .evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};

const toggle = (): Locator => page.getByRole('button', { name: 'Toggle right panel' });

/** Asks for the chat and types before it can be there: at once, or after a click into the page. */
async function askAndType(text: string, { inPage = false } = {}): Promise<void> {
  // Click, focus and text happen in one call inside the page, so no wait can slip in between them.
  // The text goes to whatever holds the focus at that moment, before the panel had time to load.
  await toggle().evaluate(
    (button: HTMLElement, [typed, elsewhere]) => {
      button.click();
      if (elsewhere) document.querySelector<HTMLElement>(elsewhere)!.focus();
      document.execCommand('insertText', false, typed);
    },
    [text, inPage && 'cvl-editor-island .cm-content'] as const,
  );
  await message().waitFor();
}

async function openPast(title: string): Promise<void> {
  await button('Past conversations').press('Enter');
  await chat().getByRole('button', { name: title }).press('Enter');
}

async function endEngine(): Promise<void> {
  // Takes the process number from the application's own list and kills it outright, so the engine
  // cannot tidy up. The button shows that the window has noticed.
  const { processes } = await page.evaluate(() => corvelane.machineResources());
  process.kill(processes.find(({ kind }) => kind === 'engine')!.pid, 'SIGKILL');
  await page.getByRole('button', { name: 'Reopen workspace' }).waitFor();
}

test('whoever asks for the chat writes there at once, and whoever goes on in the page stays there', async () => {
  const close = async (): Promise<void> => {
    await toggle().click();
    await chat().waitFor({ state: 'detached' });
  };
  await close();
  // The rest is typed after the panel has arrived. If the panel took the focus then, the two
  // halves would end up in different places.
  await askAndType('Oak', { inPage: true });
  await page.keyboard.type(' and ash');
  await page.locator('cvl-editor-island .cm-content').getByText('Oak and ash').waitFor();
  await close();
  await askAndType('Is it');
  await page.keyboard.type(' so?');
  await expect.poll(() => message().innerText()).toBe('Is it so?');
  // Leaves an empty field to the next test, which starts typing without a click.
  await keys('Control+A', 'Delete');
});

test('a message names a document, carries a file, and says so to the model', async () => {
  await expect.poll(focused).toBe('Message');
  await page.keyboard.type('Is the stand in @launch');
  await expect.poll(() => page.getByRole('option').count()).toBe(6);
  // End goes to the sixth of six options and three steps up lead to the third, so the choice is
  // far from the preset one.
  await keys('End', 'ArrowUp', 'ArrowUp', 'ArrowUp');
  const active = page.locator('[role=option][data-active]');
  await expect.poll(() => active.innerText()).toContain('Launch plan.md');
  // A page that arrives meanwhile takes a place above it, and not the choice.
  writeFileSync(join(app.workspace, 'Data/Launch/Agenda.md'), '# Agenda\n');
  await page.getByRole('option', { name: 'Agenda' }).waitFor();
  await keys('Enter');
  await page.keyboard.type('worth it, or do we wait for the autumn fair?');
  await chat()
    .locator('input[type=file]')
    .setInputFiles({ name: 'Prices.txt', mimeType: 'text/plain', buffer: Buffer.from('A stand: €2,400') });
  await button('Remove Prices.txt').waitFor();
  // Somebody who looks something up meanwhile finds it all again.
  await page.getByRole('tab', { name: 'Outline' }).click();
  await chat().waitFor({ state: 'detached' });
  await page.getByRole('tab', { name: 'Chat' }).click();
  await button('Remove Prices.txt').waitFor();
  await message().press('Enter');

  await button('@Launch plan').waitFor();
  await button('Stop').waitFor();
  await expect.poll(() => app.models.asked.length, PATIENCE).toBeGreaterThan(0);
  // Neither sentence was typed: one is the content of the attached file, the other has to come
  // from the workspace. So names alone do not satisfy this check.
  const asked = JSON.stringify(app.models.asked[0]!.body);
  expect(asked).toContain('A stand: €2,400');
  expect(asked).toContain('Dusk, our bedside lamp');
});

test('steps and text stay in place while they stream in, and when the run is stopped', async () => {
  // Goes on with the run that the test before started and left unfinished.
  const begun = chat().locator('cvl-reply').getByText('The fair has moved');
  await chat().getByText('A full stand').waitFor();
  await chat().getByText('Thinking…').waitFor();
  expect(await chat().locator('.cvl-step').allInnerTexts()).toEqual([
    expect.stringContaining('Launch/Launch plan.md'),
    expect.stringContaining('stand'),
    expect.stringContaining('Listing files'),
  ]);
  // Puts a mark on the element itself. If the text were drawn anew while streaming or on stopping,
  // a fresh element without the mark would take its place, and the later check would fail.
  await begun.evaluate((element) => (element.dataset['seen'] = 'while it streamed'));
  await message().focus();
  // Tabs until Stop has the focus, at most 12 times, so a button out of reach for the keyboard
  // fails the test and does not hang it.
  for (let tries = 0; (await focused()) !== 'Stop' && tries < 12; tries++) await keys('Tab');
  await keys('Enter');
  await button('Stop').waitFor({ state: 'detached' });
  await chat().locator('cvl-reply-footer', { hasText: 'Stopped' }).waitFor();
  expect(await begun.getAttribute('data-seen')).toBe('while it streamed');
  expect(await chat().locator('.cvl-step').count()).toBe(3);
});

test('what an agent proposes and asks is decided in the conversation', async () => {
  await message().click();
  await page.keyboard.type('Would a shared table do?');
  await keys('Enter');
  const answer = button('Not yet');
  await answer.waitFor();
  // Waits for the end of the run, as the announcement and the focus are judged in the state that
  // remains afterwards.
  await button('Stop').waitFor({ state: 'detached' });
  await expect.poll(() => chat().getByText('2 to review').count()).toBe(1);
  await expect.poll(heard).toMatch(/^Scout proposes a change: Weekly notes, and asks: Shall I .*\?$/);
  await expect.poll(focused).toBe('Question');
  await expect.poll(toEnd).toBeLessThan(2);
  await button('Apply').press('Enter');
  const notes = join(app.workspace, 'Data/Weekly notes.md');
  await expect.poll(() => readFileSync(notes, 'utf8'), PATIENCE).toContain('shared table');
  // The Apply button had the focus and has done its work. The focus has to go to what is still
  // open, the question, and not get lost.
  await expect.poll(focused).toBe('Question');
  // Typing on the question itself lands in its answer field, without a step into it. The proposed
  // answer that is pressed next counts nevertheless: the conversation ends up with "Not yet".
  await page.keyboard.type('Perhaps');
  await expect.poll(() => chat().getByRole('textbox', { name: 'Your answer' }).inputValue()).toBe('Perhaps');
  await answer.press('Enter');
  await chat().locator('cvl-reply').last().getByText('ok', { exact: true }).waitFor();
  await expect.poll(focused).toBe('Message');
  await expect.poll(heard).toBe('Scout says: ok');
  await expect.poll(() => chat().getByText('to review').count()).toBe(0);
  await chat()
    .getByText(/Friday\? Not yet$/)
    .waitFor();
});

test('a step that came to nothing says so, and what a click answers leaves the chat free', async () => {
  // The page holds no such text, so the edit has to fail, and its step has to say why.
  const edit = { path: 'Weekly notes.md', old_text: 'Nobody wrote this.', new_text: '' };
  // The reply has to be known to the model before the message goes out.
  app.models.reply({
    to: /Tidy up/,
    text: 'I look at [[No such page]] first.',
    calls: [{ name: 'edit_file', input: edit }],
  });
  await message().click();
  await page.keyboard.type('Tidy up');
  await keys('Enter');
  const reply = chat().locator('cvl-reply').filter({ hasText: 'No such page' });
  await reply.getByRole('button', { name: 'Editing Weekly notes.md failed', exact: true }).waitFor();
  await reply.getByText('No match in Weekly notes.md.').waitFor();
  await button('Stop').waitFor({ state: 'detached' });
  await reply.getByText('No such page').click();
  const toast = page.locator('.cvl-toast', { hasText: 'Nothing named "No such page"' });
  const [said, panel] = await Promise.all([toast.boundingBox(), page.locator('.cvl-right-panel').boundingBox()]);
  // The right edge of the notice may at most touch the left edge of the panel, so it covers none
  // of the chat.
  expect(said!.x + said!.width).toBeLessThanOrEqual(panel!.x);
});

test('a long conversation opens at its end and is all there', async () => {
  const past = button('Past conversations');
  await past.press('Enter');
  await button('New chat').press('Enter'); // takes the place of the list
  await expect.poll(() => past.getAttribute('aria-pressed')).toBe('false');
  await past.press('Enter');
  await chat().getByRole('button', { name: 'A long talk' }).press('Enter');
  await chat()
    .getByText(`Message ${MANY - 1}`, { exact: true })
    .waitFor();
  await expect.poll(toEnd).toBeLessThan(2);
  // The first message may arrive later than the last one. What is added above must not push the
  // end out of sight, which is why the distance is measured before and after.
  const isAllThere = (): Promise<void> =>
    expect.poll(() => chat().getByText('Message 0', { exact: true }).count(), PATIENCE).toBe(1);
  await isAllThere();
  await expect.poll(toEnd).toBeLessThan(2);

  // Whoever reads further up by keyboard meanwhile stays there.
  await button('New chat').press('Enter');
  await openPast('A long talk');
  // Pressed without waiting for the whole conversation, so that the older messages may still come
  // in. They must not pull the reader back to the end.
  await chat().locator('.cvl-chat').press('PageUp');
  await isAllThere();
  await expect.poll(toEnd).toBeGreaterThan(100);
});

test('what is written stays with its conversation, also when the window closes', async () => {
  // Two drafts are followed here: "For Quill" in the long talk, and "For the next one" with a file
  // in the new chat.
  const attached = button('Remove Prices.txt');
  await message().click();
  await page.keyboard.type('For Quill');
  await button('New chat').press('Enter');
  // The placeholder shows that the field is empty, so the earlier draft has gone with its
  // conversation before the next is typed.
  await message().locator('.cm-placeholder').waitFor();
  await page.keyboard.type('For the next one');
  await chat()
    .locator('input[type=file]')
    .setInputFiles({ name: 'Prices.txt', mimeType: 'text/plain', buffer: Buffer.from('A stand: €2,400') });
  await attached.waitFor();
  await openPast('A long talk');
  await expect.poll(() => message().innerText()).toBe('For Quill');
  expect(await attached.count()).toBe(0);
  // Undo must not reach back into the draft of the other conversation, though both went through
  // the same field.
  await keys('Control+Z');
  expect(await message().innerText()).toBe('For Quill');

  // A reload throws away what the window holds in memory, so both drafts and the attachment have
  // to come back from storage.
  await page.reload();
  await toggle().click();
  await expect.poll(() => message().innerText()).toBe('For the next one');
  await attached.waitFor();
  await attached.press('Enter');
  await openPast('A long talk');
  await expect.poll(() => message().innerText()).toBe('For Quill');
  // Who is to answer is another matter than where one looks.
  await chat().getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Tally' }).click();
  // Choosing another agent takes the text along and joins it to the draft that waited in the new
  // chat, so neither is lost.
  await expect.poll(() => message().innerText()).toMatch(/^For Quill\s+For the next one$/);
  await message().click();
  await keys('Control+A', 'Delete');
});

test('after an engine that stopped in the middle, the words are there and nothing is sent twice', async () => {
  await button('New chat').press('Enter');
  // The first reply stalls, which leaves the run open for the engine to be killed in its midst.
  // The second answers the request that "Keep going" is expected to send.
  app.models.reply(
    { to: /Name the colours/, text: 'The first is red and then there is more', breaks: 'stall' },
    { to: /Go on from where you stopped/, text: 'It is blue.' },
  );
  await message().click();
  await page.keyboard.type('Name the colours');
  await keys('Enter');
  const words = chat().getByText('The first is red');
  await words.waitFor();
  const unfinished = (): number =>
    readdirSync(join(app.workspace, '.corvelane/threads'), { recursive: true }).filter((name) =>
      /unfinished.\w.*jsonl$/.test(String(name)),
    ).length;
  // One such file has to lie on disk before the engine is killed. Only then does the rest of the
  // test speak of words that were recorded.
  await expect.poll(unfinished, PATIENCE).toBe(1);

  await endEngine();
  const remedy = chat().locator('cvl-run-remedy');
  await remedy.getByText('The workspace engine stopped.').waitFor();
  expect(await words.count()).toBe(1);
  // This message did go out, so it must not return to the field, where one more press would send
  // it twice.
  expect(await message().innerText()).not.toContain('Name the colours');
  await page.getByRole('button', { name: 'Reopen workspace' }).click();
  await remedy.getByText('The app closed before this run finished.').waitFor();
  expect(await words.count()).toBe(1);
  await button('Keep going').press('Enter');
  await chat().getByText('It is blue.').waitFor();
  await remedy.waitFor({ state: 'hidden' });
  await chat().locator('cvl-reply-footer', { hasText: 'Done' }).waitFor();
  await expect.poll(() => chat().getByText('Name the colours').count()).toBe(1);
  // The finished run leaves no partial record behind.
  await expect.poll(unfinished).toBe(0);
});

test('a message that found no engine goes out by one press, and only once', async () => {
  // The engine is gone before anything is sent, unlike in the test before. So the text does come
  // back to the field and waits there until "Try again".
  await endEngine();
  await message().click();
  await page.keyboard.type('Count the lamps');
  await keys('Enter');
  await chat().locator('cvl-run-remedy').getByText('The workspace engine stopped.').waitFor();
  await expect.poll(() => message().innerText()).toBe('Count the lamps');
  await page.getByRole('button', { name: 'Reopen workspace' }).click();
  await chat().getByText('Your message was not sent.').waitFor();
  await button('Try again').click();
  await chat().locator('cvl-reply').last().getByText('ok', { exact: true }).waitFor();
  await expect.poll(() => message().innerText()).not.toContain('Count the lamps');
  // Being shown in the field, as unsent and then as sent must not add up: one message remains in
  // the conversation.
  await expect.poll(() => chat().getByText('Count the lamps').count()).toBe(1);
});

test('a conversation that home could not start is to be sent from one place', async () => {
  await page.getByRole('navigation').getByRole('button', { name: 'Home', exact: true }).click();
  const start = page.locator('cvl-home').getByRole('textbox', { name: 'Message' });
  await start.waitFor();
  await endEngine();
  await start.click();
  await page.keyboard.type('Name the shops');
  await keys('Enter');
  // The text moves from the field on Home to the one in the panel. If it stood in both, it could
  // be sent from both.
  await expect.poll(() => message().innerText()).toBe('Name the shops');
  expect(await start.innerText()).not.toContain('Name the shops');
  await page.getByRole('button', { name: 'Reopen workspace' }).click();
  await chat().getByText('Your message was not sent.').waitFor();
  expect(await start.isVisible()).toBe(true);
  await button('Try again').click();
  await chat().locator('cvl-reply').last().getByText('ok', { exact: true }).waitFor();
  await expect.poll(() => chat().getByText('Name the shops').count()).toBe(1);
  expect(await start.innerText()).not.toContain('Name the shops');
});

test('the panel can be read aloud', async () => {
  // Waits until the conversation is there, as an empty panel would have little to find fault with.
  // The check is limited to the panel.
  await chat().getByRole('group', { name: 'You', exact: true }).getByText('Name the shops').waitFor();
  expect(await barriers(page, 'cvl-agent-panel')).toEqual([]);
});
