import { spawn } from 'node:child_process';
import { runningBrowser } from '../browser/browser-process.ts';
import { findProgram } from '../browser/programs.ts';
import type { BoxLife } from './in-front.ts';
import type { ChoiceQuestion, PathQuestion } from './questions.ts';

// Boxes of the desktop's own, drawn by zenity where it is installed. Its arguments are never read as markup.

const TONES = { plain: 'dialog-question', warning: 'dialog-warning', error: 'dialog-error' };

/** Undefined where the desktop has no program for such a box. */
export async function nativeChoice(question: ChoiceQuestion, life: BoxLife): Promise<number | undefined> {
  const program = zenity();
  if (!program) return undefined;
  const { title, text, detail, buttons, usual, escape, tone = 'plain' } = question;
  // Its two main buttons answer Enter and Escape; where one button answers both, the other of the two is any other.
  const main = usual === escape ? buttons.findIndex((_, i) => i !== escape) : usual;
  const others = buttons.filter((_, i) => i !== main && i !== escape);
  const flags = [
    main === -1 ? '--info' : '--question',
    '--no-markup',
    `--title=${title}`,
    `--text=${detail ? `${text}\n\n${detail}` : text}`,
    `--icon-name=${TONES[tone]}`,
    '--width=420',
    ...(main === -1
      ? [`--ok-label=${buttons[escape]}`]
      : [`--ok-label=${buttons[main]}`, `--cancel-label=${buttons[escape]}`]),
    ...(main !== -1 && usual === escape ? ['--default-cancel'] : []),
    ...others.map((label) => `--extra-button=${label}`),
  ];
  const { code, said } = await run(program, flags, life);
  if (said && others.includes(said)) return buttons.indexOf(said);
  return code === 0 && main !== -1 ? main : escape;
}

/** Undefined also for "a file or a folder", which no box of the desktop offers at once. */
export async function nativePath(
  { want, title, start, kinds = [] }: PathQuestion,
  life: BoxLife,
): Promise<string | null | undefined> {
  const program = want === 'file-or-folder' ? undefined : zenity();
  if (!program) return undefined;
  const folderStart = want === 'new-file' || !start ? start : `${start.replace(/\/$/, '')}/`;
  const flags = [
    '--file-selection',
    `--title=${title}`,
    ...(want === 'folder' ? ['--directory'] : []),
    ...(want === 'new-file' ? ['--save', '--confirm-overwrite'] : []),
    ...(folderStart ? [`--filename=${folderStart}`] : []),
    ...kinds.map(
      ({ label, extensions }) => `--file-filter=${label} | ${extensions.map((name) => `*.${name}`).join(' ')}`,
    ),
  ];
  const { code, said } = await run(program, flags, life);
  return code === 0 && said ? said : null;
}

const zenity = (): string | undefined => (process.platform === 'linux' ? findProgram(['zenity']) : undefined);

function run(program: string, flags: string[], { signal }: BoxLife): Promise<{ code: number | null; said: string }> {
  return new Promise((resolve) => {
    let said = '';
    const child = spawn(program, [...flags, '--modal'], { stdio: ['ignore', 'pipe', 'ignore'], signal });
    void runningBrowser()?.shown.then((shown) => child.pid !== undefined && shown?.keepInFront(child.pid));
    child.stdout.setEncoding('utf8').on('data', (text: string) => (said += text));
    // Also when the signal ended it, which is an answer and no failure.
    child.on('error', () => resolve({ code: null, said: '' }));
    child.on('close', (code) => resolve({ code, said: said.replace(/\n$/, '') }));
  });
}
