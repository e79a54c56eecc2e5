import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@corvelane/protocol';
import { writeFileAtomic, type LastStep } from '@corvelane/storage';
import { appFolder, SHADOW_FOLDER } from '../workspace/app-folder.ts';
import { YjsShadowDoc } from './shadow-doc.ts';

/** The saved documents of pages that are not open. */
export class ShadowStore {
  readonly #folder: string;

  constructor(root: string) {
    this.#folder = appFolder(root, SHADOW_FOLDER);
  }

  fileFor(path: string): string {
    return join(this.#folder, `${createHash('sha1').update(path).digest('hex')}.y`);
  }

  /** None when there is none or it cannot be read: the page's file then gives a new one. */
  async loadState(path: string): Promise<Uint8Array | null> {
    try {
      // Small, on this disk and read before each write: a promise for every step would take longer than the reading.
      return readFileSync(this.fileFor(path));
    } catch {
      return null;
    }
  }

  async saveState(path: string, state: Uint8Array, lastStep?: LastStep): Promise<void> {
    await writeFileAtomic(this.fileFor(path), state, lastStep);
  }

  /** Takes no room, so that it works on a full disk too. */
  async move(from: string, to: string): Promise<void> {
    await rename(this.fileFor(from), this.fileFor(to)).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') console.error(`the document of ${from} did not follow to ${to}`, error);
    });
  }

  async remove(path: string): Promise<void> {
    await rm(this.fileFor(path), { force: true });
  }

  /**
   * The page's document, brought to the file's text; `fresh` when it was seeded from that text, `edited` when the file had
   * changed since the document was saved.
   */
  async open(path: string, fileText: string): Promise<{ doc: YjsShadowDoc; fresh: boolean; edited: boolean }> {
    const saved = await this.load(path);
    if (!saved) return { doc: YjsShadowDoc.seedFromText(fileText), fresh: true, edited: false };
    return { doc: saved, fresh: false, edited: saved.takeFromFile(fileText) };
  }

  async load(path: string): Promise<YjsShadowDoc | null> {
    const state = await this.loadState(path);
    return state && readable(state);
  }
}

function readable(state: Uint8Array): YjsShadowDoc | null {
  try {
    return YjsShadowDoc.fromState(state);
  } catch {
    return null;
  }
}
