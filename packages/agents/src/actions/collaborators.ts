// Who may hand work to whom.
import type { Persona } from '@corvelane/protocol';

/** Agents name each other by id or by name. */
export const agentNamed = (personas: readonly Persona[], agent: string): Persona | undefined =>
  personas.find(({ id, name }) => id === agent || name === agent);

export const hasCollaborators = ({ collaborators = [] }: Pick<Persona, 'collaborators'>): boolean =>
  collaborators.length > 0;

export const mayDispatchTo = (
  { id, collaborators = [] }: Pick<Persona, 'id' | 'collaborators'>,
  target: Pick<Persona, 'id'>,
): boolean => target.id === id || collaborators.includes(target.id);

/** A text without white space around it, or nothing when none is left. */
export const presentTime = (time: string | undefined): string | undefined => time?.trim() || undefined;

export const isTime = (text: string): boolean => !Number.isNaN(Date.parse(text));
