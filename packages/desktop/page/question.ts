/*
 * Turns an empty page into a question and sends the answer back over the wire. The wire is
 * connected first, then the style is adopted, and only then is the content drawn, because the
 * measuring of a choice depends on the style. A choice answers with the number of a button; other
 * kinds are left to the chooser of paths.
 */
import { QUESTION, WIRE } from '../src/window/inner.ts';
import type { QuestionPage } from '../src/questions/drawn-questions.ts';
import { make } from './elements.ts';
import { handleKeys } from './keys.ts';
import { PathChooser } from './path-chooser.ts';
import { QUESTION_STYLE } from './question-style.ts';
import { connectWire } from './wire.ts';

/** Fills the empty page of a question. */
export function openQuestion(question: QuestionPage): void {
  const outlet = (globalThis as unknown as Record<string, (text: string) => void>)[WIRE.outlet];
  if (!outlet) return;
  const { wire, take } = connectWire(outlet);
  // Defined without flags, so the inlet can't be reassigned or deleted afterwards.
  Object.defineProperty(window, WIRE.inlet, { value: take });
  const style = new CSSStyleSheet();
  style.replaceSync(QUESTION_STYLE);
  document.adoptedStyleSheets = [style];
  const answer = (value: unknown): void => wire.say(QUESTION.answer, value);

  addEventListener('contextmenu', (event) => event.preventDefault());
  handleKeys(() => undefined);
  document.body.onkeydown = null;
  if (question.kind === 'choice') {
    const hidden = drawChoice(question, answer);
    // Text 180 pixels high in a room of 140 reports 40; text that fits reports nothing.
    if (hidden > 0) wire.say(QUESTION.taller, hidden);
  } else new PathChooser(question, wire, answer).open();
}

/** Gives how many pixels of the text have no room. */
function drawChoice(question: Extract<QuestionPage, { kind: 'choice' }>, answer: (button: number) => void): number {
  const { text, detail, buttons, usual, escape } = question;
  // Each button keeps its index in the question, whatever its place on screen: with three buttons
  // and usual 0 the order is 1, 2, 0, and the last still answers 0.
  const controls = buttons.map((label, i) =>
    make('button', { type: 'button', className: i === usual ? 'usual' : '', onclick: () => answer(i) }, label),
  );
  // The usual answer stands at the end, where people look for it.
  const ordered = [...controls.filter((_, i) => i !== usual), ...controls.filter((_, i) => i === usual)];
  const words = make('div', { className: 'text' }, make('h1', {}, text), ...(detail ? [make('p', {}, detail)] : []));
  document.body.append(words, make('footer', {}, ...ordered));
  document.body.role = 'alertdialog';
  controls[usual]?.focus();
  addEventListener('keydown', ({ key }) => key === 'Escape' && answer(escape));
  return words.scrollHeight - words.clientHeight;
}
