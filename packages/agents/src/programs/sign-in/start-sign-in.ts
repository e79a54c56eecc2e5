// A vendor's own sign-in, in a terminal whose other end is a window of ours.
import { EventEmitter, once } from 'node:events';
import { constants } from 'node:os';
import { RpcError } from '@corvelane/protocol';
import { PTY_UNAVAILABLE } from '@corvelane/protocol/ipc/refusal-codes';
import type { SignInMethod } from '@corvelane/protocol/model/agents/external-agents';
import { reasonOf } from '@corvelane/storage';
import type { IPty } from '@lydell/node-pty';
import { ensurePrivateHome } from '../installed/places.ts';
import { childEnv } from '../process/child-env.ts';
import { endProcess, endWithUs, type StartedProgram } from '../process/process.ts';
import type { InstalledProgram } from '../session/plain-session.ts';
import { signInCommand } from './commands.ts';

const TERMINAL = { name: 'xterm-256color', cols: 100, rows: 30 };
/** A program that a signal ended has no exit code of its own. */
const BY_SIGNAL = 128;

export interface SignIn {
  /** As if it were typed. */
  write(text: string): void;
  /** Answers when the program is gone, with all that it started. */
  cancel(): Promise<void>;
  /** The exit code, which is 0 only for a program that came to its end by itself. */
  readonly done: Promise<number>;
}

export async function startSignIn(
  { agentId, executable, host: { paths } }: InstalledProgram,
  method: SignInMethod,
  onOutput: (chunk: string) => void,
): Promise<SignIn> {
  const args = signInCommand(agentId, method);
  let terminal: IPty;
  try {
    const { spawn } = await import('@lydell/node-pty');
    ensurePrivateHome(agentId, paths);
    const env = childEnv(agentId, { paths, extra: { TERM: TERMINAL.name } });
    terminal = spawn(executable, args, { ...TERMINAL, env, cwd: paths.externalAgentsDir });
  } catch (error) {
    throw new RpcError(`A terminal for the sign-in could not be opened: ${reasonOf(error)}`, PTY_UNAVAILABLE);
  }
  terminal.onData(onOutput);
  const program = new TerminalProgram(terminal);
  endWithUs(program);
  let cancelled = false;
  return {
    write: (text) => terminal.write(text),
    cancel() {
      cancelled = true;
      return endProcess(program);
    },
    done: once(program, 'exit').then(() => {
      const { exitCode } = program;
      return cancelled && exitCode === 0 ? BY_SIGNAL + constants.signals.SIGTERM : (exitCode ?? 1);
    }),
  };
}

class TerminalProgram extends EventEmitter implements StartedProgram {
  readonly pid: number;
  readonly signalCode = null;
  readonly kill: () => void;
  exitCode: number | null = null;

  constructor(terminal: IPty) {
    super();
    this.pid = terminal.pid;
    this.kill = () => terminal.kill();
    terminal.onExit(({ exitCode, signal }) => {
      this.exitCode = signal ? BY_SIGNAL + signal : exitCode;
      this.emit('exit');
    });
  }
}
