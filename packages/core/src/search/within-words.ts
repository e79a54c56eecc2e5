// Finds what the full-text index cannot. It keeps the accents of all scripts but the Latin one, and where words are
// written without spaces it takes a whole line for one word.
import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { documentBasename, slugify, type WikiLinkTargets } from '@corvelane/protocol';
import { turns } from '@corvelane/storage';

const OTHER_SCRIPT = /(?!\p{Script=Latin})\p{L}/u;
const WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}\p{Script=Tibetan}]/u;

const ROWS_AT_ONCE = 200;

/** Documents whose name has the words of a query anywhere, the shortest name first. */
function named(query: string, { byBasename }: WikiLinkTargets): readonly string[] {
  const wanted = slugify(query);
  // Names of signs alone have no words.
  if (!wanted) return byBasename.get('')?.filter((path) => documentBasename(path).includes(query)) ?? [];
  return Array.from(byBasename)
    .filter(([name]) => name.includes(wanted))
    .toSorted(([a], [b]) => a.length - b.length)
    .flatMap(([, paths]) => paths);
}

export class WithinWords {
  readonly #newest: StatementSync;
  readonly #having: StatementSync;

  constructor(db: DatabaseSync) {
    this.#newest = db.prepare('SELECT max(rowid) AS newest FROM pages');
    // A term that is nowhere in the text may be in the title.
    this.#having = db.prepare(`SELECT path FROM pages WHERE rowid > :after AND rowid <= :after + ${ROWS_AT_ONCE}
      AND NOT EXISTS (SELECT 1 FROM json_each(:terms) WHERE NOT instr(lower(body), value) AND NOT instr(lower(title), value))`);
  }

  /** The paths of documents that have all terms, as far as the full-text index may miss them. */
  async *find(
    terms: readonly string[],
    targets: () => Promise<WikiLinkTargets>,
    signal?: AbortSignal,
  ): AsyncGenerator<string> {
    const query = terms.join(' ');
    if (!query || (slugify(query) && !OTHER_SCRIPT.test(query))) return;
    yield* named(query, await targets());
    if (!WITHOUT_SPACES.test(query)) return;
    const othersWait = turns();
    const newest = Number(this.#newest.get()?.['newest'] ?? 0);
    const wanted = JSON.stringify(terms.map((term) => term.toLowerCase()));
    for (let after = 0; after < newest; after += ROWS_AT_ONCE) {
      for (const { path } of this.#having.all({ after, terms: wanted })) yield String(path);
      const pause = othersWait();
      if (pause) await pause;
      signal?.throwIfAborted();
    }
  }
}
