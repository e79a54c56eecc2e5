import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { toDiskPath } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { scratchRoot } from '../installed/places.ts';
import type { FolderFacts, SessionFolders } from './vendor.ts';

/** For programs that read the workspace where it lies, as far as the turn may. */
export const spaceFolders =
  (agentId: ExternalAgentId) =>
  async (facts: FolderFacts): Promise<SessionFolders> => {
    const { spaces, workspaceRoot } = facts;
    if (!spaces) return { cwd: workspaceRoot, additionalDirectories: [] };
    const [cwd, ...additionalDirectories] = spaces.map((space) => join(workspaceRoot, toDiskPath(space)));
    return cwd === undefined ? scratchFolder(agentId)(facts) : { cwd, additionalDirectories };
  };

/** An empty folder, for as long as the session's program runs. */
export const scratchFolder =
  (agentId: ExternalAgentId) =>
  async ({ paths, sessionKey }: FolderFacts): Promise<SessionFolders> => {
    const root = scratchRoot(agentId, paths);
    await mkdir(root, { recursive: true });
    const cwd = await mkdtemp(join(root, `${sessionKey}-`));
    return { cwd, additionalDirectories: [], dispose: () => rm(cwd, { recursive: true, force: true }) };
  };
