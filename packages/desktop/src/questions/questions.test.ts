/*
 * Asks questions of a real window and answers them as a person would. A case starts box() and the
 * question together, then clicks and types in the page that opens in the same browser context, and
 * checks the promise the question gave. One desktop and its folder serve all cases, so what one
 * case changes there is still there for the next. The last case draws no box: it calls the native
 * functions directly, with a shell script in the place of zenity.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Page } from 'playwright-core';
import { nativeChoice, nativePath } from './native-questions.ts';
import { answerQuestions, askChoice, askPath } from './questions.ts';
import { closesPage } from '../test/closes-page.ts';
import { openTestDesktop, type TestDesktop } from '../test/test-window.ts';

let desktop: TestDesktop;
let files: string;
beforeAll(async () => {
  desktop = await openTestDesktop({ 'index.html': '<!doctype html><title>Corvelane</title>' });
  files = join(desktop.folder, 'files');
  // The dot folder and b.txt are there to be left out: a box for zip files must list only Deep and
  // a.zip.
  for (const folder of ['files/Deep/Inner', 'files/.hidden'])
    mkdirSync(join(desktop.folder, folder), { recursive: true });
  for (const name of ['a.zip', 'b.txt']) writeFileSync(join(files, name), name);
});
afterAll(() => desktop.close());

/** The box that comes up for a question. */
async function box(): Promise<Page> {
  // Only pages that open after this call are heard, so box() comes first in each pair below: the
  // elements of an array are evaluated from left to right.
  const page = await desktop.page.context().waitForEvent('page');
  await page.getByRole('button').first().waitFor();
  return page;
}

test('a choice shows its text, answers with the pressed button, and works while the page hangs', async () => {
  const { window, run } = desktop;
  const question = {
    title: 'Corvelane',
    text: 'Corvelane is <b>not</b> responding',
    detail: 'You can wait.',
    buttons: ['Wait', 'Reload'],
    usual: 0,
    escape: 0,
    over: window,
  };
  // Not awaited, so the question is asked while this loop keeps the page's own script busy for 1.5
  // seconds.
  void run('{ const end = Date.now() + 1500; while (Date.now() < end); }');
  const [first, answer] = [box(), askChoice(question)];
  expect(await (await first).getByRole('alertdialog').innerText()).toContain('Corvelane is <b>not</b> responding');
  await closesPage(await first, (await first).getByRole('button', { name: 'Reload' }).click());
  expect(await answer).toBe(1);

  // With escape moved to 1, Escape gives another answer than the usual button at 0.
  const [second, escaped] = [box(), askChoice({ ...question, escape: 1 })];
  await closesPage(await second, (await second).keyboard.press('Escape'));
  expect(await escaped).toBe(1);

  const end = new AbortController();
  const [third, aborted] = [box(), askChoice({ ...question, signal: end.signal })];
  // The box has to be up before the abort, so that the signal ends an open box. The answer is then
  // escape, here 0.
  await third;
  end.abort();
  expect(await aborted).toBe(0);
  expect(window.open).toBe(true);
});

test('a path is found by walking through folders, and a new file replaces another only after saying so', async () => {
  const kinds = [{ label: 'Export', extensions: ['zip'] }];
  const [first, file] = [box(), askPath({ want: 'file-or-folder', title: 'Choose', start: files, kinds })];
  const options = (await first).getByRole('option');
  await expect.poll(() => options.allInnerTexts()).toEqual(['Deep', 'a.zip']);
  await options.filter({ hasText: 'Deep' }).dblclick();
  await expect.poll(() => options.allInnerTexts()).toEqual(['Inner']);
  await (await first).getByRole('button', { name: 'Up' }).click();
  await closesPage(await first, options.filter({ hasText: 'a.zip' }).dblclick());
  expect(await file).toBe(join(files, 'a.zip'));

  // The folder "gone" does not exist, so the box begins in its parent: the new folder ends up
  // directly in files.
  const [second, folder] = [
    box(),
    askPath({ want: 'folder', title: 'Choose', start: join(files, 'gone'), button: 'Use' }),
  ];
  await (await second).getByRole('button', { name: 'New folder' }).click();
  await (await second).getByLabel('Name of the new folder').fill('Made');
  await (await second).keyboard.press('Enter');
  const chooser = await second;
  // The box walks into the new folder by itself. Pressing "Use" before the field shows it could
  // choose the folder above.
  await expect.poll(() => chooser.getByLabel('Folder', { exact: true }).inputValue()).toBe(join(files, 'Made'));
  await closesPage(chooser, chooser.getByRole('button', { name: 'Use' }).click());
  expect(await folder).toBe(join(files, 'Made'));

  // The proposed path exists already, so "Save" does not answer yet but brings up "Replace".
  const [third, saved] = [box(), askPath({ want: 'new-file', title: 'Save', start: join(files, 'b.txt') })];
  await (await third).getByRole('button', { name: 'Save' }).click();
  await closesPage(await third, (await third).getByRole('button', { name: 'Replace' }).click());
  expect(await saved).toBe(join(files, 'b.txt'));

  const [fourth, closed] = [box(), askPath({ want: 'file', title: 'Choose', start: files })];
  await (await fourth).close();
  expect(await closed).toBeNull();
});

test('what is typed is what is chosen, and a path that leads nowhere is said to', async () => {
  // Typed paths without a leading slash count from this start: files/Depe becomes the full path
  // that the alert names.
  const asked = { title: 'Choose', start: desktop.folder, button: 'Use' } as const;
  const [first, folder] = [box(), askPath({ ...asked, want: 'file-or-folder' })];
  const place = (await first).getByLabel('Folder', { exact: true });
  const use = (await first).getByRole('button', { name: 'Use' });
  await place.fill('files/Depe');
  await use.click();
  await (
    await first
  )
    .getByRole('alert')
    .getByText(`There is no ${join(files, 'Depe')}.`)
    .waitFor();
  await place.fill('files/Deep');
  await closesPage(await first, use.click());
  expect(await folder).toBe(join(files, 'Deep'));

  const [typing, entered] = [box(), askPath({ ...asked, want: 'folder' })];
  const typedPlace = (await typing).getByLabel('Folder', { exact: true });
  await typedPlace.fill('files/Deep');
  await typedPlace.press('Enter');
  // The first Enter only walks into the typed folder; once its content is listed, the second one
  // chooses it.
  await (await typing).getByRole('option', { name: 'Inner' }).waitFor();
  await closesPage(await typing, typedPlace.press('Enter'));
  expect(await entered).toBe(join(files, 'Deep'));

  const [second, file] = [box(), askPath({ ...asked, want: 'file' })];
  const chooser = await second;
  await chooser.getByRole('option', { name: 'files' }).waitFor();
  // Letters typed over the list pick the entry that begins with them, and Enter opens that folder.
  for (const key of ['f', 'i', 'l', 'Enter']) await chooser.keyboard.press(key);
  await chooser.getByRole('option', { name: 'b.txt' }).waitFor();
  await chooser.keyboard.type(`${files}/b.txt`);
  await closesPage(chooser, chooser.keyboard.press('Enter'));
  expect(await file).toBe(join(files, 'b.txt'));
});

test('a window asks one question at a time, does nothing meanwhile, and takes its question with it', async () => {
  const { window, page, run } = desktop;
  const question = { title: '', text: 'Sure?', buttons: ['Yes', 'No'], usual: 0, escape: 1, over: window };
  const chooser = box();
  const path = askPath({ want: 'folder', title: 'Choose', start: files, over: window });
  const open = await chooser;
  // askPath gives null at once when the window already has a question, without opening a second
  // box.
  expect(await askPath({ want: 'folder', title: 'Choose', start: files, over: window })).toBeNull();
  await run(
    `globalThis.heard = 0; addEventListener('keydown', () => heard++); addEventListener('click', () => heard++)`,
  );
  await page.keyboard.press('x');
  await page.mouse.click(5, 5);
  expect(await run('heard')).toBe(0);

  // Unlike a second path, a choice is not dropped: it waits until the path box has gone. That is
  // why box() can still be called after it.
  const choice = askChoice(question);
  const next = box();
  await closesPage(open, open.keyboard.press('Escape'));
  expect(await path).toBeNull();
  await closesPage(await next, (await next).getByRole('button', { name: 'Yes' }).click());
  expect(await choice).toBe(0);
  // Presses anew at each poll, since a key that comes while the window is still held back is lost
  // and not kept for later.
  const pressAndHear = async () => {
    await page.keyboard.press('x');
    return run('heard');
  };
  // The question is answered a moment before its window is gone.
  await expect.poll(pressAndHear).toBeGreaterThan(0);

  const [last, unanswered] = [box(), askChoice(question)];
  await last;
  // Closing the window counts as closing the box, so the answer is escape, here 1.
  await window.close();
  expect(await unanswered).toBe(1);
});

test('a test can answer in place of a person', async () => {
  answerQuestions({ path: ({ title }) => `/${title}`, choice: () => 1 });
  expect(await askPath({ want: 'file', title: 'x' })).toBe('/x');
  // The 1 can only come from the answerer, as usual and escape are both 0.
  expect(await askChoice({ title: '', text: '', buttons: ['a', 'b'], usual: 0, escape: 0 })).toBe(1);
  // The answerer is shared state of the module; an empty one leaves later questions to the person
  // again.
  answerQuestions({});
});

test.runIf(process.platform === 'linux')(
  'the program of the desktop is used where it is installed, and takes nothing as markup',
  async () => {
    const program = join(desktop.folder, 'zenity');
    // The script writes down its arguments, one to a line, then prints and exits as the case
    // wants.
    const answers = (said: string, code: number): void => {
      writeFileSync(
        program,
        `#!/bin/sh\nprintf '%s\\n' "$@" > '${program}.args'\nprintf '%s' '${said}'\nexit ${code}\n`,
        { mode: 0o755 },
      );
    };
    const question = { title: '', text: 'Run <b>x</b>?', buttons: ['Wait', 'Reload', 'Report'], usual: 0, escape: 0 };
    const life = { signal: new AbortController().signal, raisedBy: () => {} };
    vi.stubEnv('PATH', `${desktop.folder}:/bin:/usr/bin`);
    // Wait is both usual and escape, so the OK button goes to the first other one, Reload. Exit
    // code 0 therefore means 1, and code 1 with no output means 0. A printed label counts before
    // the code: Report gives 2 although the code is 1.
    for (const [said, code, choice] of [
      ['', 0, 1],
      ['', 1, 0],
      ['Report', 1, 2],
    ] as const) {
      answers(said, code);
      expect(await nativeChoice(question, life)).toBe(choice);
    }
    expect(readFileSync(`${program}.args`, 'utf8').split('\n')).toEqual(
      expect.arrayContaining([
        '--no-markup',
        '--text=Run <b>x</b>?',
        '--ok-label=Reload',
        '--cancel-label=Wait',
        '--default-cancel',
      ]),
    );
    answers('/a b', 0);
    expect(await nativePath({ want: 'folder', title: 'x' }, life)).toBe('/a b');
    answers('', 1);
    expect(await nativePath({ want: 'new-file', title: 'x' }, life)).toBeNull();
    // Undefined even though the program is found, because zenity has no box for both at once.
    expect(await nativePath({ want: 'file-or-folder', title: 'x' }, life)).toBeUndefined();
    vi.unstubAllEnvs();
  },
);
