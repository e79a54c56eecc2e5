import { setImmediate as nextTurn } from 'node:timers/promises';
import { documentBasename, isCanvasPath, isMachineryPath, type SearchHit } from '@corvelane/protocol';
import { canvasText, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { EngineState } from '../engine/state.ts';
import { EmbedError } from './embedding/embedder.ts';
import type { SearchOptions } from './folder-scope.ts';
import { fuseResults } from './fused-results.ts';
import { queryTerms } from './keyword-search.ts';
import { readDocument } from './rebuild.ts';
import type { MeaningHit, SemanticIndex } from './semantic.ts';
import { titlesFirst } from './titles-first.ts';

interface SearchStatus {
  available: boolean;
  indexed: number;
  total: number;
  indexing: boolean;
}

/** Searches by words and by meaning at once. Where meaning fails, the words alone answer. */
export async function search(
  engine: EngineState,
  query: string,
  limit = 20,
  options: SearchOptions = {},
): Promise<SearchHit[]> {
  const byWords = await engine.index.search(query, limit, options);
  if (!engine.meaning || !queryTerms(query).length) return byWords;
  try {
    const { meaning } = engine;
    const nearest = await meaning.search(query, limit, options);
    const titles = new Map(byWords.map(({ path, title }) => [path, title]));
    const byMeaning = nearest
      .filter(({ distance }) => distance <= meaning.farthest)
      .map((hit) => hitOf(hit, titles.get(hit.path)));
    return titlesFirst(fuseResults(byWords, byMeaning), query).slice(0, limit);
  } catch (error) {
    options.signal?.throwIfAborted();
    console.error('search by meaning failed', error);
    return byWords;
  }
}

const hitOf = ({ path, snippet, distance }: MeaningHit, title = documentBasename(path)): SearchHit => ({
  path,
  title,
  snippet,
  score: 1 - distance,
});

/** What is embedded of a document: a canvas's words, never its file. */
const semanticTextFor = (path: string, text: string): string =>
  isCanvasPath(path) ? canvasText(parseCanvas(text)).join('\n') : text;

const searchablePaths = (engine: EngineState): string[] =>
  engine.index.allDocumentPaths().filter((path) => !isMachineryPath(path));

/** Starts the first pass over pages without vectors. Windows ask for it once they have shown their first data. */
export function startSemanticBackfill(engine: EngineState): void {
  if (engine.semanticBackfillStarted) return;
  engine.semanticBackfillStarted = true;
  backfillSemantic(engine).catch((error: unknown) => console.error('the semantic backfill stopped', error));
}

/** Long enough for a program to be done with all that it changes. */
const QUIET_MS = 2000;

/** Embeds a page that another program changed, together with what else it changes. */
export function embedLater(engine: EngineState, path: string): void {
  if (!engine.semantic || isMachineryPath(path)) return;
  const { changedOutside } = engine;
  changedOutside.pages.add(path);
  clearTimeout(changedOutside.timer);
  changedOutside.timer = setTimeout(() => {
    embedChanged(engine).catch((error: unknown) => console.error('changed pages were not embedded', error));
  }, QUIET_MS).unref();
}

async function embedChanged(engine: EngineState): Promise<void> {
  await engine.semanticBackfill;
  const changed = [...engine.changedOutside.pages].filter((path) => engine.index.knownMtime(path) !== null);
  engine.changedOutside.pages.clear();
  await backfillSemantic(engine, async () => changed);
}

/** Embeds every page whose vectors are missing or stale, and answers how many it stored. */
export async function backfillSemantic(engine: EngineState, find = pagesNeedingVectors): Promise<number> {
  if (!engine.semantic) return 0;
  if (engine.semanticBackfill) {
    await engine.semanticBackfill;
    return 0;
  }
  // Held from the start, so that a shutdown also stops the search for stale pages.
  const abort = new AbortController();
  const pass = embedStalePages(engine, engine.semantic, abort.signal, find);
  engine.semanticAbort = abort;
  engine.semanticBackfill = pass;
  return pass;
}

async function embedStalePages(
  engine: EngineState,
  semantic: SemanticIndex,
  signal: AbortSignal,
  find: typeof pagesNeedingVectors,
): Promise<number> {
  // The caller notes the pass before its first step.
  await nextTurn();
  const progress = { done: 0, total: 0, failed: 0 };
  const tell = (finished: boolean): void => engine.events.emit({ type: 'search.indexing', ...progress, finished });
  try {
    const stale = await find(engine, signal);
    progress.total = stale.length;
    if (stale.length > 0) tell(false);
    for (const path of stale) {
      if (signal.aborted) break;
      // oxlint-disable-next-line no-await-in-loop
      const outcome = await embedPage(engine, semantic, path, signal);
      if (outcome === 'cancelled') break;
      progress[outcome] += 1;
      tell(false);
    }
  } finally {
    engine.semanticBackfill = null;
    engine.semanticAbort = null;
  }
  if (progress.total > 0) tell(true);
  return progress.done;
}

async function embedPage(
  engine: EngineState,
  semantic: SemanticIndex,
  path: string,
  signal: AbortSignal,
): Promise<'done' | 'failed' | 'cancelled'> {
  try {
    const text = semanticTextFor(path, await readDocument(engine.files, path));
    return (await semantic.upsertPage(path, text, { signal })) ? 'done' : 'failed';
  } catch (error) {
    return EmbedError.is(error) && error.code === 'EMBED_CANCELLED' ? 'cancelled' : 'failed';
  }
}

/** Files read before other work of the engine has its turn. */
const READ_AT_ONCE = 50;

/** Whether a page has vectors tells nothing: an interrupted pass leaves the old ones in place. */
export async function pagesNeedingVectors(engine: EngineState, signal?: AbortSignal): Promise<string[]> {
  const promoted = engine.semantic?.promotedFingerprints() ?? new Map<string, string>();
  const stale: string[] = [];
  for (const [at, path] of searchablePaths(engine).entries()) {
    // oxlint-disable-next-line no-await-in-loop
    if (at % READ_AT_ONCE === 0) await nextTurn();
    if (signal?.aborted) return [];
    const fingerprint = promoted.get(path);
    // oxlint-disable-next-line no-await-in-loop
    if (fingerprint === undefined || fingerprint !== (await currentFingerprint(engine, path))) stale.push(path);
  }
  return stale;
}

async function currentFingerprint(engine: EngineState, path: string): Promise<string | undefined> {
  try {
    return engine.semantic?.fingerprintFor(semanticTextFor(path, await readDocument(engine.files, path)));
  } catch {
    return undefined;
  }
}

/** Forgets all vectors and embeds everything again. */
export async function rebuildSemantic(engine: EngineState): Promise<number> {
  if (!engine.semantic) return 0;
  await engine.semanticBackfill;
  engine.semantic.clear();
  return backfillSemantic(engine);
}

export function searchStatus(engine: EngineState): SearchStatus {
  const searchable = searchablePaths(engine);
  const none = { available: false, indexed: 0, total: searchable.length, indexing: false };
  if (!engine.semantic?.available) return none;
  try {
    const indexed = new Set(engine.semantic.indexedPaths());
    // Setting the index up may just have failed.
    if (!engine.semantic.available) return none;
    return {
      available: true,
      indexed: searchable.filter((path) => indexed.has(path)).length,
      total: searchable.length,
      indexing: engine.semanticBackfill !== null,
    };
  } catch {
    return none;
  }
}
