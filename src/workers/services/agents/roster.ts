/*
 * Changes how agents are set up and passes requests about their memory on to the client. An
 * ordinary agent is a Markdown page, changed through updatePage, while the assistant lives in the
 * workspace settings and goes through setUpAssistant. Both paths apply the change to the state as
 * it is at the time of writing, not to a copy read earlier. Agent ids are checked by personaById
 * first.
 */
import { parsePersona, updatePersonaMarkdown, type AgentPatch } from '@corvelane/agents/personas/pages';
import { changeSettings, loadSettings } from '@corvelane/core/workspace/settings';
import type { AssistantSettings, EngineHandlers } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Persona } from '@corvelane/protocol/model/agents/personas';
import { typedOver } from '@corvelane/protocol/util/typed-over';
import type { Workspace } from '../../workspace/workspace.ts';
import { personaById } from './find-persona.ts';

/** Who the agents are, and how they are set up. */
export function rosterHandlers(workspace: Workspace) {
  const { engine, client } = workspace;
  const assistantSettings = async () => (await loadSettings(engine.root)).agents.assistant;

  return {
    'agent.update': async ({ agentId, patch, began }) => {
      const persona = await personaById(workspace, agentId);
      if (agentId !== ASSISTANT_ID) return { persona: await updatePage(workspace, persona, patch, began) };
      await setUpAssistant(workspace, (settings) => patched(settings, patch));
      // Looked up again, because the persona above was read before the settings changed.
      return { persona: await personaById(workspace, ASSISTANT_ID) };
    },
    'assistant.settings': async () => ({ settings: await assistantSettings() }),
    'assistant.adopt': async ({ settings }) => {
      // Compared as JSON text, so the order of the keys counts. Equal settings are not written,
      // and no event goes out.
      const changed = JSON.stringify(await assistantSettings()) !== JSON.stringify(settings);
      if (changed) await setUpAssistant(workspace, () => settings);
      return { changed };
    },
    'memory.list': async ({ agentId }) =>
      client['memory.list']({ agentId: (await personaById(workspace, agentId)).id }),
    'memory.forget': client['memory.forget'],
  } satisfies Partial<EngineHandlers>;
}

async function updatePage(
  workspace: Workspace,
  { id, path, routine }: Persona,
  patch: AgentPatch,
  began: AgentPatch | undefined,
): Promise<Persona> {
  const { engine, person, registrations } = workspace;
  // Filled in by change below, so it may be read only once pageChange has resolved.
  let updated!: Persona;
  const change = (markdown: string): string => {
    const now = parsePersona(path, markdown);
    // Without began, or when the page as it stands is no valid agent, the patch is applied as it
    // came.
    const text = updatePersonaMarkdown(markdown, began && now ? patchOver(began, patch, now) : patch);
    const persona = parsePersona(path, text);
    // Looked at before it is written: the agent would be gone otherwise.
    if (!persona) throw new Error(`persona became invalid after update: ${id}`);
    updated = persona;
    return text;
  };
  await engine.pageChange(path, change, person);
  // Otherwise the cloud would go on starting it, and no screen would tell.
  if (isRecurring(routine) && !isRecurring(updated.routine)) {
    // Only after the page is written, and only on the step from recurring to not: a routine that
    // loses its schedule but keeps an entry in "on" stays registered.
    await registrations.letGo({ kind: 'routine', subjectId: id });
  }
  return updated;
}

/**
 * An empty "on" list counts as no trigger.
 */
const isRecurring = (routine: Persona['routine']): boolean => Boolean(routine?.schedule || routine?.on?.length);

/** The patch as it would be, had the person begun with the agent as it is now. */
const patchOver = (began: AgentPatch, patch: AgentPatch, now: Persona): AgentPatch =>
  Object.fromEntries(
    (Object.keys(patch) as (keyof AgentPatch)[]).map((field) => [
      field,
      typedOver<unknown>(began[field], patch[field], now[field]),
    ]),
  );

/**
 * The change gets the settings as changeSettings hands them over. The event follows the write, so
 * listeners who read again find the new state.
 */
async function setUpAssistant(
  { engine }: Workspace,
  change: (settings: AssistantSettings) => AssistantSettings,
): Promise<void> {
  await changeSettings(engine.root, ({ agents }) => ({ agents: { assistant: change(agents.assistant) } }));
  engine.events.emit({ type: 'tree.changed' });
}

const LIMITS = ['budgetUsd', 'monthlyBudgetUsd', 'maxSteps', 'timeoutMinutes'] as const;

/** Of an agent's settings the assistant has only these. Null brings the application's own limit back. */
function patched(settings: AssistantSettings, patch: AgentPatch): AssistantSettings {
  // The defaults apply only to fields the patch leaves out, so those keep their present value.
  const { model = settings.model, trusted = settings.trusted, memory } = patch;
  const next: AssistantSettings = { ...settings, model, trusted };
  for (const limit of LIMITS) {
    const value = patch[limit];
    // Null removes the key and undefined leaves it alone: { maxSteps: 40 } patched with {
    // maxSteps: null, budgetUsd: 2 } becomes { budgetUsd: 2 }.
    if (value === null) delete next[limit];
    else if (value !== undefined) next[limit] = value;
  }
  // Memory is on unless stored as false, so turning it on removes the key. A patch that does not
  // mention it changes nothing.
  if (memory === true) delete next.memory;
  else if (memory === false) next.memory = false;
  return next;
}
