import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { decodeText, writeFileAtomic } from '@corvelane/storage';
import { YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { markOwnWrite } from '../outside/own-changes.ts';
import type { EngineState } from '../state.ts';
import { diskText, type DiskText } from './disk-text.ts';

/** Another program saved the file while its new text was on the way. */
export class SavedMeanwhile extends Error {}

interface Replacement {
  content: string | Uint8Array;
  /** The page's document as it will read then. */
  state?: Uint8Array | undefined;
  /** What the file says until now; null when there is none. */
  over: string | null;
}

/**
 * Replaces a file and, for a page, its saved document, which takes its place first: the new text is safe beside the file
 * by then, where the next opening finds it if this write is cut off. What another program saved meanwhile is still seen.
 */
export async function replaceFile(
  engine: EngineState,
  path: string,
  { content, state, over }: Replacement,
  lastStep: () => void,
): Promise<void> {
  const file = engine.files.abs(path);
  const textIsSafe = Promise.withResolvers<void>();
  textIsSafe.promise.catch(() => undefined);
  const saving = state && engine.shadows.saveState(path, state, () => textIsSafe.promise);
  const writing = writeFileAtomic(
    file,
    content,
    async () => {
      textIsSafe.resolve();
      await saving;
      if ((diskText(engine, path)?.text ?? null) !== over) throw new SavedMeanwhile(path);
      lastStep();
    },
    nameBeside(file, over),
  );
  writing.catch(textIsSafe.reject);
  // Neither may outlast the path's lock, whichever fails.
  await Promise.allSettled([saving, writing]);
  await writing;
}

/**
 * A closed page's file, after a write that was cut off between its document and the file has been finished. Otherwise the
 * old file would pass for an edit of the document that takes the new words out, on every device.
 */
export async function readFinished(engine: EngineState, path: string): Promise<DiskText | null> {
  const standing = diskText(engine, path);
  const file = engine.files.abs(path);
  const beside = standing && nameBeside(file, standing.text);
  if (!beside || !existsSync(beside)) return standing;
  const text = decodeText(readFileSync(beside));
  const state = await engine.shadows.loadState(path);
  if (!state || YjsShadowDoc.textOf(state) !== text) {
    await rm(beside, { force: true });
    return standing;
  }
  markOwnWrite(engine, path, text);
  await rename(beside, file);
  return { ...standing, text };
}

/** Known from the name and the text that is to be replaced, so that it can be found without a search. */
function nameBeside(file: string, over: string | null): string {
  const name = createHash('sha1')
    .update(basename(file))
    .update(`\0${over ?? ''}`)
    .digest('hex')
    .slice(0, 24);
  return join(dirname(file), `.${name}.tmp`);
}
