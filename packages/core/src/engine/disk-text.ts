import { readFileSync } from 'node:fs';
import { codeOf, decodeText, encodingOf, type TextEncoding } from '@corvelane/storage';
import type { EngineState } from './state.ts';

export interface DiskText {
  text: string;
  encoding: TextEncoding;
}

/** Whether a failure says that nothing stands at a path. Any other leaves open what its text is. */
export const isAbsent = (error: unknown): boolean => ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '');

/**
 * A text file as the disk holds it, or null when there is none; one that cannot be read is a failure, since whoever took
 * it for empty would write over it. Read at once: every write does it twice, and a promise for each step of it would take
 * longer than the reading.
 */
export function diskText(engine: Pick<EngineState, 'files'>, path: string): DiskText | null {
  const file = engine.files.abs(path);
  try {
    const bytes = readFileSync(file);
    const encoding = encodingOf(bytes);
    return { text: decodeText(bytes, encoding), encoding };
  } catch (error) {
    if (isAbsent(error)) return null;
    throw error;
  }
}
