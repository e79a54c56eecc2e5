import {
  childPathOf,
  DefinitionScope,
  parentPathOf,
  type Persona,
  record,
  safeFileName,
  scopeOfPath,
  z,
} from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { PersonaTools, TOOL_FAMILIES, toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { ConnectorGrantMode } from '@corvelane/protocol/model/vocabulary';
import { EventSubscription } from '@corvelane/protocol/model/work/events';
import type { AgentDraft } from '@corvelane/protocol/model/threads/offers';
import type { Params } from '../../app/engine/contract.ts';

type AgentPatch = Params<'agent.update'>['patch'];

const texts = z.array(z.string());

/** An agent as somebody writes it. */
export const AgentForm = record({
  name: z.string(),
  role: z.string(),
  icon: z.string().nullable(),
  color: z.string().nullable(),
  active: z.boolean(),
  trusted: z.boolean(),
  memory: z.boolean(),
  tools: PersonaTools,
  /** Empty: the workspace's default. */
  model: z.string(),
  spaces: texts,
  /** Numbers as they were typed. */
  budgetUsd: z.string(),
  monthlyBudgetUsd: z.string(),
  maxSteps: z.string(),
  timeoutMinutes: z.string(),
  instructions: z.string(),
  skills: texts,
  collaborators: texts,
  connectors: z.record(z.string(), ConnectorGrantMode),
  /** Whether its routine runs, which is no matter of its page. */
  worksAlone: z.boolean(),
  /** A cron expression, or empty. */
  schedule: z.string(),
  events: z.array(EventSubscription),
  /** Where a new one goes; one that exists is moved at once. */
  scope: DefinitionScope,
});
export type AgentForm = z.infer<typeof AgentForm>;
export const AgentEdits = AgentForm.partial();
export type AgentEdits = Partial<AgentForm>;

export const toolsOf = (holder: { tools?: PersonaTools | undefined }): PersonaTools =>
  Object.fromEntries(TOOL_FAMILIES.map((family) => [family, toolFamilyOn(holder, family)]));

export const BLANK_AGENT: AgentForm = {
  name: '',
  role: '',
  icon: null,
  color: null,
  active: true,
  trusted: false,
  memory: true,
  tools: toolsOf({}),
  model: '',
  spaces: [],
  budgetUsd: '',
  monthlyBudgetUsd: '',
  maxSteps: '',
  timeoutMinutes: '',
  instructions: '',
  skills: [],
  collaborators: [],
  connectors: {},
  worksAlone: false,
  schedule: '',
  events: [],
  scope: 'workspace',
};

export const formOf = (persona: Persona, worksAlone: boolean): AgentForm => ({
  name: persona.name,
  role: persona.role ?? '',
  icon: persona.icon ?? null,
  color: persona.color ?? null,
  active: persona.active !== false,
  trusted: persona.trusted,
  memory: persona.memory !== false,
  tools: toolsOf(persona),
  model: persona.model ?? '',
  spaces: persona.spaces,
  budgetUsd: String(persona.budgetUsd ?? ''),
  monthlyBudgetUsd: String(persona.monthlyBudgetUsd ?? ''),
  maxSteps: String(persona.maxSteps ?? ''),
  timeoutMinutes: String(persona.timeoutMinutes ?? ''),
  instructions: persona.instructions,
  skills: persona.skills,
  collaborators: persona.collaborators ?? [],
  connectors: persona.connectors ?? {},
  worksAlone,
  schedule: persona.routine?.schedule ?? '',
  events: persona.routine?.on ?? [],
  scope: scopeOfPath(persona.path) ?? BLANK_AGENT.scope,
});

/** What another agent suggests, as changes that are not saved yet. */
export function editsOf(draft: AgentDraft): AgentEdits {
  const { existing: _, tools, routine, ...fields } = draft;
  return {
    ...fields,
    ...(tools && { tools: toolsOf({ tools }) }),
    ...(routine && { worksAlone: true, schedule: routine.schedule ?? '', events: routine.on ?? [] }),
  };
}

const changesRoutine = (edits: AgentEdits): boolean => 'schedule' in edits || 'events' in edits;
/** Also a routine that only now has something to start it needs to be told whether it runs. */
export const switchesRoutine = (edits: AgentEdits): boolean => 'worksAlone' in edits || changesRoutine(edits);

/** What of the agent's page the changes concern; the rest stays as others may have it by now. */
export function patchOf(form: AgentForm, edits: AgentEdits): AgentPatch {
  const { schedule, events } = form;
  const patch = {
    role: form.role.trim(),
    icon: form.icon,
    color: form.color,
    active: form.active,
    trusted: form.trusted,
    memory: form.memory,
    tools: form.tools,
    model: form.model.trim(),
    spaces: form.spaces,
    budgetUsd: positive(form.budgetUsd),
    monthlyBudgetUsd: positive(form.monthlyBudgetUsd),
    maxSteps: whole(form.maxSteps),
    timeoutMinutes: whole(form.timeoutMinutes),
    instructions: form.instructions,
    skills: form.skills,
    collaborators: form.collaborators,
    connectors: form.connectors,
    routine: hasTrigger(form) ? { ...(schedule && { schedule }), ...(events.length && { on: events }) } : null,
  } satisfies AgentPatch;
  const isChanged = (field: string): boolean => field in edits || (field === 'routine' && changesRoutine(edits));
  return Object.fromEntries(Object.entries(patch).filter(([field]) => isChanged(field)));
}

export const hasTrigger = ({ schedule, events }: Pick<AgentForm, 'schedule' | 'events'>): boolean =>
  schedule !== '' || events.length > 0;

/** Null, where no sensible number was typed, brings back the application's own limit. */
function positive(text: string): number | null {
  const number = Number.parseFloat(text);
  return number > 0 && number < Infinity ? number : null;
}
function whole(text: string): number | null {
  const number = positive(text);
  return number === null ? null : Math.max(1, Math.round(number));
}

export const nameTakenSentence = (name: string): string =>
  `An agent named ${safeFileName(name.trim())} already exists.`;

/** Only agents that are shared with the same people need different names. */
export function agentNameProblem(
  { name, scope }: Pick<AgentForm, 'name' | 'scope'>,
  id: string,
  personas: readonly Persona[],
): string | null {
  if (id === ASSISTANT_ID) return null;
  let wanted: string;
  try {
    wanted = safeFileName(name.trim()).toLowerCase();
  } catch {
    return 'An agent needs a name.';
  }
  const isTaken = personas.some(
    (other) => other.id !== id && scopeOfPath(other.path) === scope && other.name.toLowerCase() === wanted,
  );
  return isTaken ? nameTakenSentence(name) : null;
}

/** Where its page belongs once it has the name; it stays in its folder. */
export function pathFor({ path, name: current }: Persona, name: string): string {
  const wanted = name.trim();
  return wanted === '' || wanted === current ? path : childPathOf(parentPathOf(path), `${safeFileName(wanted)}.md`);
}
