import { existsSync, statSync } from 'node:fs';
import { patchPointer, type AppPointerFile } from '../files/app-pointer.ts';

const MAX_RECENT = 8;

/** The folder that this run of the application serves. Another one takes another run. */
export interface OpenWorkspace {
  path: string | null;
  /** Named at the start, not remembered from the last one. */
  pinned: boolean;
  /** It was open before, so that a workspace must stand there. */
  isKnown?: boolean;
  /** What tells the folder from others, wherever somebody moves it. */
  identity?: string | null;
}

export function folderIdentity(path: string): string | null {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.dev}:${found.ino}` : null;
}

export function chooseWorkspace(named: string | null, pointer: AppPointerFile): OpenWorkspace {
  const pinned = named ?? (process.env['CORVELANE_WORKSPACE'] || null);
  const path = pinned ?? pointer.read().lastWorkspace ?? null;
  if (path && existsSync(path)) rememberWorkspace(pointer, path);
  return { path, pinned: pinned !== null, isKnown: pinned === null };
}

/** Puts the folder first among those that this device knows, and opens it at the next start. */
export function rememberWorkspace(pointer: AppPointerFile, path: string): void {
  const { recentWorkspaces = [] } = pointer.read();
  const others = recentWorkspaces.filter((other) => other !== path);
  patchPointer(pointer, { lastWorkspace: path, recentWorkspaces: [path, ...others].slice(0, MAX_RECENT) });
}
