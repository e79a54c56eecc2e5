// Speaks with a connector's program over its standard input and output.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '@corvelane/protocol';
import { ReadBuffer, serializeMessage, type JSONRPCMessage, type Transport } from '@modelcontextprotocol/client';
import { getDefaultEnvironment } from '@modelcontextprotocol/client/stdio';
import { endProcess, OutputTail, startProcess } from '../../programs/process/process.ts';
import { MAX_MESSAGE_BYTES, TOO_MUCH } from './message-limit.ts';
import type { ProgramStart } from './program-launch.ts';

/** How long the last words of a program that ended may be on their way. */
const LAST_WORDS_MS = 300;

export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #start: ProgramStart;
  readonly #onExit: () => void;
  readonly #read = new ReadBuffer({ maxBufferSize: MAX_MESSAGE_BYTES });
  #program: ChildProcessWithoutNullStreams | null = null;
  #ending: Promise<void> | null = null;
  #complaints: OutputTail | null = null;
  #end = '';

  constructor(start: ProgramStart, onExit: () => void) {
    this.#start = start;
    this.#onExit = onExit;
  }

  /** Why the program is gone, as far as it or we can say. */
  get end(): string {
    const lastLine = this.#complaints?.read().trim().split('\n').at(-1)?.trim();
    return this.#end && (lastLine ? `${this.#end}: ${lastLine}` : this.#end);
  }

  async start(): Promise<void> {
    const { command, args, env, cwd = process.cwd() } = this.#start;
    const program = startProcess({ file: command, args, env: { ...getDefaultEnvironment(), ...env }, cwd });
    this.#program = program;
    this.#complaints = new OutputTail(program.stderr);
    program.stdin.on('error', () => undefined); // told by the program's end
    program.stdout.on('data', (chunk: Buffer) => this.#take(chunk));
    program.once('exit', () => void this.#gone(program));
    try {
      await once(program, 'spawn');
    } catch (error) {
      throw errorCode(error) === 'ENOENT' ? new Error(`“${command}” is not on this computer`) : error;
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const program = this.#program;
    if (!program?.stdin.writable) throw new Error(this.end || 'its program has ended');
    if (!program.stdin.write(serializeMessage(message))) {
      await Promise.race([once(program.stdin, 'drain'), once(program, 'exit')]);
    }
  }

  /** Whoever asks again waits for the same end. */
  close(): Promise<void> {
    this.#ending ??= this.#endProgram();
    return this.#ending;
  }

  async #endProgram(): Promise<void> {
    this.#program?.stdin.end();
    if (this.#program) await endProcess(this.#program);
    this.#read.clear();
    this.onclose?.();
  }

  #take(chunk: Buffer): void {
    if (this.#ending) return;
    try {
      this.#read.append(chunk);
    } catch {
      this.#end = TOO_MUCH;
      void this.close();
      return;
    }
    for (;;) {
      try {
        const message = this.#read.readMessage();
        if (!message) return;
        this.onmessage?.(message);
      } catch (error) {
        this.onerror?.(error as Error);
      }
    }
  }

  async #gone(program: ChildProcessWithoutNullStreams): Promise<void> {
    if (this.#ending) return;
    this.#end = 'its program ended';
    this.#onExit();
    // What it said last may still be on its way.
    await Promise.race([once(program, 'close'), pause(LAST_WORDS_MS, undefined, { ref: false })]);
    // What it started may go on without it.
    await this.close();
  }
}
