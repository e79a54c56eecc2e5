import { movedPath } from '@corvelane/protocol';
import type { PathKind } from '../engine/workspace/open-page.ts';

/** What a remembered path becomes when a page or folder moves. Other files are not followed. */
export function movedEntry(path: string, from: string, to: string, kind: PathKind): string {
  if (kind === 'folder') return movedPath(path, from, to);
  return kind === 'page' && path === from ? to : path;
}
