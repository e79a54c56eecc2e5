// Kills an application at any step that outlasts it, within the test's own process: from then on nothing that it still
// does reaches the disk, a database or the network.
import { AsyncLocalStorage } from 'node:async_hooks';
import fs from 'node:fs';
import files from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { DatabaseSync, StatementSync } from 'node:sqlite';

interface Life {
  /** Steps until the kill. */
  left: number;
  /** Sends a request, or lets something happen to it. */
  request?: ((send: () => Promise<Response>) => Promise<Response>) | undefined;
}

export class Killed extends Error {}

const lives = new AsyncLocalStorage<Life>();

/** Runs work that is killed before its n-th lasting step. Answers whether it lived to its end. */
export async function killedBefore(
  step: number,
  work: () => Promise<unknown>,
  request?: Life['request'],
): Promise<boolean> {
  const life: Life = { left: step, request };
  return lives.run(life, async () => {
    try {
      await work();
    } catch (error) {
      if (life.left > 0) throw error;
    }
    return life.left > 0;
  });
}

/** An application that goes on until it is killed. */
export class Mortal {
  readonly #life: Life = { left: Number.MAX_SAFE_INTEGER };

  get isDead(): boolean {
    return this.#life.left === 0;
  }

  live = <T>(work: () => T): T => lives.run(this.#life, work);

  /** At once, or before its n-th lasting step from now. */
  kill(step = 0): void {
    this.#life.left = Math.min(this.#life.left, step);
  }
}

/** For what others do meanwhile. */
export const inAnotherLife = <T>(work: () => T): T => lives.exit(work);

/** For what is left of a killed application: its files and connections are closed, and nothing else. */
export const afterDeath = <T>(work: () => T): T => lives.run({ left: 0 }, work);

function takeStep(): void {
  const life = lives.getStore();
  if (!life) return;
  if (life.left > 0) life.left -= 1;
  if (life.left === 0) throw new Killed();
}

function assertAlive(): void {
  if (lives.getStore()?.left === 0) throw new Killed();
}

/** Until the answer is called. */
export function letApplicationsDie(): () => void {
  const undo: (() => void)[] = [];
  const before = <Holder extends object>(
    holder: Holder,
    name: keyof Holder,
    check: (...args: never[]) => void,
  ): void => {
    const original = holder[name] as (...args: never[]) => unknown;
    const isAsync = holder === (files as object);
    holder[name] = function (this: unknown, ...args: never[]) {
      try {
        check(...args);
      } catch (error) {
        if (isAsync) return Promise.reject(error);
        throw error;
      }
      return original.apply(this, args);
    } as Holder[typeof name];
    undo.push(() => void (holder[name] = original as Holder[typeof name]));
  };
  for (const name of ['rename', 'link', 'rm', 'mkdir', 'copyFile', 'appendFile'] as const)
    before(files, name, takeStep);
  for (const name of ['renameSync', 'rmSync', 'mkdirSync', 'writeFileSync'] as const) before(fs, name, takeStep);
  before(files, 'open', (_path: never, flags?: string) => flags !== 'r' && assertAlive());
  const { fetch } = globalThis;
  globalThis.fetch = async (...request) => {
    assertAlive();
    const send = () => fetch(...request);
    return lives.getStore()?.request?.(send) ?? send();
  };
  undo.push(() => void (globalThis.fetch = fetch));

  let inTransaction = false;
  before(DatabaseSync.prototype, 'exec', (sql: string) => {
    if (sql === 'BEGIN') inTransaction = true;
    else if (sql === 'ROLLBACK') inTransaction = false;
    else {
      takeStep();
      inTransaction = false;
    }
  });
  before(StatementSync.prototype, 'run', () => (inTransaction ? assertAlive() : takeStep()));
  syncBuiltinESMExports();
  return () => {
    for (const restore of undo) restore();
    syncBuiltinESMExports();
  };
}
