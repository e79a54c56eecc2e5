import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { TEAM_SCHEME, USER_SCHEME, type SearchHit } from '@corvelane/protocol';
import { BODY_COLUMN_INDEX } from '../db/index-db.ts';
import { folderScopeSql, type FolderScope, type SearchOptions } from './folder-scope.ts';
import type { SlowQueries } from './slow-queries.ts';
import { titlesFirst } from './titles-first.ts';

const FULL_SNIPPET_CHARS = 32_768;
const PREVIEW_LEAD_CHARS = 60;
const PREVIEW_TRAIL_CHARS = 140;
const PREVIEW_CHARS = PREVIEW_LEAD_CHARS + PREVIEW_TRAIL_CHARS;
const PREVIEW_TERMS_SEARCHED = 8;
const ELLIPSIS = ' … ';

/** The words of a query. Without quotes, none of them can end the phrase that it is put into. */
export function queryTerms(query: string): string[] {
  return query
    .split(/\s+/)
    .map((piece) => piece.replaceAll('"', '').trim())
    .filter(Boolean);
}

/** Every term begins a word of the page. */
const ftsQueryOf = (terms: readonly string[]): string => terms.map((term) => `"${term}"*`).join(' ');

/** The title begins with these terms. */
const titleQueryOf = (terms: readonly string[]): string => `title : ^"${terms.join(' ')}"*`;

const charactersIn = (text: string): number => Array.from(text).length;

// ";" follows ":", so these ranges hold just the paths that begin with a scheme.
const MACHINERY = `SELECT rowid FROM pages WHERE path > '${TEAM_SCHEME}' AND path < 'team;'
  UNION ALL SELECT rowid FROM pages WHERE path > '${USER_SCHEME}' AND path < 'user;'`;

interface RankedRow {
  rowid: number;
  path: string;
  title: string;
  /** Absent for a body so long that the search engine's own snippet would be slow. */
  snippet: string | null;
  score: number;
}

interface Surroundings {
  lead: string;
  hit: string;
  trail: string;
  /** 1 when more of the body follows. */
  goes_on: number;
}

const titledSql = (scope: FolderScope | null): string => `
  SELECT pages.rowid AS rowid, path, pages.title AS title, NULL AS snippet, 0 AS score FROM (
    SELECT rowid AS page FROM pages_fts WHERE pages_fts MATCH ?
      AND +rowid NOT IN (${MACHINERY}) ${scope ? `AND +rowid IN (${scope.sql})` : ''}
    ORDER BY length(title) LIMIT ?
  ) JOIN pages ON pages.rowid = page`;

/**
 * The scope stands inside the ranked query, so that rows out of it never take the place of permitted ones. It is a set
 * of row ids: looking up the path of every match would take several times as long as the search itself. The plus sign
 * keeps the words of the query in the lead. Ordered by its own rank, the table makes snippets only for the rows it gives.
 */
const rankedSql = (scope: FolderScope | null): string => `
  SELECT pages.rowid AS rowid, path, pages.title AS title, snippet, score FROM (
    SELECT rowid AS page, -rank AS score,
      CASE WHEN (SELECT length(body) FROM pages WHERE pages.rowid = pages_fts.rowid) <= ${FULL_SNIPPET_CHARS}
        THEN snippet(pages_fts, ${BODY_COLUMN_INDEX}, '«', '»', '${ELLIPSIS}', 12) END AS snippet
    FROM pages_fts WHERE pages_fts MATCH ? AND rank MATCH 'bm25(5.0, 1.0)'
      AND +rowid NOT IN (${MACHINERY}) ${scope ? `AND +rowid IN (${scope.sql})` : ''}
    ORDER BY rank LIMIT ?
  ) JOIN pages ON pages.rowid = page ORDER BY score DESC`;

/** Finds pages by the words in them, the best match first. */
export class KeywordSearch {
  readonly #queries: SlowQueries;
  readonly #at: StatementSync;
  readonly #find: StatementSync;
  readonly #start: StatementSync;
  readonly #around: StatementSync;

  constructor(db: DatabaseSync, queries: SlowQueries) {
    this.#queries = queries;
    this.#at = db.prepare('SELECT rowid, title FROM pages WHERE path = ?');
    this.#find = db.prepare('SELECT instr(lower(body), lower(?)) AS at FROM pages WHERE rowid = ?');
    this.#start = db.prepare(
      `SELECT substr(body, 1, ${PREVIEW_CHARS}) || iif(length(body) > ${PREVIEW_CHARS}, '${ELLIPSIS}', '') AS start
        FROM pages WHERE rowid = ?`,
    );
    this.#around = db.prepare(`
      SELECT substr(body, max(1, :at - ${PREVIEW_LEAD_CHARS}), min(:at - 1, ${PREVIEW_LEAD_CHARS})) AS lead,
        substr(body, :at, :length) AS hit,
        substr(body, :at + :length, ${PREVIEW_TRAIL_CHARS}) AS trail,
        length(body) >= :at + :length + ${PREVIEW_TRAIL_CHARS} AS goes_on
      FROM pages WHERE rowid = :rowid`);
  }

  async search(query: string, limit: number, { folders, signal }: SearchOptions): Promise<SearchHit[]> {
    const terms = queryTerms(query);
    if (terms.length === 0 || folders?.length === 0) return [];
    const scope = folders ? folderScopeSql('pages', folders) : null;
    const rest = scope ? [scope.value, limit] : [limit];
    const [byWords, byTitle] = (await Promise.all([
      this.#queries.all(rankedSql(scope), [ftsQueryOf(terms), ...rest], signal),
      this.#queries.all(titledSql(scope), [titleQueryOf(terms), ...rest], signal),
    ])) as unknown as RankedRow[][];
    // Of a common name the ranking may know enough pages that say it more often.
    const known = new Set(byWords!.map(({ rowid }) => rowid));
    const rows = [...byWords!, ...byTitle!.filter(({ rowid }) => !known.has(rowid))];
    return titlesFirst(rows, query)
      .slice(0, limit)
      .map(({ rowid, path, title, snippet, score }) => ({
        path,
        title,
        snippet: snippet ?? this.#preview(rowid, terms),
        score,
      }));
  }

  /** A document that was found by something else than the full-text index; null when it has gone meanwhile. */
  hitAt(path: string, terms: readonly string[]): SearchHit | null {
    const row = this.#at.get(path);
    return row
      ? { path, title: String(row['title']), snippet: this.#preview(Number(row['rowid']), terms), score: 0 }
      : null;
  }

  /** A plain cut around the most telling term: a literal search, which accents may escape. */
  #preview(rowid: number, terms: readonly string[]): string {
    const byLength = terms.toSorted((a, b) => charactersIn(b) - charactersIn(a)).slice(0, PREVIEW_TERMS_SEARCHED);
    for (const term of byLength) {
      const at = Number(this.#find.get(term, rowid)?.['at'] ?? 0);
      if (at === 0) continue;
      const found = this.#around.get({ at, length: charactersIn(term), rowid }) as unknown as Surroundings;
      const before = at > PREVIEW_LEAD_CHARS + 1 ? ELLIPSIS : '';
      return `${before}${found.lead}«${found.hit}»${found.trail}${found.goes_on ? ELLIPSIS : ''}`;
    }
    return String(this.#start.get(rowid)?.['start'] ?? '');
  }
}
