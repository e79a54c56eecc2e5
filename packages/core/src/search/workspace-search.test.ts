/*
 * Runs search and the embedding passes against a real index and real files in a temporary folder,
 * with vectors from hashedNgrams instead of a model. The set-up writes three pages and indexes
 * them but embeds none, so tests that need meaning run a pass first. The engine's events gather in
 * one array, from which a pass's progress is read.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { EngineEvent } from '@corvelane/protocol';
import { FileStore } from '@corvelane/storage';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openIndexDb } from '../db/index-db.ts';
import { freshState, type EngineState } from '../engine/state.ts';
import type { Embedder } from './embedding/embedder.ts';
import { hashedNgrams } from './embedding/hashed-ngrams.ts';
import { SearchIndex } from './full-text.ts';
import { SemanticIndex } from './semantic.ts';
import {
  backfillSemantic,
  embedLater,
  pagesNeedingVectors,
  rebuildSemantic,
  search,
  searchStatus,
  startSemanticBackfill,
} from './workspace-search.ts';

let root: string;
let db: DatabaseSync;
let engine: EngineState;
let embed: Embedder['embed'];
let events: EngineEvent[];

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'searching-'));
  db = openIndexDb(root);
  embed = async (texts) => texts.map((text) => hashedNgrams(text, 384));
  // The arrow looks embed up at each call, so a test can replace it after the index is built.
  const semantic = new SemanticIndex(db, { space: 's@384', dimensions: 384, embed: (texts) => embed(texts) });
  const files = new FileStore(root);
  engine = {
    ...freshState(),
    files,
    index: new SearchIndex(db),
    semantic,
    meaning: semantic,
  } as unknown as EngineState;
  events = [];
  engine.events.on((event) => events.push(event));
  mkdirSync(join(root, 'Data'));
  mkdirSync(join(root, 'Team'));
  // Garden and Money are searchable under paths without Data; the third becomes team:Skill.md and
  // is left out, hence totals of 2.
  const pages = {
    'Data/Garden.md': 'Sheds and flowers',
    'Data/Money.md': 'Unpaid invoices',
    'Team/Skill.md': 'gardens',
  };
  for (const [path, text] of Object.entries(pages)) writeFileSync(join(root, path), text);
  await engine.index.rebuild(files);
});
afterEach(() => db.close());

const progress = (): unknown[] =>
  events.map((event) => event.type === 'search.indexing' && [event.done, event.total, event.failed, event.finished]);

test('a first pass embeds what is missing, once, and tells how far it is', async () => {
  expect(searchStatus(engine)).toEqual({ available: true, indexed: 0, total: 2, indexing: false });
  startSemanticBackfill(engine);
  startSemanticBackfill(engine);
  expect(searchStatus(engine).indexing).toBe(true);
  // A pass is running already: this call waits for it and answers 0, having stored nothing itself.
  expect(await backfillSemantic(engine)).toBe(0);
  expect(progress()).toEqual([
    [0, 2, 0, false],
    [1, 2, 0, false],
    [2, 2, 0, false],
    [2, 2, 0, true],
  ]);
  expect(searchStatus(engine)).toEqual({ available: true, indexed: 2, total: 2, indexing: false });

  writeFileSync(join(root, 'Data/Money.md'), 'Paid invoices');
  expect(await pagesNeedingVectors(engine)).toEqual(['Money.md']);
  // The index still lists the deleted page. Its unreadable file makes it stale, then failed: of 2
  // pages, 1 is stored and 1 fails.
  rmSync(join(root, 'Data/Garden.md'));
  events.length = 0;
  expect(await backfillSemantic(engine)).toBe(1);
  expect(progress().at(-1)).toEqual([1, 2, 1, true]);
  rmSync(join(root, 'Data/Money.md'));
  writeFileSync(join(root, 'Data/Garden.md'), 'Sheds');
  // Clearing takes Money's old vectors too, and its file is gone, so only Garden comes back.
  expect(await rebuildSemantic(engine)).toBe(1);
  expect(searchStatus(engine).indexed).toBe(1);
});

test('a pass that is stopped ends at once, also while it looks for stale pages', async () => {
  const early = backfillSemantic(engine);
  // The pass waits a turn before it looks for pages, so the abort comes first: nothing is found
  // and no event is sent.
  engine.semanticAbort?.abort();
  expect(await early).toBe(0);
  expect(events).toEqual([]);
  embed = async (texts) => {
    // Stops the pass from within its first page. That page is still stored, and the loop ends
    // before the second.
    engine.semanticAbort?.abort();
    return texts.map((text) => hashedNgrams(text, 384));
  };
  expect(await backfillSemantic(engine)).toBe(1);
  expect(progress().at(-1)).toEqual([1, 2, 0, true]);
  expect([engine.semanticAbort, engine.semanticBackfill]).toEqual([null, null]);
});

test('words and meaning answer together; without meaning the words do', async () => {
  const found = async (query: string, folders?: string[]): Promise<string[]> =>
    (await search(engine, query, 5, { folders })).map(({ title, snippet }) => `${title}: ${snippet}`);
  expect(await found('shed')).toEqual(['Garden: «Sheds» and flowers']);
  await backfillSemantic(engine);
  expect(await found('shed')).toEqual(['Garden: «Sheds» and flowers']);
  // No word matches the misspelling; the hit comes from meaning, so its snippet has no marks.
  expect(await found('invoyce')).toEqual(['Money: Unpaid invoices']);
  expect(await found('zugzwang')).toEqual([]);
  // An empty folder list means no folder, whereas undefined leaves the search unrestricted.
  expect(await found('shed', [])).toEqual([]);
  expect(await found(' " ')).toEqual([]);

  const quiet = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  embed = async () => {
    throw new Error('no model');
  };
  expect(await found('shed')).toEqual(['Garden: «Sheds» and flowers']);
  expect(searchStatus(engine)).toEqual({ available: false, indexed: 0, total: 2, indexing: false });
  const wordsOnly = { ...engine, semantic: null, meaning: null };
  expect(await search(wordsOnly, 'shed')).toHaveLength(1);
  expect([await backfillSemantic(wordsOnly), searchStatus(wordsOnly).available]).toEqual([0, false]);
  quiet.mockRestore();
});

test('a page is found by its name in every script, and by its words where no spaces part them', async () => {
  const pages = {
    'Ελλάδα.md': 'Αθήνα',
    'Ёлка.md': 'новый год',
    'Notes/日本語の計画.md': '',
    'Notes/会議.md': '来週の計画について。APIの仕様',
    'คู่มือ.md': 'ภาษาไทยไม่มีช่องว่าง',
    '🌱.md': 'seeds',
    'C.md': 'C++ and C#',
    'C++.md': '',
    'team:計画.md': '計画',
  };
  // These go straight into the index, without files or vectors, so names and words alone must find
  // them.
  for (const [path, text] of Object.entries(pages)) engine.index.upsertPage(path, text, 1);
  const found = async (query: string, folders?: string[]): Promise<string[]> =>
    (await search(engine, query, 5, { folders })).map(({ path }) => path);
  // A match in the name precedes one in the text, and team:計画.md stays out although it has both.
  expect(await found('計画')).toEqual(['Notes/日本語の計画.md', 'Notes/会議.md']);
  expect(await found('api 仕様', ['Notes'])).toEqual(['Notes/会議.md']);
  expect(await found('計画', ['Other'])).toEqual([]);
  expect(await found('ช่องว่าง')).toEqual(['คู่มือ.md']);
  expect(await found('ελλαδα')).toEqual(['Ελλάδα.md']);
  expect(await found('елка')).toEqual(['Ёлка.md']);
  expect(await found('🌱')).toEqual(['🌱.md']);
  expect(await found('c++')).toEqual(['C++.md', 'C.md']);
});

test('what another program changes is found by its meaning, too, once that program is done', async () => {
  await backfillSemantic(engine);
  writeFileSync(join(root, 'Data/Money.md'), 'Sunflowers');
  // setImmediate stays real, since the pass awaits it between steps.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Only Money.md is left to embed: Gone.md is not in the index, and team:Skill.md is refused at
  // once.
  for (const path of ['Money.md', 'Gone.md', 'team:Skill.md']) embedLater(engine, path);
  vi.runAllTimers();
  vi.useRealTimers();
  // The timer starts the embedding without waiting for it, so this asks until Money.md is no
  // longer stale.
  await vi.waitUntil(async () => (await pagesNeedingVectors(engine)).length === 0);
});
