// The engine's end of a sandbox. The process starts with the first command, and anew after one that had to be killed.
import { fork, type ChildProcess } from 'node:child_process';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { serveRpc } from '@corvelane/protocol/ipc/server';
import type { SandboxFetch } from '../skill-mount.ts';
import {
  COMMAND_MS,
  hostContract,
  portOver,
  sandboxContract,
  type CommandResult,
  type SandboxSpec,
  type WrittenFile,
} from './wire.ts';

interface SandboxHost {
  /** Reads one of the files that the sandbox was told of. */
  readonly read: (sandboxPath: string) => Promise<Uint8Array>;
  readonly fetch?: SandboxFetch | undefined;
}

interface SandboxOptions {
  /** Ends the sandbox. */
  readonly over?: AbortSignal | undefined;
  /** When to kill a command that does not end by itself, though it should have long before. */
  readonly patienceMs?: number;
}

export type RunCommand = (command: string) => Promise<CommandResult & { written: WrittenFile[] }>;

const STARTING_MS = 30_000;
const NEW_ONE = 'The next command gets a new one, without the files that were only in this one.';

export function openSandbox(
  spec: SandboxSpec,
  host: SandboxHost,
  { over, patienceMs = COMMAND_MS + 5_000 }: SandboxOptions = {},
): RunCommand {
  let process: SandboxProcess | undefined;
  over?.addEventListener('abort', () => process?.end('The run is over.'), { once: true });
  return async (command) => {
    over?.throwIfAborted();
    if (!process?.alive) process = new SandboxProcess(spec, host);
    return process.run(command, patienceMs);
  };
}

class SandboxProcess {
  readonly #child: ChildProcess;
  readonly #opened: Promise<unknown>;
  readonly #ask;
  readonly #gone = Promise.withResolvers<never>();
  #reason = `The sandbox broke, perhaps for want of memory. ${NEW_ONE}`;
  alive = true;

  constructor(spec: SandboxSpec, { read, fetch }: SandboxHost) {
    this.#child = fork(join(import.meta.dirname, 'sandbox-process.ts'), [], {
      execArgv: confined(),
      env: {},
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    this.#child.once('exit', () => this.#end());
    this.#child.once('error', (error) => {
      this.#reason = `The sandbox could not be started: ${error.message}`;
      this.#end();
    });
    // Told to those who wait for a command, if any.
    this.#gone.promise.catch(() => undefined);

    const port = portOver(this.#child);
    serveRpc(
      hostContract,
      {
        read: async ({ path }) => ({ bytes: await read(path) }),
        ...(fetch && { fetch: ({ url, ...init }) => fetch(url, init) }),
      },
      port,
    );
    this.#ask = rpcClientOf(sandboxContract, port);
    this.#opened = this.#within(STARTING_MS, 'The sandbox did not start in time.', this.#ask.open(spec));
  }

  async run(command: string, patienceMs: number): ReturnType<RunCommand> {
    await this.#opened;
    return this.#within(
      patienceMs,
      `The command did not end, so its sandbox was stopped. ${NEW_ONE}`,
      this.#ask.run({ command }),
    );
  }

  end(reason: string): void {
    this.#reason = reason;
    this.#child.kill('SIGKILL');
  }

  async #within<T>(longestMs: number, tooLate: string, answer: Promise<T>): Promise<T> {
    const late = setTimeout(() => this.end(tooLate), longestMs);
    try {
      return await Promise.race([answer, this.#gone.promise]);
    } finally {
      clearTimeout(late);
    }
  }

  #end(): void {
    this.alive = false;
    this.#gone.reject(new Error(this.#reason));
  }
}

/** Hard limits that no script can lift, and no way to the disk but reading the code that runs. */
function confined(): string[] {
  const { resolve } = createRequire(import.meta.url);
  const library = resolve('just-bash');
  const modules = library.slice(0, library.lastIndexOf('node_modules') + 'node_modules'.length);
  const ownCode = [modules, dirname(resolve('@corvelane/protocol')), import.meta.dirname];
  return [
    '--permission',
    '--allow-worker',
    ...ownCode.map((folder) => `--allow-fs-read=${folder}`),
    '--max-old-space-size=512',
    // In pages of 64 KiB: Python and databases get half a GiB.
    '--wasm-max-mem-pages=8192',
    '--no-warnings',
    '--title=corvelane-sandbox',
  ];
}
