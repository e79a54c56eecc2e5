import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, realpathSync, rmSync, truncateSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';

const PATIENCE_MS = 10_000;
const RETRY_MS = 20;
const LONGEST_SOCKET_PATH = 100;
const SQLITE_BUSY = 5;
const SQLITE_NOT_A_DATABASE = 26;

type HearLaunch = (args: readonly string[]) => void;

type Answer = 'taken' | 'ending' | 'none';

/** The right to be the one running shell of a user-data folder. */
export interface Claim {
  release(): Promise<void>;
}

/**
 * Makes this process the one running shell of the user-data folder. Null when there is one already: it has been given
 * the arguments, and this process has nothing left to do.
 */
export async function claimInstance(
  userData: string,
  args: readonly string[],
  onNextLaunch: HearLaunch,
  /** From then on a later launch waits for the end, to start anew. */
  isEnding = (): boolean => false,
): Promise<Claim | null> {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const address = addressFor(realpathSync(userData));
  let deadline = Date.now() + PATIENCE_MS;
  while (Date.now() < deadline) {
    const lock = takeLock(join(userData, 'instance.lock'));
    if (lock) return serve(address, lock, onNextLaunch, isEnding);
    const answer = await handOver(address, args);
    if (answer === 'taken') return null;
    // The other one is still starting, or saves what it has before it ends.
    if (answer === 'ending') deadline = Date.now() + PATIENCE_MS;
    await pause(RETRY_MS);
  }
  throw new Error('Corvelane is already running but does not answer.');
}

/** Starts this application anew with the given arguments, apart from this process. Call it after `release`. */
export function startAgain(args: readonly string[]): void {
  const script = process.argv[1] ?? '';
  spawn(process.execPath, [...process.execArgv, script, ...args], { detached: true, stdio: 'ignore' }).unref();
}

/**
 * A lock on a database file, since the system takes that one back from a process that ends in whatever way: no launch
 * ever has to guess whether a lock was left behind.
 */
function takeLock(file: string): DatabaseSync | null {
  const lock = new DatabaseSync(file);
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    const { errcode } = error as { errcode?: number };
    // Whoever holds a lock on this file has not spoilt it, and an empty one serves the next try.
    if (errcode === SQLITE_NOT_A_DATABASE) truncateSync(file);
    else if (errcode !== SQLITE_BUSY) throw error;
    return null;
  }
}

async function serve(
  address: string,
  lock: DatabaseSync,
  onNextLaunch: HearLaunch,
  isEnding: () => boolean,
): Promise<Claim> {
  const talks = new Set<Socket>();
  const server = createServer((socket) => {
    talks.add(socket);
    socket.on('close', () => talks.delete(socket));
    hear(socket, onNextLaunch, isEnding);
  });
  if (process.platform !== 'win32') rmSync(address, { force: true }); // left behind by a crash; the lock is ours
  await listen(server, address);
  return {
    async release() {
      const closed = new Promise((done) => server.close(done));
      for (const socket of talks) socket.destroy();
      await closed;
      lock.close();
    },
  };
}

function hear(socket: Socket, onNextLaunch: HearLaunch, isEnding: () => boolean): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('error', () => {}); // the other launch has gone; it will ask again if it needs to
  socket.on('data', (part: string) => {
    text += part;
    if (!text.endsWith('\n')) return;
    const args = argumentsIn(text);
    const answer: Answer = !args ? 'none' : isEnding() ? 'ending' : 'taken';
    socket.end(answer);
    if (args && answer === 'taken') onNextLaunch(args);
  });
}

function argumentsIn(text: string): string[] | null {
  try {
    // Checked by hand: the start of the application is too short for a library of schemas.
    const args: unknown = JSON.parse(text);
    return Array.isArray(args) && args.every((arg) => typeof arg === 'string') ? args : null;
  } catch {
    return null; // no launch of ours writes this
  }
}

/** Whether the running shell has taken the arguments; none while it does not listen. */
function handOver(address: string, args: readonly string[]): Promise<Answer> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = connect(address, () => socket.write(`${JSON.stringify(args)}\n`));
    socket.setEncoding('utf8');
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('data', (part: string) => (answer += part));
    socket.on('error', () => {}); // "close" follows
    socket.on('close', () => resolve(answer === 'taken' || answer === 'ending' ? answer : 'none'));
  });
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, () => resolve());
  });
}

/** Where the running shell listens: in the user-data folder if the system allows a path of that length. */
function addressFor(userData: string): string {
  const id = createHash('sha256').update(userData).digest('hex').slice(0, 16);
  if (process.platform === 'win32') return `\\\\.\\pipe\\corvelane-${id}`;
  const usual = join(userData, 'instance.sock');
  return Buffer.byteLength(usual) <= LONGEST_SOCKET_PATH ? usual : join(privateFolder(), id);
}

/** A folder in the temporary one that nobody else can have prepared for us. */
function privateFolder(): string {
  const { uid } = userInfo();
  const folder = join(tmpdir(), `corvelane-${uid}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory() || found.uid !== uid || (found.mode & 0o077) !== 0) {
    throw new Error(`The folder ${folder} belongs to somebody else, so Corvelane cannot start.`);
  }
  return folder;
}
