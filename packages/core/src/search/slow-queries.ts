import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { Mutex } from '@corvelane/storage';
import { statementsOf, type Statements } from '../db/statements.ts';

export type Row = Record<string, SQLOutputValue>;

export interface Question {
  sql: string;
  values: readonly SQLInputValue[];
}

export type Answer = { rows: Row[] } | { failure: unknown };

/** With fewer pages an answer comes sooner than a thread would start. */
const FEW_PAGES = 2000;

/**
 * Puts questions to the index that look at much of a large workspace. A thread with a connection of its own answers them,
 * since whoever types meanwhile would have to wait for them here.
 */
export class SlowQueries {
  readonly #file: string | null;
  readonly #statement: Statements;
  /** The thread cannot be interrupted, so it gets no question before it is free: until then one can be given up. */
  readonly #turns = new Mutex();
  #thread: Worker | null = null;
  #answer: PromiseWithResolvers<Row[]> | null = null;

  constructor(db: DatabaseSync) {
    this.#file = db.location();
    this.#statement = statementsOf(db);
  }

  async all(sql: string, values: readonly SQLInputValue[] = [], signal?: AbortSignal): Promise<Row[]> {
    const file = this.#file;
    const pages = Number(this.#statement('SELECT max(rowid) AS newest FROM pages').get()?.['newest'] ?? 0);
    if (file !== null && pages > FEW_PAGES) {
      try {
        return await this.#turns.run(() => {
          signal?.throwIfAborted();
          return this.#ask(file, { sql, values });
        });
      } catch (error) {
        signal?.throwIfAborted();
        console.warn('a search is answered by the engine itself', error);
      }
    }
    return this.#statement(sql).all(...values);
  }

  #ask(file: string, question: Question): Promise<Row[]> {
    const thread = (this.#thread ??= this.#start(file));
    this.#answer = Promise.withResolvers();
    thread.postMessage(question);
    return this.#answer.promise;
  }

  #start(file: string): Worker {
    const thread = new Worker(new URL('./slow-queries-thread.ts', import.meta.url), { workerData: file });
    // It has nothing to finish when the engine ends.
    thread.unref();
    thread.on('message', (answer: Answer) => {
      if ('rows' in answer) this.#answer?.resolve(answer.rows);
      else this.#answer?.reject(answer.failure);
    });
    const gone = (reason: unknown): void => {
      if (this.#thread !== thread) return; // the next one has its own question
      this.#thread = null;
      this.#answer?.reject(reason);
    };
    thread.on('error', gone);
    thread.on('exit', (code) => gone(new Error(`the thread for searches ended with ${code}`)));
    return thread;
  }
}
