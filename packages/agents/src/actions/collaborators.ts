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
