import { createHash } from 'node:crypto';
import type { DatabaseSync, SQLInputValue } from 'node:sqlite';
import { load as loadVectorExtension } from 'sqlite-vec';
import { statementsOf, type Statements } from '../db/statements.ts';
import { transaction } from '../db/transaction.ts';
import { chunkMarkdown, type Chunk } from './chunks.ts';
import { EmbedError, embedInBatches, type Embedder } from './embedding/embedder.ts';
import { folderScopeSql, type SearchOptions } from './folder-scope.ts';
import { searchableText } from './searchable-text.ts';
import { SlowQueries } from './slow-queries.ts';

/** A part of a page that lies near a query in meaning. */
export interface MeaningHit {
  path: string;
  line: number;
  distance: number;
  snippet: string;
}

export interface MeaningSearch {
  search(query: string, limit?: number, options?: SearchOptions): Promise<MeaningHit[]>;
  /** Something always is the nearest. What lies beyond this distance has no more in common with a query than any text. */
  readonly farthest: number;
}

const SNIPPET_CHARACTERS = 220;
/** How alike any two texts of a language are, on the scale from 0 to 1 of their vectors' cosine. */
const COMMON_TO_ALL = 0.1;
/** The most neighbours that the vector table gives at once. */
const MOST_NEIGHBOURS = 4096;

/** An embedding under way. Its page may move meanwhile, or be taken over by a newer text, or go. */
interface Work {
  path: string | null;
}

/**
 * The vectors of a workspace's pages, beside the words in its index database. A page being embedded is staged, and its
 * old vectors serve until the new ones are complete.
 */
export class SemanticIndex implements MeaningSearch {
  readonly #db: DatabaseSync;
  readonly #queries: SlowQueries;
  readonly #statement: Statements;
  readonly #embedder: Embedder;
  readonly #underWay = new Map<string, Work>();
  #ready = false;
  #unavailable = false;

  constructor(db: DatabaseSync, embedder: Embedder, queries = new SlowQueries(db)) {
    this.#db = db;
    this.#queries = queries;
    this.#statement = statementsOf(db);
    this.#embedder = embedder;
  }

  /** False once the index has failed. */
  get available(): boolean {
    return !this.#unavailable;
  }

  /** Sets up the tables at the first use; answers whether the index can be used. */
  init(): boolean {
    if (this.#ready || this.#unavailable) return this.#ready;
    try {
      this.#db.enableLoadExtension(true);
      loadVectorExtension(this.#db);
      this.#db.enableLoadExtension(false);
      this.#adoptSpace();
      this.#ready = true;
    } catch (error) {
      this.#unavailable = true;
      console.error('search by meaning could not be set up', error);
    }
    return this.#ready;
  }

  /** Answers whether the page's vectors are current. Fails only when it is cancelled; what was embedded is kept then. */
  async upsertPage(path: string, whole: string, options: { signal?: AbortSignal } = {}): Promise<boolean> {
    if (!this.init()) return false;
    const text = searchableText(whole);
    const chunks = chunkMarkdown(text);
    const fingerprint = this.fingerprintFor(text);
    const work = this.#begin(path);
    try {
      if (this.#promotedFingerprint(path) === fingerprint) {
        this.#clearStaging(path);
        return true;
      }
      const staged = this.#resumableChunkCount(path, fingerprint);
      if (staged === 0) this.#clearStaging(path);
      await embedInBatches(
        this.#embedder,
        chunks.slice(staged).map((chunk) => chunk.text),
        {
          signal: options.signal,
          onBatch: (vectors, start) => {
            const { path: place } = work;
            if (place === null) throw new TakenOver();
            const first = staged + start;
            transaction(this.#db, () => {
              this.#stage(place, fingerprint, first, chunks.slice(first, first + vectors.length), vectors);
              if (first + vectors.length === chunks.length) this.#promoteStaging(place, fingerprint);
            });
          },
        },
      );
      // Nothing was left to embed.
      if (staged === chunks.length) this.#promoteStaging(path, fingerprint);
      return true;
    } catch (error) {
      if (error instanceof TakenOver) return true;
      if (EmbedError.is(error) && error.code === 'EMBED_CANCELLED') throw error;
      this.#unavailable = true;
      console.error(`${path} could not be embedded`, error);
      return false;
    } finally {
      if (work.path !== null) this.#underWay.delete(work.path);
    }
  }

  removePage(path: string): void {
    if (!this.init()) return;
    this.#leave(path);
    transaction(this.#db, () => {
      this.#removeRowsOf(path);
      this.#clearStaging(path);
      this.#run('DELETE FROM chunk_pages WHERE path = ?', path);
    });
  }

  renamePage(from: string, to: string): void {
    if (from === to || !this.init()) return;
    transaction(this.#db, () => {
      this.removePage(to);
      for (const table of ['chunks', 'chunk_staging', 'chunk_pages']) {
        this.#run(`UPDATE ${table} SET path = ? WHERE path = ?`, to, from);
      }
    });
    const work = this.#underWay.get(from);
    if (!work) return;
    this.#underWay.delete(from);
    work.path = to;
    this.#underWay.set(to, work);
  }

  /** The nearest chunks first. A failure answers nothing: the words of the query still find pages. */
  async search(query: string, limit = 10, { folders, signal }: SearchOptions = {}): Promise<MeaningHit[]> {
    if (!this.init() || !this.#hasVectors() || folders?.length === 0) return [];
    let vector: Float32Array | undefined;
    try {
      [vector] = await this.#embedder.embed([query]);
    } catch (error) {
      this.#unavailable = true;
      console.error('a query could not be embedded', error);
    }
    if (!vector) return [];
    const scope = folders ? folderScopeSql('chunks', folders) : null;
    // The scope is a condition of the neighbour search itself: each of its answers is one that may be shown.
    const rows = await this.#queries.all(
      `SELECT path, line, text, near.distance AS distance
          FROM (SELECT rowid, distance FROM chunk_vectors WHERE embedding MATCH ? AND k = ?
            ${scope ? `AND rowid IN (${scope.sql})` : ''}) AS near
          JOIN chunks ON chunks.id = near.rowid ORDER BY near.distance`,
      [vector, Math.min(limit, MOST_NEIGHBOURS), ...(scope ? [scope.value] : [])],
      signal,
    );
    return rows.map((row) => ({
      path: String(row['path']),
      line: Number(row['line']),
      distance: Number(row['distance']),
      snippet: snippetOf(String(row['text'])),
    }));
  }

  /** The more texts there are, the nearer one of them lies by mere chance. */
  get farthest(): number {
    const pages = Number(this.#statement('SELECT count(*) AS count FROM chunk_pages').get()?.['count']);
    const byChance = Math.sqrt((2 * Math.log(Math.max(pages, 1))) / this.#embedder.dimensions);
    return Math.sqrt(2 - 2 * (COMMON_TO_ALL + byChance));
  }

  /** Names a text together with the model: a change of either asks for new vectors. */
  fingerprintFor(text: string): string {
    return createHash('sha1')
      .update(`${this.#embedder.space}\n${searchableText(text)}`)
      .digest('hex');
  }

  promotedFingerprints(): Map<string, string> {
    if (!this.init()) return new Map();
    const rows = this.#statement('SELECT path, fingerprint FROM chunk_pages').all();
    return new Map(rows.map((row) => [String(row['path']), String(row['fingerprint'])]));
  }

  indexedPaths(): string[] {
    return [...this.promotedFingerprints().keys()].toSorted();
  }

  /** Forgets all vectors, and what is staged of pages that never got theirs. */
  clear(): void {
    if (!this.init()) return;
    for (const path of this.#underWay.keys()) this.#leave(path);
    transaction(this.#db, () => this.#makeEmpty());
  }

  #makeEmpty(): void {
    // Made anew, because another model's vectors may have another width, and removing them one by one takes seconds.
    this.#db.exec(`
      DROP TABLE IF EXISTS chunk_vectors;
      CREATE VIRTUAL TABLE chunk_vectors USING vec0 (embedding float[${this.#embedder.dimensions}]);
      DELETE FROM chunks; DELETE FROM chunk_staging; DELETE FROM chunk_pages;`);
  }

  #adoptSpace(): void {
    const { space } = this.#embedder;
    transaction(this.#db, () => {
      this.#db.exec(`
        CREATE TABLE IF NOT EXISTS chunks (
          id INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL, line INTEGER NOT NULL, text TEXT NOT NULL);
        CREATE INDEX IF NOT EXISTS idx_chunks_path ON chunks (path);
        CREATE TABLE IF NOT EXISTS chunk_pages (path TEXT PRIMARY KEY, fingerprint TEXT NOT NULL);
        CREATE TABLE IF NOT EXISTS chunk_space (id INTEGER PRIMARY KEY CHECK (id = 1), space TEXT NOT NULL);
        CREATE TABLE IF NOT EXISTS chunk_staging (
          path TEXT NOT NULL, ordinal INTEGER NOT NULL, line INTEGER NOT NULL, text TEXT NOT NULL,
          embedding BLOB NOT NULL, fingerprint TEXT NOT NULL, PRIMARY KEY (path, ordinal));`);
      const stored = this.#statement('SELECT space FROM chunk_space').get()?.['space'];
      if (stored === space) return;
      // The vectors of another model are noise to this one.
      this.#makeEmpty();
      this.#run('INSERT OR REPLACE INTO chunk_space (id, space) VALUES (1, ?)', space);
    });
  }

  #begin(path: string): Work {
    this.#leave(path);
    const work = { path };
    this.#underWay.set(path, work);
    return work;
  }

  /** Whoever embeds this page stops at its next batch. */
  #leave(path: string): void {
    const work = this.#underWay.get(path);
    if (work) work.path = null;
    this.#underWay.delete(path);
  }

  /** How many chunks of just this text wait from an earlier run. After a gap they would silently lack some. */
  #resumableChunkCount(path: string, fingerprint: string): number {
    const staged = this.#statement(
      'SELECT count(*) AS count, max(ordinal) AS last FROM chunk_staging WHERE path = ? AND fingerprint = ?',
    ).get(path, fingerprint);
    const count = Number(staged?.['count']);
    return Number(staged?.['last']) + 1 === count ? count : 0;
  }

  #stage(path: string, fingerprint: string, first: number, chunks: readonly Chunk[], vectors: Float32Array[]): void {
    const insert = this.#statement(
      'INSERT OR REPLACE INTO chunk_staging (path, ordinal, line, text, embedding, fingerprint) VALUES (?, ?, ?, ?, ?, ?)',
    );
    for (const [at, { line, text }] of chunks.entries()) {
      insert.run(path, first + at, line, text, vectors[at] ?? null, fingerprint);
    }
  }

  #promoteStaging(path: string, fingerprint: string): void {
    transaction(this.#db, () => {
      this.#removeRowsOf(path);
      const addChunk = this.#statement('INSERT INTO chunks (path, line, text) VALUES (?, ?, ?)');
      const addVector = this.#statement('INSERT INTO chunk_vectors (rowid, embedding) VALUES (?, ?)');
      const staged = this.#statement(
        'SELECT line, text, embedding FROM chunk_staging WHERE path = ? AND fingerprint = ? ORDER BY ordinal',
      );
      for (const { line, text, embedding } of staged.all(path, fingerprint)) {
        const { lastInsertRowid } = addChunk.run(path, line ?? null, text ?? null);
        // The vector table takes no row id that comes as a floating-point number.
        addVector.run(BigInt(lastInsertRowid), embedding ?? null);
      }
      this.#clearStaging(path);
      this.#run('INSERT OR REPLACE INTO chunk_pages (path, fingerprint) VALUES (?, ?)', path, fingerprint);
    });
  }

  #promotedFingerprint(path: string): unknown {
    return this.#statement('SELECT fingerprint FROM chunk_pages WHERE path = ?').get(path)?.['fingerprint'];
  }

  #removeRowsOf(path: string): void {
    const removeVector = this.#statement('DELETE FROM chunk_vectors WHERE rowid = ?');
    for (const { id } of this.#statement('SELECT id FROM chunks WHERE path = ?').all(path)) {
      removeVector.run(BigInt(Number(id)));
    }
    this.#run('DELETE FROM chunks WHERE path = ?', path);
  }

  #clearStaging(path: string): void {
    this.#run('DELETE FROM chunk_staging WHERE path = ?', path);
  }

  #hasVectors(): boolean {
    return this.#statement('SELECT 1 FROM chunks LIMIT 1').get() !== undefined;
  }

  #run(sql: string, ...values: SQLInputValue[]): void {
    this.#statement(sql).run(...values);
  }
}

/** Ends an embedding whose page has a newer text, or is gone. */
class TakenOver extends Error {}

function snippetOf(text: string): string {
  if (text.length <= SNIPPET_CHARACTERS) return text;
  // A cut inside a character would leave half of it.
  return `${text
    .slice(0, SNIPPET_CHARACTERS)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()}…`;
}
