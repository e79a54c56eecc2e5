import type { SQLInputValue } from 'node:sqlite';
import { type Actor, isCanvasPath } from '@corvelane/protocol';
import type { Checkpoint, CheckpointGist, CheckpointStatus } from '@corvelane/protocol/model/pages/checkpoints';
import { turns } from '@corvelane/storage';
import type { HistoryEntries } from './entries.ts';
import { actorOf, type CheckpointRow, fromRow } from './rows.ts';

interface HistoryFilter {
  pagePath?: string | undefined;
  status?: CheckpointStatus | undefined;
  runIds?: readonly string[] | undefined;
  threadIds?: readonly string[] | undefined;
}

/** All columns but the texts and what only this device needs. */
const FACTS = `id, page_path, actor_kind, actor_id, actor_name, status, started_at, ended_at, run_id, thread_id,
  tool_call_id, intent, via, trash_id, resource_id, refused, NULL AS edit`;

/** Newest first. */
export function list(
  entries: HistoryEntries,
  { pagePath, status, runIds, threadIds }: HistoryFilter = {},
  limit?: number,
): Checkpoint[] {
  const where = ['finalized = 1'];
  const values: SQLInputValue[] = [];
  const narrow = (condition: string, ...given: readonly string[]): void => {
    where.push(condition);
    values.push(...given);
  };
  if (pagePath !== undefined) narrow('page_path = ?', pagePath);
  if (status) narrow('status = ?', status);
  for (const [column, ids] of [
    ['run_id', runIds],
    ['thread_id', threadIds],
  ] as const) {
    if (ids?.length === 0) return [];
    if (ids) narrow(`${column} IN (${ids.map(() => '?').join(', ')})`, ...ids);
  }
  const cut = limit === undefined ? '' : ` LIMIT ${Number(limit)}`;
  return entries
    .rows(`SELECT * FROM checkpoints WHERE ${where.join(' AND ')} ORDER BY ended_at DESC, rowid DESC${cut}`, ...values)
    .map(fromRow);
}

/** What happened last, with no more than the beginning of each text. */
export function recent(entries: HistoryEntries, limit: number, textsUpTo: number): Checkpoint[] {
  return entries
    .rows(
      `SELECT ${FACTS}, substr(before_text, 1, ?) AS before_text, substr(after_text, 1, ?) AS after_text
      FROM checkpoints WHERE finalized = 1 ORDER BY ended_at DESC, rowid DESC LIMIT ?`,
      textsUpTo,
      textsUpTo,
      limit,
    )
    .map(fromRow);
}

/** So many changes are read at a stretch. */
const GISTS_AT_ONCE = 25;
const linesOf = (text: string): string => `length(${text}) - length(replace(${text}, char(10), ''))`;

/** What was done to a file, newest first. All the texts of a long page are read for it, with turns for others. */
export async function gists(entries: HistoryEntries, path: string): Promise<CheckpointGist[]> {
  const ids = entries.all(
    `SELECT id FROM checkpoints WHERE page_path = ? AND status = 'applied' AND finalized = 1
      ORDER BY ended_at DESC, rowid DESC`,
    path,
  );
  const isWhole = isCanvasPath(path) ? 'TRUE' : `intent = 'move'`;
  const read = `SELECT ${FACTS}, ${linesOf('after_text')} - (${linesOf('before_text')}) AS lines_gained,
    iif(${isWhole}, before_text, substr(before_text, 1, 1)) AS before_text,
    iif(${isWhole}, after_text, substr(after_text, 1, 1)) AS after_text
    FROM checkpoints WHERE id IN (SELECT value FROM json_each(?)) ORDER BY ended_at DESC, rowid DESC`;
  const othersWait = turns();
  const found: CheckpointGist[] = [];
  for (let at = 0; at < ids.length; at += GISTS_AT_ONCE) {
    const some = JSON.stringify(ids.slice(at, at + GISTS_AT_ONCE).map(({ id }) => id));
    const rows = entries.rows(read, some) as (CheckpointRow & { lines_gained: number })[];
    found.push(...rows.map((row) => ({ ...fromRow(row), linesGained: row.lines_gained })));
    const pause = othersWait();
    if (pause) await pause;
  }
  return found;
}

/** The run that last wrote a file, of those writes that a run made. */
export function lastRunOn(entries: HistoryEntries, path: string): string | null {
  const [row] = entries.all(
    `SELECT run_id FROM checkpoints WHERE finalized = 1 AND page_path = ? AND status = 'applied' AND intent = 'write'
      AND run_id IS NOT NULL ORDER BY ended_at DESC, rowid DESC LIMIT 1`,
    path,
  );
  return row ? String(row['run_id']) : null;
}

/** Each page's last agent writer. */
export function agentWrites(
  entries: HistoryEntries,
  path?: string,
): { pagePath: string; actor: Actor; endedAt: string }[] {
  // With max(), SQLite takes the other columns from the row that holds it.
  return entries
    .rows(
      `SELECT page_path, actor_kind, actor_id, actor_name, max(ended_at) AS ended_at FROM checkpoints
      WHERE finalized = 1 AND status = 'applied' AND actor_kind = 'agent' AND intent = 'write'
      ${path === undefined ? '' : 'AND page_path = ?'} GROUP BY page_path`,
      ...(path === undefined ? [] : [path]),
    )
    .map((row) => ({ pagePath: row.page_path, actor: actorOf(row), endedAt: row.ended_at }));
}
