// A display of its own with a window manager on it, and a person's hands on its keyboard.
import { execFile, spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** Whether the programs for it are installed. */
export const hasRealScreen = ['Xvfb', 'openbox', 'xdotool', 'setxkbmap'].every(
  (program) => !spawnSync(program, ['-version']).error,
);

export interface RealScreen {
  /** With these an application shows its windows there. */
  readonly env: NodeJS.ProcessEnv;
  /** Runs xdotool and gives what it says. */
  hands(...args: readonly string[]): Promise<string>;
  /** Presses keys one after the other, each as "ctrl+shift+c"; a letter is where it lies on an English keyboard. */
  press(...keys: readonly string[]): Promise<void>;
  /** The titles of all windows; the one that has the keyboard comes first. */
  windows(): Promise<string[]>;
  /** The keyboard's layout: "us", "ru", "gr". */
  layout(name: string): Promise<void>;
  close(): Promise<void>;
}

/** The letters as they lie on the keyboard, and the number of the first key of each row. */
const ROWS = [
  ['qwertyuiop', 24],
  ['asdfghjkl', 38],
  ['zxcvbnm', 52],
] as const;

function keyNumber(letter: string): string {
  const [letters, first] = ROWS.find(([row]) => row.includes(letter))!;
  return String(first + letters.indexOf(letter));
}

export async function openRealScreen(size = '1366x768'): Promise<RealScreen> {
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = (await once(display.stdio[3]!, 'data')) as [Buffer];
  const env = { DISPLAY: `:${number.toString().trim()}`, WAYLAND_DISPLAY: '' };
  const options = { env: { ...process.env, ...env } };
  const manager = spawn('openbox', [], { ...options, stdio: 'ignore' });
  const hands = async (...args: readonly string[]): Promise<string> =>
    (await run('xdotool', args, options)).stdout.trim();
  return {
    env,
    hands,
    async press(...keys) {
      await hands('key', ...keys.map((key) => key.replace(/(?<=^|\+)[a-z]$/, keyNumber)));
    },
    async windows() {
      const active = await hands('getactivewindow').catch(() => '');
      const all = (await hands('search', '--onlyvisible', '--name', '.')).split('\n');
      const sorted = all.toSorted((a, b) => Number(b === active) - Number(a === active));
      return Promise.all(sorted.map((window) => hands('getwindowname', window)));
    },
    async layout(name) {
      await run('setxkbmap', [name], options);
    },
    async close() {
      await end(manager);
      await end(display);
    },
  };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null) return;
  const ended = once(child, 'exit');
  child.kill();
  await ended;
}
