/*
 * Reads and writes one file by its kind: pages as markdown, canvases as they are read, anything
 * else as bytes.
 */
import { isCanvasPath, isPagePath, type Actor } from '@corvelane/protocol';
import type { Engine } from '../engine/engine.ts';

/** What a page, canvas or file holds, to be written elsewhere or later. */
export type Content = string | Uint8Array;

export async function readContent({ pageRead, files }: Engine, path: string): Promise<Content> {
  if (isPagePath(path)) return (await pageRead(path)).markdown;
  return isCanvasPath(path) ? files.read(path) : files.readBinary(path);
}

export async function writeContent(engine: Engine, path: string, content: Content, actor: Actor): Promise<void> {
  // The content's type decides before the path does: bytes go the binary way even for a page's
  // path.
  if (typeof content !== 'string') await engine.fileWriteBinary(path, content, actor);
  else if (isPagePath(path)) await engine.pageWrite(path, content, actor);
  else await engine.fileWrite(path, content, actor);
}
