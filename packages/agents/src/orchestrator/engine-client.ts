// The way in which agents and scheduled work reach the workspace: the contract that windows use, within the process.
import { isMemoryPath, memoryFolderOf, type Actor, type MemoryEntry, type MemoryRefusal } from '@corvelane/protocol';
import { type EngineClient, type EngineHandlers, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { clientOf } from '@corvelane/protocol/ipc/server';

/** What the workspace engine lends to its own process. */
interface LocalEngine {
  readonly handlers: Partial<EngineHandlers>;
  /** The memories kept under a folder. */
  readonly memories: (folder: string) => MemoryEntry[];
}

interface LocalClientOptions {
  /** The cloud workspace that the folder follows, if any; then an agent's memory is the person's own. */
  readonly cloudWorkspaceId?: () => string | null;
  /** Told after each change of a memory. */
  readonly memoryKept?: (path: string, forgotten: boolean) => Promise<void>;
  readonly memoryRefusal?: () => MemoryRefusal | null;
}

/** Where agents keep what they learn depends on who follows the cloud, so these are answered here. */
const memoryContract = {
  'page.write': engineContract['page.write'],
  'memory.list': engineContract['memory.list'],
  'memory.forget': engineContract['memory.forget'],
};

export function localClient(
  { handlers, memories }: LocalEngine,
  user: () => Actor,
  { cloudWorkspaceId = () => null, memoryKept = async () => undefined, memoryRefusal }: LocalClientOptions = {},
): EngineClient {
  const workspace = clientOf(engineContract, handlers);
  const ofMemory = clientOf(memoryContract, {
    async 'page.write'(params) {
      const written = await workspace['page.write'](params);
      if (isMemoryPath(params.path)) await memoryKept(params.path, false);
      return written;
    },
    'memory.list'({ agentId }) {
      const folder = memoryFolderOf(agentId, cloudWorkspaceId() ?? undefined);
      const refusal = memoryRefusal?.();
      return { memories: memories(folder), folder, ...(refusal && { refusal }) };
    },
    async 'memory.forget'({ path }) {
      // The person is who may delete; the agent only asked for it.
      await workspace['page.delete']({ path, actor: user() });
      await memoryKept(path, true);
      return {};
    },
  });
  return { ...workspace, ...ofMemory };
}
