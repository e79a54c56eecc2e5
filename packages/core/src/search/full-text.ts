import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import {
  documentBasename,
  indexingWikiLinkTargets,
  isCanvasPath,
  isMachineryPath,
  isUnderFolder,
  namesakesOf,
  resolveWikiLink,
  withoutTrailingSlash,
  type BacklinkHit,
  type GraphData,
  type SearchHit,
  type WikiLinkTargets,
} from '@corvelane/protocol';
import { canvasText, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { finishInTurns, turns, type FileStore } from '@corvelane/storage';
import { parsePage } from '@corvelane/storage/frontmatter-fields';
import { createSchema } from '../db/index-db.ts';
import { statementsOf, type Statements } from '../db/statements.ts';
import { transaction } from '../db/transaction.ts';
import { extractWikiLinks } from '../links/wiki-links.ts';
import type { SearchOptions } from './folder-scope.ts';
import { indexedFields, NO_FIELDS, type IndexedFields } from './indexed-fields.ts';
import { KeywordSearch, queryTerms } from './keyword-search.ts';
import { pageGraph } from './page-graph.ts';
import { changedDocuments, readBatches } from './rebuild.ts';
import { searchableText } from './searchable-text.ts';
import { SlowQueries } from './slow-queries.ts';
import { titlesFirst } from './titles-first.ts';
import { WithinWords } from './within-words.ts';

/** A memory page as the list for prompts needs it. */
interface MemoryRow {
  path: string;
  body: string;
  description: string | null;
  memory_type: string | null;
  origin_run_id: string | null;
  /** The folders that the run which wrote it had read, as a JSON list. */
  memory_sources: string | null;
  mtime_ms: number;
}

// Rows hold whole pages, so what is read of all of them at once is read from indexes of its own.
const COVERING_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_pages_mtime ON pages (path, mtime_ms);
  CREATE INDEX IF NOT EXISTS idx_pages_icon ON pages (path, icon) WHERE icon IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_pages_project ON pages (path, project_id) WHERE project_id IS NOT NULL;`;

/** What a workspace's pages and canvases say, kept in its index database and made anew from its files when lost. */
export class SearchIndex {
  readonly slowQueries: SlowQueries;
  readonly #db: DatabaseSync;
  readonly #keywords: KeywordSearch;
  readonly #within: WithinWords;
  readonly #statement: Statements;
  /** What links lead to, as long as no document comes, goes or moves. */
  #targets: Promise<WikiLinkTargets> | null = null;

  constructor(db: DatabaseSync) {
    this.#db = db;
    this.#statement = statementsOf(db);
    db.exec(COVERING_INDEXES);
    this.slowQueries = new SlowQueries(db);
    this.#keywords = new KeywordSearch(db, this.slowQueries);
    this.#within = new WithinWords(db);
  }

  upsertPage(path: string, whole: string, mtimeMs: number): void {
    const text = searchableText(whole);
    const page = parsePage(text);
    transaction(this.#db, () => {
      this.#putRow(path, page.body, mtimeMs, indexedFields(page));
      this.#run('DELETE FROM links WHERE from_path = ?', path);
      for (const { target, line } of extractWikiLinks(text)) {
        this.#run('INSERT INTO links (from_path, target, line) VALUES (?, ?, ?)', path, target, line);
      }
      this.#run('DELETE FROM tags WHERE page_path = ?', path);
      for (const tag of page.frontmatter.tags ?? []) {
        this.#run('INSERT OR IGNORE INTO tags (page_path, tag) VALUES (?, ?)', path, tag);
      }
    });
  }

  /** A canvas that cannot be read leaves what was known of it. */
  upsertCanvas(path: string, text: string, mtimeMs: number): void {
    let body: string;
    try {
      body = canvasText(parseCanvas(text)).join('\n');
    } catch {
      return;
    }
    transaction(this.#db, () => {
      this.#putRow(path, body, mtimeMs, NO_FIELDS);
      this.#run('DELETE FROM links WHERE from_path = ?', path);
    });
  }

  removePage(path: string): void {
    this.#targets = null;
    transaction(this.#db, () => {
      this.#run('DELETE FROM pages WHERE path = ?', path);
      this.#run('DELETE FROM links WHERE from_path = ?', path);
      this.#run('DELETE FROM tags WHERE page_path = ?', path);
    });
  }

  renamePage(from: string, to: string): void {
    if (from === to || this.knownMtime(from) === null) return;
    transaction(this.#db, () => {
      // A row that a vanished file left at the new path must not stand in the way.
      this.removePage(to);
      this.#run('UPDATE pages SET path = ?, title = ? WHERE path = ?', to, documentBasename(to), from);
      this.#run('UPDATE links SET from_path = ? WHERE from_path = ?', to, from);
      this.#run('UPDATE tags SET page_path = ? WHERE page_path = ?', to, from);
    });
  }

  /** The modification time of the file as it was indexed, or null for a path that is not. */
  knownMtime(path: string): number | null {
    const row = this.#statement('SELECT mtime_ms FROM pages WHERE path = ?').get(path);
    return row ? Number(row['mtime_ms']) : null;
  }

  knownTimes(): Map<string, number> {
    const statement = this.#statement('SELECT path, mtime_ms FROM pages');
    statement.setReturnArrays(true);
    return new Map(statement.all() as unknown as [string, number][]);
  }

  allDocumentPaths(): string[] {
    return this.#column('SELECT path FROM pages ORDER BY path');
  }

  allPagePaths(): string[] {
    return this.allDocumentPaths().filter((path) => !isCanvasPath(path));
  }

  iconsByPath(): Map<string, string> {
    const rows = this.#all<{ path: string; icon: string }>('SELECT path, icon FROM pages WHERE icon IS NOT NULL');
    return new Map(rows.map(({ path, icon }) => [path, icon]));
  }

  agentNotesFor(paths: readonly string[]): Map<string, string> {
    const read = this.#statement('SELECT agent_notes FROM pages WHERE path = ? AND agent_notes IS NOT NULL');
    return new Map(
      paths.flatMap((path) => {
        const notes = read.get(path)?.['agent_notes'];
        return typeof notes === 'string' ? [[path, notes] as const] : [];
      }),
    );
  }

  projectPages(): { path: string; projectId: string }[] {
    return this.#all('SELECT path, project_id AS projectId FROM pages WHERE project_id IS NOT NULL ORDER BY path');
  }

  /** The newest first. */
  memoriesUnder(folder: string): MemoryRow[] {
    const bare = withoutTrailingSlash(folder);
    // "0" follows "/": the range holds just what lies in the folder, and the index on the path serves it.
    return this.#all<MemoryRow>(
      `SELECT path, body, description, memory_type, origin_run_id, memory_sources, mtime_ms FROM pages
        WHERE path > ? AND path < ? ORDER BY mtime_ms DESC, path`,
      `${bare}/`,
      `${bare}0`,
    );
  }

  /** Machinery is never found. */
  async search(query: string, limit = 20, options: SearchOptions = {}): Promise<SearchHit[]> {
    const hits = await this.#keywords.search(query, limit, options);
    if (hits.length >= limit) return hits;
    return titlesFirst([...hits, ...(await this.#searchWithin(query, limit - hits.length, options, hits))], query);
  }

  /** The documents that the full-text index misses for a query, besides those that are known. */
  async #searchWithin(
    query: string,
    limit: number,
    { folders, signal }: SearchOptions,
    known: readonly SearchHit[],
  ): Promise<SearchHit[]> {
    const terms = queryTerms(query);
    const found = new Set(known.map(({ path }) => path));
    const hits: SearchHit[] = [];
    for await (const path of this.#within.find(terms, () => this.#linkTargets(), signal)) {
      if (hits.length >= limit) break;
      if (found.has(path) || isMachineryPath(path)) continue;
      if (folders && !folders.some((folder) => isUnderFolder(folder, path))) continue;
      found.add(path);
      const hit = this.#keywords.hitAt(path, terms);
      if (hit) hits.push(hit);
    }
    return hits;
  }

  #linkTargets(): Promise<WikiLinkTargets> {
    return (this.#targets ??= finishInTurns(indexingWikiLinkTargets(this.allDocumentPaths())));
  }

  /** Links are resolved when read, so one made before its page leads to it all the same. */
  async backlinksOf(path: string): Promise<BacklinkHit[]> {
    const targets = await this.#linkTargets();
    const { hasTarget } = namesakesOf([path]);
    const links: (BacklinkHit & { rowid: number })[] = [];
    const othersWait = turns();
    let some: string[];
    for (let last = ''; (some = this.#targetsAfter(last)).length > 0; last = some.at(-1)!) {
      for (const target of some.filter(hasTarget)) {
        const pointing = this.#all<BacklinkHit & { rowid: number }>(
          'SELECT rowid, from_path AS fromPath, target, line FROM links WHERE target = ? AND from_path <> ?',
          target,
          path,
        );
        links.push(...pointing.filter(({ fromPath }) => resolveWikiLink(target, targets, fromPath) === path));
      }
      const pause = othersWait();
      if (pause) await pause;
    }
    return links
      .toSorted((a, b) => a.rowid - b.rowid)
      .map(({ fromPath, target, line }) => ({ fromPath, target, line }));
  }

  #targetsAfter(last: string): string[] {
    return this.#column('SELECT DISTINCT target FROM links WHERE target > ? ORDER BY target LIMIT 2000', last);
  }

  tagsOfPage(path: string): string[] {
    return this.#column('SELECT tag FROM tags WHERE page_path = ?', path);
  }

  pagesWithTag(tag: string): string[] {
    return this.#column('SELECT page_path FROM tags WHERE tag = ? ORDER BY page_path', tag);
  }

  allTags(): { tag: string; count: number }[] {
    return this.#all('SELECT tag, count(*) AS count FROM tags GROUP BY tag ORDER BY count DESC, tag');
  }

  async graph(files: FileStore): Promise<GraphData> {
    const entries = await files.walk('');
    return pageGraph(
      entries.filter(({ kind }) => kind === 'file'),
      (rowid) =>
        this.#all(
          'SELECT rowid, from_path AS fromPath, target FROM links WHERE rowid > ? ORDER BY rowid LIMIT 2000',
          rowid,
        ),
    );
  }

  /** Brings the index up to date with the files and answers how many were read for it. */
  async rebuild(files: FileStore): Promise<number> {
    const { changed, gone } = changedDocuments(files.listDocumentsSync(), this.knownTimes());
    if (gone.length > 0) transaction(this.#db, () => gone.forEach((path) => this.removePage(path)));
    let read = 0;
    for await (const batch of readBatches(files, changed)) {
      read += batch.length;
      this.#inBulk(() => {
        for (const { path, text, mtimeMs } of batch) {
          if (isCanvasPath(path)) this.upsertCanvas(path, text, mtimeMs);
          else this.upsertPage(path, text, mtimeMs);
        }
      });
    }
    return read;
  }

  /**
   * A trigger that writes to the full-text table makes SQLite flush that table after every row, which takes longer than
   * all the rest. New rows are therefore added to it at once.
   */
  #inBulk(work: () => void): void {
    transaction(this.#db, () => {
      const newest = this.#statement('SELECT max(rowid) AS rowid FROM pages').get()?.['rowid'] ?? 0;
      this.#db.exec('DROP TRIGGER pages_ai');
      work();
      this.#run(
        'INSERT INTO pages_fts (rowid, title, body) SELECT rowid, title, body FROM pages WHERE rowid > ?',
        newest,
      );
      createSchema(this.#db);
    });
  }

  #putRow(path: string, body: string, mtimeMs: number, fields: IndexedFields): void {
    if (this.#targets && this.knownMtime(path) === null) this.#targets = null;
    this.#run(
      `INSERT INTO pages (path, title, body, mtime_ms, icon, description, memory_type, origin_run_id, memory_sources,
          agent_notes, project_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (path) DO UPDATE SET title = excluded.title, body = excluded.body, mtime_ms = excluded.mtime_ms,
          icon = excluded.icon, description = excluded.description, memory_type = excluded.memory_type,
          origin_run_id = excluded.origin_run_id, memory_sources = excluded.memory_sources,
          agent_notes = excluded.agent_notes, project_id = excluded.project_id`,
      path,
      documentBasename(path),
      body,
      mtimeMs,
      fields.icon,
      fields.description,
      fields.memoryType,
      fields.originRunId,
      fields.memorySources,
      fields.agentNotes,
      fields.projectId,
    );
  }

  #run(sql: string, ...values: SQLInputValue[]): void {
    this.#statement(sql).run(...values);
  }

  /** The first column of each row. */
  #column<T extends SQLOutputValue>(sql: string, ...values: SQLInputValue[]): T[] {
    const statement = this.#statement(sql);
    statement.setReturnArrays(true);
    return (statement.all(...values) as unknown as [T][]).map(([value]) => value);
  }

  #all<T>(sql: string, ...values: SQLInputValue[]): T[] {
    return this.#statement(sql).all(...values) as T[];
  }
}
