/*
 * Asks a question in a browser window of its own and turns the page's reply into a button's index
 * or a path. The two exported functions describe the page and check what comes back, since a reply
 * can be anything. Between them and the page, one step finds or launches a browser, and the next
 * serves the page's requests until it answers, is closed or the signal aborts. An end without an
 * answer becomes the escape button or null.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { launchBrowser, runningBrowser, type BrowserProcess } from '../browser/browser-process.ts';
import { findTyped, listFolder, makeFolder, nearestFolder } from './folder-list.ts';
import { QUESTION } from '../window/inner.ts';
import { pageScript } from '../origin/page-script.ts';
import { logUnlessGone } from '../browser/pipe.ts';
import type { BoxLife } from './in-front.ts';
import { putWindow, type Box as BoxOnScreen, type Size } from '../window/placement.ts';
import { prepareProfile } from '../browser/profile.ts';
import type { ChoiceQuestion, PathQuestion } from './questions.ts';
import type { Target } from '../browser/targets.ts';
import type { AppWindow } from '../window/window.ts';
import { ShellWire } from '../window/wire.ts';

/** What the box's page needs to draw itself. */
export type QuestionPage =
  | ({ kind: 'choice' } & Pick<ChoiceQuestion, 'text' | 'detail' | 'buttons' | 'usual' | 'escape'>)
  | { kind: 'path'; want: PathQuestion['want']; button: string; folder: string; name: string };

const PAGE = new URL('../../page/question.ts', import.meta.url);
/** What the browser gives as the origin of an address that holds its own page. */
const NO_ORIGIN = '://';
const CLOSED = Symbol('closed');
const CHOICE_SIZE = { width: 440, height: 170 };
const TALLEST = 600;
const PATH_SIZE = { width: 640, height: 520 };

export async function drawnChoice(question: ChoiceQuestion, life: BoxLife): Promise<number> {
  const { title, text, detail, buttons, usual, escape, over } = question;
  const page: QuestionPage = { kind: 'choice', text, ...(detail && { detail }), buttons, usual, escape };
  const answer = await ask({ title, page, size: CHOICE_SIZE, over, life });
  // With two buttons, 0 and 1 pass; 2, or the event that an abort leaves as the answer, gives the
  // escape button.
  return typeof answer === 'number' && answer in buttons ? answer : escape;
}

export async function drawnPath(
  { want, title, button, start, kinds, over }: PathQuestion,
  life: BoxLife,
): Promise<string | null> {
  const isNew = want === 'new-file';
  // For a new file, /work/notes/a.txt begins in /work/notes with a.txt as the name, or in /work if
  // notes is gone. Otherwise the start itself is tried first.
  const folder = await nearestFolder(isNew && start ? dirname(start) : (start ?? homedir()));
  const name = isNew && start ? basename(start) : '';
  const page: QuestionPage = { kind: 'path', want, button: button ?? (isNew ? 'Save' : 'Open'), folder, name };
  // An empty list lets only folders through, while null lets every file through. Endings are in
  // lower case because names are lowered before the comparison: PDF becomes .pdf.
  const extensions =
    want === 'folder' ? [] : (kinds?.flatMap((kind) => kind.extensions.map((one) => `.${one.toLowerCase()}`)) ?? null);
  const answer = await ask({ title, page, size: PATH_SIZE, over, life, extensions });
  return typeof answer === 'string' ? answer : null;
}

interface Screen extends Size {
  left: number;
  top: number;
}

interface Box {
  title: string;
  page: QuestionPage;
  size: Size;
  over: AppWindow | undefined;
  life: BoxLife;
  /** Of the files that the person may choose; null for all. */
  extensions?: readonly string[] | null;
}

/** Opens a window of its own for the question, with a browser of its own where none runs. */
async function ask(box: Box): Promise<unknown> {
  if (box.life.signal.aborted) return undefined;
  // Until its script runs, the browser would act on what is pressed there.
  const document = `<!doctype html><title>${escaped(box.title)}</title><body onkeydown="return false">`;
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(document)}`;
  // Without an open window to centre on, only the size is given here; the position follows once
  // the screen is known.
  const place = { ...box.size, ...(box.over?.open && centred(box.size, box.over.placement())) };
  const running = runningBrowser();
  // A browser that was already running is left running; only one launched for the question is
  // ended below.
  if (running) return answerIn(running, await running.open(address, place), box);

  const profileFolder = await mkdtemp(join(tmpdir(), 'corvelane-question-'));
  try {
    const browser = await launchBrowser({ profile: await prepareProfile(profileFolder), address, box: place });
    const answer = await answerIn(browser, browser.first, box);
    await browser.end();
    return answer;
  } finally {
    // Comes after the browser's end, as the profile in this folder is in use until then. A failed
    // launch also gets here.
    await rm(profileFolder, { recursive: true, force: true });
  }
}

async function answerIn({ devTools }: BrowserProcess, target: Target, box: Box): Promise<unknown> {
  const { session: page, id: targetId, closed } = target;
  if (!box.over?.open) {
    const { screenInfos } = await page.send<{ screenInfos: Screen[] }>('Emulation.getScreenInfos');
    const [screen] = screenInfos;
    // The first screen stands in for the missing window, with its left and top as x and y.
    if (screen) await putWindow(devTools, targetId, centred(box.size, { x: screen.left, y: screen.top, ...screen }));
  }
  const wire = new ShellWire(page, { frame: targetId, origin: NO_ORIGIN }, () => undefined);
  const { extensions = null } = box;
  wire.answer(QUESTION.list, (_, [path]) => listFolder(String(path), extensions));
  wire.answer(QUESTION.findTyped, (_, [typed, folder]) => findTyped(String(typed), String(folder), extensions));
  wire.answer(QUESTION.makeFolder, (_, [parent, name]) => makeFolder(String(parent), String(name)));
  wire.answer(QUESTION.exists, (_, [path]) => existsSync(String(path)));
  // A long text gets a taller box, up to a size that every screen has.
  wire.hear(QUESTION.taller, (_, [by]) => {
    // Counted from the first height, so repeated calls do not add up: a choice box asking for 500
    // more gets 600, not 670.
    const height = Math.min(box.size.height + Number(by), TALLEST);
    putWindow(devTools, targetId, { height }).catch(logUnlessGone);
  });
  const answered = new Promise((resolve) => {
    wire.hear(QUESTION.answer, (_, [answer]) => resolve(answer));
    box.life.signal.addEventListener('abort', resolve);
    // The signal may have aborted while the window was opening, and a listener added afterwards
    // would not hear of it.
    if (box.life.signal.aborted) resolve(undefined);
  });
  const raise = (): void => devTools.post('Target.activateTarget', { targetId });
  box.life.raisedBy(raise);
  raise(); // some window managers leave a new window behind the one that somebody works in

  page.post('Runtime.enable');
  const expression = `(${pageScript(PAGE, 'openQuestion')})(${JSON.stringify(box.page)})`;
  // Runs only now that the wire has its handlers, so the page's first request finds them in place.
  page.post('Runtime.evaluate', { expression });
  // The symbol cannot be mistaken for a reply, and a person closing the window ends the wait.
  const answer = await Promise.race([answered, closed.then(() => CLOSED)]);
  if (answer === CLOSED) return undefined;
  devTools.post('Target.closeTarget', { targetId });
  // The caller goes on only when the box is gone.
  await closed;
  return answer;
}

/** A little above the middle, where boxes are looked for. */
function centred({ width, height }: Size, over: BoxOnScreen): { x: number; y: number } {
  // A box of 440 by 170 over an area of 1920 by 1080 at 0, 0 lands at 740, 303.
  return { x: Math.round(over.x + (over.width - width) / 2), y: Math.round(over.y + (over.height - height) / 3) };
}

const escaped = (text: string): string => text.replace(/[&<]/g, (mark) => (mark === '&' ? '&amp;' : '&lt;'));
