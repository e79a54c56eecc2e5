// A vendor's program as a process. Programs start others in their turn, so each gets a group that ends as one.
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { endAfterUs, isOver } from './after-us.ts';

export interface AgentSpawn {
  readonly file: string;
  readonly args: readonly string[];
  /** All of its environment. */
  readonly env: Readonly<Record<string, string>>;
  readonly cwd: string;
}

/** How long a program that was told to end may take. */
const SIGKILL_AFTER_MS = 2_000;
const LOOK_AGAIN_MS = 20;
const OUTPUT_TAIL_CHARS = 8_192;

const onWindows = process.platform === 'win32';

/** A program that leads a group of its own, also one in a terminal. */
export interface StartedProgram {
  readonly pid?: number | undefined;
  readonly exitCode: number | null;
  readonly signalCode: string | null;
  once(event: 'exit', hear: () => void): unknown;
  kill(): unknown;
}

/** Nobody has ended these yet, and they must not outlive us, however soon we go. */
const running = new Set<StartedProgram>();
function hold(program: StartedProgram): void {
  running.add(program);
  endAfterUs(program.pid);
}
function letGo(program: StartedProgram): void {
  running.delete(program);
  isOver(program.pid);
}
process.on('exit', () => {
  for (const program of running) signalGroup(program, 'SIGKILL');
});

/** For a program that is started in another way. What it leaves behind when it ends by itself is the person's. */
export function endWithUs(program: StartedProgram): void {
  hold(program);
  program.once('exit', () => letGo(program));
}

/** Whoever starts a program ends it, also one that has ended by itself and may have left others behind. */
export function startProcess({ file, args, env, cwd }: AgentSpawn): ChildProcessWithoutNullStreams {
  const program = spawn(file, args, { env, cwd, detached: !onWindows, windowsHide: true });
  hold(program);
  return program;
}

export const hasEnded = ({ pid, exitCode, signalCode }: StartedProgram): boolean =>
  pid === undefined || exitCode !== null || signalCode !== null;

/** Ends a program and all that it started: first politely, so that it can store what it has. */
export async function endProcess(program: StartedProgram): Promise<void> {
  const ended = hasEnded(program) || new Promise<void>((resolve) => program.once('exit', () => resolve()));
  signalGroup(program, 'SIGTERM');
  const latest = Date.now() + SIGKILL_AFTER_MS;
  while (groupLives(program) && Date.now() < latest) await pause(LOOK_AGAIN_MS);
  signalGroup(program, 'SIGKILL');
  letGo(program);
  await ended;
}

const groupLives = (program: StartedProgram): boolean => (onWindows ? !hasEnded(program) : signalGroup(program, 0));

/** Answers whether there was anybody to signal. */
function signalGroup(program: StartedProgram, signal: NodeJS.Signals | 0): boolean {
  const { pid } = program;
  if (pid === undefined) return false;
  if (onWindows) {
    if (hasEnded(program)) return false;
    spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { windowsHide: true }).on('error', () => program.kill());
    return true;
  }
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}

/** The last of what a stream said, however much that was. */
export class OutputTail {
  #text = '';

  constructor(stream: Readable) {
    stream.setEncoding('utf8').on('data', (text: string) => this.add(text));
    stream.on('error', () => undefined); // its process ended
  }

  add(text: string): void {
    this.#text = (this.#text + text).slice(-OUTPUT_TAIL_CHARS);
  }

  read = (): string => this.#text;
}

export interface Ran {
  /** Null for a program that was stopped, by somebody else or because it took too long. */
  readonly exitCode: number | null;
  readonly stdout: string;
  readonly stderr: string;
}

/** Runs a program that does one thing and ends. Fails when it cannot be started. */
export async function runProcess(
  start: AgentSpawn,
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal | undefined },
): Promise<Ran> {
  signal?.throwIfAborted();
  const program = startProcess(start);
  const [stdout, stderr] = [new OutputTail(program.stdout), new OutputTail(program.stderr)];
  program.stdin.on('error', () => undefined).end();
  const stopped = Promise.withResolvers<[null]>();
  const stop = (): void => void endProcess(program).then(() => stopped.resolve([null]));
  const over = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]);
  over.addEventListener('abort', stop, { once: true });
  try {
    const [exitCode] = await Promise.race([once(program, 'close') as Promise<[number | null]>, stopped.promise]);
    return { exitCode, stdout: stdout.read(), stderr: stderr.read() };
  } finally {
    over.removeEventListener('abort', stop);
    letGo(program);
  }
}
