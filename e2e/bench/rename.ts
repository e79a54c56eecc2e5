/*
 * Renames one page of the large workspace back and forth through the engine, with its links
 * following, and compares that with reading every page once from disk. The target allows three
 * times the reading.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Engine } from '@corvelane/core/engine/engine';
import { inTurns, type Figure } from './figure.ts';
import { filesBelow, PAGES, pathOf } from './large-workspace.ts';
import { ada, withLargeWorkspace } from './on-disk.ts';

/** A page that a few others link to gets a new name, beside reading every page once. */
export const measureRename = (): Promise<Figure[]> =>
  withLargeWorkspace(async (engine) => {
    const names = [pathOf(9000), pathOf(9000).replace('.md', ' renamed.md')];
    const renamed = await inTurns(
      9,
      (round) => rename(engine, names, round),
      () => readAll(engine),
    );
    return [{ name: `a rename among ${PAGES} pages`, ...renamed, target: { times: 3 } }];
  });

async function rename(engine: Engine, names: readonly string[], round: number): Promise<void> {
  // Even rounds give the new name and odd rounds take it back, so each round relies on the one
  // before having succeeded.
  const [from = '', to = ''] = round % 2 ? names.toReversed() : names;
  const { rewrittenLinks, failedPages } = await engine.pageRename(from, to, ada);
  // A rename that rewrote no link would be quick but would measure too little, so it stops the
  // run.
  if (rewrittenLinks === 0 || failedPages.length > 0) throw new Error('The links did not follow.');
}

const readAll = (engine: Engine): void =>
  filesBelow(join(engine.root, 'Data')).forEach((path) => readFileSync(path, 'utf8'));
