// What becomes of work that one agent hands to another.
import type { AgentAction, Persona } from '@corvelane/protocol';
import { agentNamed } from './collaborators.ts';
import { presentTime } from './times.ts';
import { computeWarnings } from './warnings.ts';

const MAX_TITLE_CHARS = 120;

export interface TaskToCreate {
  readonly title: string;
  /** The id of the agent that does it. */
  readonly agent: string;
  readonly prompt: string;
  readonly readOnly?: true;
  readonly at?: string;
  readonly schedule?: string;
}

/** Fails with the reason when the agent may not hand this on, which may have been proposed long ago. */
export function taskOf(action: AgentAction, personas: readonly Persona[], dispatcherId: string): TaskToCreate {
  const dispatcher = personas.find(({ id }) => id === dispatcherId);
  const warnings = computeWarnings(action, { dispatcher, personas, ancestorIds: [], spawnDepth: 0 });
  const refusal = warnings.find(({ severity }) => severity === 'hard');
  if (refusal) throw new Error(refusal.message);
  const [at, schedule] = [presentTime(action.at), presentTime(action.schedule)];
  return {
    title: action.title.slice(0, MAX_TITLE_CHARS),
    agent: agentNamed(personas, action.agent)!.id,
    prompt: action.prompt,
    ...(action.readOnly && { readOnly: true }),
    ...(at && { at }),
    ...(schedule && { schedule }),
  };
}
