import { fork, type ChildProcess } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import type { Socket } from 'node:net';
import { dirname } from 'node:path';
import type { Readable } from 'node:stream';
import type { PortEnvelope } from './child-envelope.ts';
import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { PortTaker } from '../origin/origin-access.ts';

type OutputStream = 'out' | 'error';

export interface ChildEnd {
  code: number | null;
  signal: string | null;
}

/** A process of the shell's own, with ports from it to the windows. */
export interface Child {
  readonly pid: number | undefined;
  /** Posts a structured copy; messages arrive in order, also those posted before the child has loaded. */
  post(message: unknown): void;
  /** Gives the child the message with one end of a new port, and the window the other end on the channel. */
  connect(window: PortTaker, message: unknown, channel: string): void;
  onMessage(hear: (message: unknown) => void): Stop;
  onLine(hear: (stream: OutputStream, line: string) => void): Stop;
  readonly ended: Promise<ChildEnd>;
  /** Ends the process at once, without a chance to save. */
  kill(): void;
}

/** From its first file on, the child finds what was compiled at an earlier start. */
function compileCache(): NodeJS.ProcessEnv {
  const folder = getCompileCacheDir();
  return folder ? { NODE_COMPILE_CACHE: dirname(folder) } : {};
}

/** Starts a script of this application. The label is what the system's process list shows. */
export function startChild(script: string, label: string): Child {
  const child = fork(script, [], {
    serialization: 'advanced',
    execArgv: [`--title=${label}`],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: { ...process.env, ...compileCache() },
  });
  const messages = new Emitter<unknown>();
  const lines = new Emitter<{ stream: OutputStream; line: string }>();
  child.on('message', (message) => messages.emit(message));
  forwardLines(child.stdout, (line) => lines.emit({ stream: 'out', line }));
  forwardLines(child.stderr, (line) => lines.emit({ stream: 'error', line }));

  const ended = new Promise<ChildEnd>((resolve) => {
    child.once('exit', (code, signal) => resolve({ code, signal }));
    child.on('error', (error) => {
      lines.emit({ stream: 'error', line: `The process ${label} failed: ${error.message}` });
      if (child.pid === undefined) resolve({ code: null, signal: null });
    });
  });
  const handOver = socketsTo(child);

  return {
    pid: child.pid,
    ended,
    post(message) {
      // The channel may close at any moment; "ended" tells it to whoever needs to know.
      if (child.connected) child.send(message as object, () => {});
    },
    connect(window, message, channel) {
      const address = window.origin.ticket((request, head, socket) => {
        handOver({ corvelanePort: { request, head }, message }, socket);
      });
      window.sendPort(channel, undefined, address);
    },
    onMessage: messages.on,
    onLine: (hear) => lines.on(({ stream, line }) => hear(stream, line)),
    kill: () => void child.kill('SIGKILL'),
  };
}

/**
 * Hands sockets to the child. A child that ends first leaves none open, so their windows notice: this process keeps its hold
 * of each until it is on its way, since Node forgets the one that it gives away to a child that never takes it.
 */
function socketsTo(child: ChildProcess): (envelope: PortEnvelope, socket: Socket) => void {
  const underway = new Set<Socket>();
  child.once('exit', () => {
    for (const socket of underway) socket.destroy();
  });
  return (envelope, socket) => {
    if (!child.connected) {
      socket.destroy();
      return;
    }
    underway.add(socket);
    child.send(envelope, socket, { keepOpen: true }, () => {
      underway.delete(socket);
      socket.destroy();
    });
  };
}

function forwardLines(stream: Readable | null, tell: (line: string) => void): void {
  if (!stream) return;
  let rest = '';
  stream.setEncoding('utf8');
  stream.on('data', (text: string) => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) tell(line);
  });
  stream.on('end', () => {
    if (rest) tell(rest);
  });
  stream.on('error', (error) => tell(`its output could not be read: ${error.message}`));
}
