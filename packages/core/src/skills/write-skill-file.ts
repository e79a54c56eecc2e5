import { isUtf8 } from 'node:buffer';
import { isDocumentPath, isPagePath, type Actor } from '@corvelane/protocol';
import type { Engine } from '../engine/engine.ts';
import { isText, officeTargetFor, unwritableReason } from '../formats/index.ts';

/**
 * Writes a file of a skill so that whatever stood there can be had back: texts have a history, and other bytes go to the
 * trash before they are replaced.
 */
export async function writeSkillFile(engine: Engine, path: string, bytes: Uint8Array, actor: Actor): Promise<void> {
  const asText = isPagePath(path) || (isPlainText(bytes) && !officeTargetFor(path) && !unwritableReason(path));
  if (!isDocumentPath(path) && (await engine.files.exists(path))) {
    const standing = await engine.files.readBinary(path);
    if (Buffer.compare(standing, bytes) === 0) return;
    if (!asText || !isPlainText(standing)) await engine.fileDelete(path, actor, { alwaysTrash: true });
  }
  if (asText) await engine.fileWrite(path, Buffer.from(bytes).toString('utf8'), actor);
  else await engine.fileWriteBinary(path, bytes, actor);
}

const isPlainText = (bytes: Uint8Array): boolean => isUtf8(bytes) && isText(bytes);
