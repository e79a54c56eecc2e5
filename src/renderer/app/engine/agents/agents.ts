import { computed, signal } from '@angular/core';
import { type EngineClient, isAgentPath } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Persona } from '@corvelane/protocol/model/agents/personas';
import { agentDisplayName, agentIdentity, personaById } from '../../../ui/agents/agent-identity.ts';
import { afterQuiet, shownInOrder } from '../connection/reads.ts';
import type { Answer, Params } from '../contract.ts';

export type Personas = ReturnType<typeof personas>['offers'];

/** The agents as every screen shows them. */
export function personas(client: EngineClient) {
  const listed = signal<Persona[]>([]);
  const shadowed = signal<string[]>([]);
  const byId = (id: string) => personaById(listed(), id);
  const refreshPersonas = shownInOrder(
    () => client['agent.list']({}),
    (answer) => {
      listed.set(answer.personas);
      shadowed.set(answer.shadowed);
    },
  );
  const reread = afterQuiet('Reading the agents', refreshPersonas);

  return {
    offers: {
      personas: listed.asReadonly(),
      shadowedPersonas: shadowed.asReadonly(),
      activePersonas: computed(() => listed().filter(({ active }) => active !== false)),
      avatarFor: (id: string) => agentIdentity(id, listed()),
      agentName: (id: string) => agentDisplayName(byId(id)?.name, id),
      refreshPersonas,
    },
    hears: {
      'tree.changed': reread,
      // Another program may write on the page of an agent.
      'page.changed': ({ path }) => {
        if (isAgentPath(path)) reread();
      },
    },
    first: [refreshPersonas],
  } satisfies Concern<object>;
}

export function agents(client: EngineClient, refreshPersonas: () => Promise<void>) {
  const assistantSaves = signal(0);
  return {
    assistantSaves: assistantSaves.asReadonly(),
    updateAgent: async (
      agentId: string,
      patch: Params<'agent.update'>['patch'],
      began?: Params<'agent.update'>['began'],
    ): Promise<void> => {
      await client['agent.update']({ agentId, patch, began });
      if (agentId === ASSISTANT_ID) assistantSaves.update((saves) => saves + 1);
      await refreshPersonas();
    },
    assistantSettings: async () => (await client['assistant.settings']({})).settings,
    adoptAssistant: async (settings: Answer<'assistant.settings'>['settings']): Promise<void> => {
      if ((await client['assistant.adopt']({ settings })).changed) await refreshPersonas();
    },
  };
}
