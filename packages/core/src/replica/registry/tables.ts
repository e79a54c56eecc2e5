import type { DatabaseSync } from 'node:sqlite';
import type { Statements } from '../../db/statements.ts';

/** An open replica database. The functions beside this file read and write it, one concern a file. */
export interface Tables {
  readonly db: DatabaseSync;
  readonly sql: Statements;
}

/**
 * The paths below a folder lie between these two, the second one left out: "0" follows "/". Unlike a pattern this
 * needs no escaping, tells capitals apart and uses the index.
 */
export const below = (folder: string): [string, string] => [`${folder}/`, `${folder}0`];
export const BELOW = 'path >= ? AND path < ?';

export const now = (): string => new Date().toISOString();
