import { readFileSync } from 'node:fs';
import { documentBasename, errorCode, parentPathOf, RpcError, UNREADABLE_FILE } from '@corvelane/protocol';
import { encodingOf, type TextEncoding } from '@corvelane/protocol/util/file-text';
import { decodeText, type FileStore } from '@corvelane/storage';
import { extractFile, officeTargetFor } from '../../formats/index.ts';
import { refuseHugePage } from '../../workspace/huge-pages.ts';
import { whichFile } from '../../workspace/which-file.ts';
import { assertFolder } from '../folder-there.ts';
import type { EngineState } from '../state.ts';

export interface DiskText {
  text: string;
  encoding: TextEncoding;
}

/** Whether a failure says that nothing stands at a path. Any other leaves open what its text is. */
export const isAbsent = (error: unknown): boolean => ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');

/**
 * A text file as the disk holds it, or null when there is none; one that cannot be read is a failure, since whoever took
 * it for empty would write over it. Read at once: every write does it twice, and a promise for each step of it would take
 * longer than the reading.
 */
export function diskText(engine: EngineState, path: string): DiskText | null {
  const file = engine.files.abs(path);
  try {
    const bytes = readFileSync(file);
    const encoding = encodingOf(bytes);
    return { text: decodeText(bytes, encoding), encoding };
  } catch (error) {
    if (!isAbsent(error)) throw unreadable(path, error);
    assertFolder(engine);
    return null;
  }
}

function unreadable(path: string, cause: unknown): RpcError {
  const error = new RpcError(`“${documentBasename(path)}” cannot be read.`, UNREADABLE_FILE, { path });
  error.cause = cause;
  return error;
}

/** What tells the file at a path from every other, also after a rename; null when nothing stands there. */
export const fileAt = (engine: EngineState, path: string): string | null => whichFile(engine.files.abs(path));

/** The same for the folder that a path is in. */
export const folderOf = (engine: EngineState, path: string): string | null => fileAt(engine, parentPathOf(path));

/** What a path says now: an open page's text with what was typed a moment ago, else the file's. */
export async function currentText(engine: EngineState, path: string, files: FileStore = engine.files): Promise<string> {
  const open = engine.pages.at.get(path);
  if (open) return open.shadow.text();
  refuseHugePage(files, path);
  try {
    if (!officeTargetFor(path)) return await files.read(path);
    return (await files.stat(path)).size === 0 ? '' : (await extractFile(files, path)).text;
  } catch (error) {
    if (isAbsent(error)) return '';
    throw error;
  }
}
