import { computed, signal } from '@angular/core';
import { agentsDirOf, type DefinitionScope, type EngineClient, safeFileName } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { ASSISTANT_ID, newAgentId } from '@corvelane/protocol/model/agents/agent-ids';
import type { Persona } from '@corvelane/protocol/model/agents/personas';
import { agentDisplayName, agentIdentity, personaById } from '../../../ui/agents/agent-identity.ts';
import { afterQuiet } from '../connection/reads.ts';
import type { Answer, Params } from '../contract.ts';
import type { Person } from '../person.ts';

export type Personas = ReturnType<typeof personas>['offers'];

/** The agents as every screen shows them. */
export function personas(client: EngineClient) {
  const listed = signal<Persona[]>([]);
  const shadowed = signal<string[]>([]);
  const byId = (id: string) => personaById(listed(), id);
  const refreshPersonas = async (): Promise<void> => {
    const answer = await client['agent.list']({});
    listed.set(answer.personas);
    shadowed.set(answer.shadowed);
  };

  return {
    offers: {
      personas: listed.asReadonly(),
      shadowedPersonas: shadowed.asReadonly(),
      activePersonas: computed(() => listed().filter(({ active }) => active !== false)),
      avatarFor: (id: string) => agentIdentity(id, listed()),
      agentName: (id: string) => agentDisplayName(byId(id)?.name, id),
      refreshPersonas,
    },
    hears: { 'tree.changed': afterQuiet('Reading the agents', refreshPersonas) },
    first: [refreshPersonas],
  } satisfies Concern<object>;
}

interface Lists extends Personas {
  refreshTree: () => Promise<void>;
  refreshTrash: () => Promise<void>;
  refreshRoutines: () => Promise<void>;
  deletePage: (path: string) => Promise<void>;
}

export function agents(client: EngineClient, { actor }: Person, lists: Lists) {
  const { refreshPersonas } = lists;
  const assistantSaves = signal(0);
  return {
    assistantSaves: assistantSaves.asReadonly(),
    agentLibrary: async () => (await client['agent.library']({})).agents,
    addLibraryAgent: async (entry: Params<'agent.library.add'>): Promise<string> => {
      const { path } = await client['agent.library.add'](entry);
      await refreshPersonas();
      await lists.refreshRoutines();
      await lists.refreshTree();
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
    updateAgent: async (agentId: string, patch: Params<'agent.update'>['patch']): Promise<void> => {
      await client['agent.update']({ agentId, patch });
      if (agentId === ASSISTANT_ID) assistantSaves.update((saves) => saves + 1);
      await refreshPersonas();
    },
    deleteAgent: async (agentId: string): Promise<void> => {
      const persona = personaById(lists.personas(), agentId);
      if (!persona) throw new Error(`unknown agent: ${agentId}`);
      await lists.deletePage(persona.path);
      await refreshPersonas();
    },

    assistantSettings: async () => (await client['assistant.settings']({})).settings,
    adoptAssistant: async (settings: Answer<'assistant.settings'>['settings']): Promise<void> => {
      if ((await client['assistant.adopt']({ settings })).changed) await refreshPersonas();
    },
    memoriesOf: async (agentId: string) => (await client['memory.list']({ agentId })).memories,
    forgetMemory: async (path: string): Promise<void> => {
      await client['memory.forget']({ path });
      await lists.refreshTrash();
    },
  };
}
