import { agentsDirOf, type DefinitionScope, safeFileName } from '@corvelane/protocol';
import { newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import type { Params } from '../app/engine/contract.ts';
import type { EngineService } from '../app/engine/engine-service.ts';
import { personaById } from '../ui/agents/agent-identity.ts';

/** Brings agents into the team and out of it, and shows what they remember. */
export function agentChanges(engine: EngineService) {
  const { client, actor, refreshPersonas } = engine;
  return {
    agentLibrary: async () => (await client['agent.library']({})).agents,
    addLibraryAgent: async (entry: Params<'agent.library.add'>): Promise<string> => {
      const { path } = await client['agent.library.add'](entry);
      await refreshPersonas();
      await engine.refreshRoutines();
      await engine.refreshTree();
      return path;
    },

    createAgent: async (name: string, scope: DefinitionScope = 'workspace') => {
      const id = newAgentId();
      const path = `${agentsDirOf(scope)}/${safeFileName(name)}.md`;
      // Refuses a name that is taken, also by a page that is no agent; a write would replace it.
      await client['page.create']({ path, actor: actor() });
      const markdown = ['---', `id: ${id}`, 'spaces: []', 'trusted: false', 'skills: []', '---', ''].join('\n');
      await client['page.write']({ path, markdown, actor: actor() });
      await refreshPersonas();
      return { id, path };
    },
    deleteAgent: async (agentId: string): Promise<void> => {
      const persona = personaById(engine.personas(), agentId);
      if (!persona) throw new Error(`unknown agent: ${agentId}`);
      await engine.deletePage(persona.path);
      await refreshPersonas();
    },

    memoriesOf: async (agentId: string) => (await client['memory.list']({ agentId })).memories,
    forgetMemory: async (path: string): Promise<void> => {
      await client['memory.forget']({ path });
      await engine.refreshTrash();
    },
  };
}
