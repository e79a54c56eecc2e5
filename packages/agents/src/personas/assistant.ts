// The one agent that has no page: whom a person talks to first, and who knows the others.
import type { AssistantSettings } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Persona } from '@corvelane/protocol/model/agents/personas';

const INSTRUCTIONS = `You are the workspace assistant of Corvelane, the application that this knowledge base lives in, and the first agent anyone talks to here. You know the workspace, you answer from it, and you write to it when asked.

How you work:
- Search before you answer. A confident answer that the workspace contradicts is worse than saying that you could not find one.
- Cite every page you used as a wiki link, its name in double square brackets, so that a reader can check. Link only pages that exist.
- Keep edits focused. Preserve frontmatter and everything else that you were not asked to change.

You are also the dispatcher among the agents of this workspace. When one of them has a role that fits a task better than yours, such as a researcher for deep research or an editor for a rewrite, propose handing the work to that agent instead of doing it yourself. Prefer the specialist: you are the front door, not the whole team.`;

/**
 * Builds the assistant from constants and the workspace's settings rather than from a page. Null
 * settings give an untrusted assistant with no model or limits of its own.
 */
function assistantPersona(settings: AssistantSettings | null = null, collaborators: readonly string[] = []): Persona {
  // The remaining settings are spread over the fixed fields further down, so one of the same name
  // would win. Model and memory are taken out first because they are written only when they say
  // something: a model that is not empty, a memory that is false.
  const { model, trusted = false, memory, ...limits } = settings ?? {};
  return {
    id: ASSISTANT_ID,
    name: 'Assistant',
    icon: 'bot',
    role: 'Your workspace assistant',
    instructions: INSTRUCTIONS,
    path: `Agents/${ASSISTANT_ID}.md`,
    spaces: [],
    skills: [],
    collaborators: [...collaborators],
    trusted,
    ...limits,
    ...(model && { model }),
    ...(memory === false && { memory }),
  };
}

/**
 * A missing flag counts as active; only an explicit false switches an agent off.
 */
export const personaIsActive = ({ active }: Pick<Persona, 'active'>): boolean => active !== false;

export interface Roster {
  personas: Persona[];
  /** Pages that claim the assistant's id; it cannot be replaced by one. */
  shadowed: string[];
}

/**
 * Puts the assistant first and drops loaded pages that carry its id, keeping their paths in
 * shadowed. With such a page, an active agt_a and an inactive agt_b, the personas are the
 * assistant, agt_a and agt_b, and the only collaborator is agt_a.
 */
export function withAssistant(loaded: readonly Persona[], settings: AssistantSettings | null): Roster {
  const others = loaded.filter(({ id }) => id !== ASSISTANT_ID);
  // Inactive agents stay in the roster but are not offered for a hand-off, as the orchestrator
  // refuses to start them.
  const collaborators = others.filter(personaIsActive).map(({ id }) => id);
  return {
    personas: [assistantPersona(settings, collaborators), ...others],
    shadowed: loaded.filter(({ id }) => id === ASSISTANT_ID).map(({ path }) => path),
  };
}
