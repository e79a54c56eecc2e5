/*
 * Runs each question on a read-only connection to the database file named by workerData and posts
 * back either rows or the failure.
 */
import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import { load as loadVectorExtension } from 'sqlite-vec';
import { statementsOf } from '../db/statements.ts';
import type { Answer, Question } from './slow-queries.ts';

const db = new DatabaseSync(String(workerData), { readOnly: true, allowExtension: true });
loadVectorExtension(db);
const statement = statementsOf(db);

parentPort!.on('message', ({ sql, values }: Question) => {
  const answer = (given: Answer): void => parentPort!.postMessage(given);
  try {
    answer({ rows: statement(sql).all(...values) });
  } catch (failure) {
    // Posting the failure keeps the thread alive for the next question.
    answer({ failure });
  }
});
