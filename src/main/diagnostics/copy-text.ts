import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { findProgram } from '@corvelane/desktop/browser/programs';

const COPIERS = [
  ['pbcopy'],
  ['clip.exe'],
  ...(process.env['WAYLAND_DISPLAY'] ? [['wl-copy']] : []),
  ['xclip', '-selection', 'clipboard'],
  ['xsel', '--input', '--clipboard'],
];

/** Puts a text on the system's clipboard. */
export async function copyText(text: string): Promise<void> {
  const [program, ...args] = COPIERS.find(([name = '']) => findProgram([name])) ?? [];
  if (!program) throw new Error('Install xclip to copy text from here.');
  // Some stay to hand the text out, so only the one that was started counts, not its output.
  const copier = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'] });
  copier.stdin.on('error', () => {}); // its exit tells how it went
  copier.stdin.end(text);
  const [code] = (await once(copier, 'exit')) as [number | null];
  if (code !== 0) throw new Error('The clipboard could not be reached.');
}
