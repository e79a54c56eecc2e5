/*
 * Times an import of some five hundred notes against plain writes of the same texts. The notes are
 * cut out of the large workspace and read into memory first, so the bare side pays for its writes
 * alone. The target is met while the import takes at most three times as long.
 */
import { cpSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Engine } from '@corvelane/core/engine/engine';
import { importWorkspace } from '@corvelane/core/intake/import-workspace';
import { writeBare } from './bare-write.ts';
import { inTurns, type Figure } from './figure.ts';
import { filesBelow, folderOf, writeLargeWorkspace } from './large-workspace.ts';
import { ada, folderOnDisk } from './on-disk.ts';

const ROUNDS = 5;

/** Some folders of notes come into a workspace, beside writing the same texts one after another. */
export async function measureImport(): Promise<Figure[]> {
  const root = folderOnDisk();
  const source = join(root, 'source');
  try {
    writeLargeWorkspace(join(root, 'large'));
    // Folders 0, 20, 40 and so on up to 180 share this parent, so the source holds ten folders of
    // 50 pages each.
    cpSync(join(root, 'large/Data', dirname(folderOf(0))), source, { recursive: true });
    const texts = filesBelow(source).map((path) => readFileSync(path, 'utf8'));
    const engine = await Engine.open(join(root, 'workspace'), { userActor: ada });
    const times = await inTurns(
      ROUNDS,
      async (round) => {
        // Each round has a destination of its own, "In 0" to "In 4", so that no import lands on
        // the pages of an earlier one.
        const { pages } = await importWorkspace(engine, { kind: 'obsidian', path: source, destination: `In ${round}` });
        if (pages !== texts.length) throw new Error('Not every page was imported.');
      },
      async () => {
        for (const [at, text] of texts.entries()) await writeBare(join(root, `${at}.md`), text);
      },
    );
    await engine.shutdown();
    return [{ name: `an import of ${texts.length} pages`, ...times, target: { times: 3 } }];
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
