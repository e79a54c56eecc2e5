import { join } from 'node:path';
import { toDiskPath } from '@corvelane/protocol';
import type { FolderFacts, SessionFolders } from './vendor.ts';

/** For programs that read the agent's spaces where they lie. */
export async function spaceFolders({ spaces, workspaceRoot }: FolderFacts): Promise<SessionFolders> {
  const [cwd = workspaceRoot, ...additionalDirectories] = spaces.map((space) => join(workspaceRoot, toDiskPath(space)));
  return { cwd, additionalDirectories };
}
