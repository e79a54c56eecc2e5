import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { statementsOf, type Statements } from '../db/statements.ts';

export type Row = Record<string, SQLOutputValue>;

export interface Question {
  id: number;
  sql: string;
  values: readonly SQLInputValue[];
}

export type Answer = { id: number; rows: Row[] } | { id: number; failure: unknown };

/** With fewer pages an answer comes sooner than a thread would start. */
const FEW_PAGES = 2000;

/**
 * Puts questions to the index that look at much of a large workspace. A thread with a connection of its own answers them,
 * since whoever types meanwhile would have to wait for them here.
 */
export class SlowQueries {
  readonly #file: string | null;
  readonly #statement: Statements;
  readonly #waiting = new Map<number, PromiseWithResolvers<Row[]>>();
  #thread: Worker | null = null;
  #asked = 0;

  constructor(db: DatabaseSync) {
    this.#file = db.location();
    this.#statement = statementsOf(db);
  }

  async all(sql: string, ...values: SQLInputValue[]): Promise<Row[]> {
    const pages = Number(this.#statement('SELECT max(rowid) AS newest FROM pages').get()?.['newest'] ?? 0);
    if (this.#file !== null && pages > FEW_PAGES) {
      try {
        return await this.#ask(this.#file, sql, values);
      } catch (error) {
        console.warn('a search is answered by the engine itself', error);
      }
    }
    return this.#statement(sql).all(...values);
  }

  #ask(file: string, sql: string, values: SQLInputValue[]): Promise<Row[]> {
    const thread = (this.#thread ??= this.#start(file));
    const answer = Promise.withResolvers<Row[]>();
    const id = (this.#asked += 1);
    this.#waiting.set(id, answer);
    thread.postMessage({ id, sql, values } satisfies Question);
    return answer.promise;
  }

  #start(file: string): Worker {
    const thread = new Worker(new URL('./slow-queries-thread.ts', import.meta.url), { workerData: file });
    // It has nothing to finish when the engine ends.
    thread.unref();
    thread.on('message', (answer: Answer) => {
      const waiting = this.#waiting.get(answer.id);
      this.#waiting.delete(answer.id);
      if ('rows' in answer) waiting?.resolve(answer.rows);
      else waiting?.reject(answer.failure);
    });
    const gone = (reason: unknown): void => {
      if (this.#thread !== thread) return; // the next one has its own questions
      this.#thread = null;
      for (const waiting of this.#waiting.values()) waiting.reject(reason);
      this.#waiting.clear();
    };
    thread.on('error', gone);
    thread.on('exit', (code) => gone(new Error(`the thread for searches ended with ${code}`)));
    return thread;
  }
}
