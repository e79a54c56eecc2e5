import type { Actor, MoveResult } from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { failedPageCode, turns } from '@corvelane/storage';
import type { EngineState } from '../engine/state.ts';
import { currentText, isAbsent } from '../engine/writing/disk-text.ts';
import { PAGES_AT_ONCE, writeThrough } from '../engine/writing/write-path.ts';
import { rewriteAssetLinks } from '../links/asset-links.ts';
import type { Rewrite } from '../links/splice.ts';
import { planMoves, rewriteLinksForMoves } from '../links/wiki-links.ts';
import { readDocument } from '../search/rebuild.ts';
import { alreadyRewritten, type RewriteProgress } from './journal.ts';

/** New places by the old ones. */
export type PathMap = ReadonlyMap<string, string>;

/** What moves: documents carry their index, history and links along; the second holds every file, documents included. */
export interface Moved {
  moves: PathMap;
  fileMoves: PathMap;
}

/**
 * Rewrites the links that pointed at what moved, in every page. Outside the path locks, since each page is written
 * through its own.
 */
export async function repairLinks(
  engine: EngineState,
  planId: string,
  { moves, fileMoves }: Moved,
  prePaths: readonly string[],
  actor: Actor,
  progress: RewriteProgress,
): Promise<MoveResult> {
  const plan = await planMoves(moves, prePaths);
  const cameFrom = new Map(Array.from(moves, ([from, to]) => [to, from]));
  const rewrite = (path: string, text: string): Rewrite => {
    const page = { fromPage: cameFrom.get(path) ?? path, toPage: path, moves: fileMoves };
    const wiki = rewriteLinksForMoves(text, plan, page);
    const both = rewriteAssetLinks(wiki.markdown, page);
    return { markdown: both.markdown, rewrites: wiki.rewrites + both.rewrites };
  };
  const result: MoveResult = { rewrittenLinks: 0, failedPages: [] };
  const repair = async (path: string): Promise<void> => {
    try {
      const moved = cameFrom.has(path);
      const rewrites = await repairPage(engine, planId, path, (text) => rewrite(path, text), actor, moved);
      result.rewrittenLinks += rewrites;
    } catch (error) {
      result.failedPages.push({ path, code: failedPageCode(error) });
    }
  };

  // Most pages have no link to what moved, which one quick reading tells; writing a page is mostly waiting for the disk.
  const due: string[] = [];
  const othersWait = turns();
  // The index may be behind with the new names.
  for (const path of new Set(engine.index.allPagePaths().map((known) => moves.get(known) ?? known))) {
    const pause = othersWait();
    if (pause) await pause;
    const text = await textToRepair(engine, path);
    if (text === null || (!alreadyRewritten(progress.get(path), text) && rewrite(path, text).rewrites > 0))
      due.push(path);
  }
  await fewAtATime(due, PAGES_AT_ONCE, repair);
  await engine.movePlans.finish(planId);
  return result;
}

/** Of a huge page only the start; null when the page cannot be read, which its repair will tell. */
async function textToRepair(engine: EngineState, path: string): Promise<string | null> {
  const open = engine.pages.at.get(path);
  if (open) return open.shadow.text();
  try {
    return await readDocument(engine.files, path);
  } catch (error) {
    return isAbsent(error) ? '' : null;
  }
}

/** Answers how many links changed. */
function repairPage(
  engine: EngineState,
  planId: string,
  path: string,
  rewrite: (text: string) => Rewrite,
  actor: Actor,
  moved: boolean,
): Promise<number> {
  // Somebody may type in the page between the reading and the writing.
  return retryStale(async () => {
    const text = await currentText(engine, path);
    const { markdown, rewrites } = rewrite(text);
    if (rewrites === 0) return 0;
    // A moved page's relative links would be damaged by a second rewrite, so its line must survive a power loss.
    await engine.movePlans.begin(planId, path, markdown, moved);
    await writeThrough(engine, path, markdown, actor, { checkpoint: 'immediate', basedOn: text });
    await engine.movePlans.done(planId, path);
    return rewrites;
  });
}
