import type { Persona } from '@corvelane/protocol';

export interface AgentIdentity {
  id: string;
  name: string;
  /** A name of the icon set in kebab case, as an agent's file gives it. */
  icon?: string | undefined;
  color?: string | undefined;
}

/** What the agent page's colour picker offers. */
export const AGENT_COLORS = [
  { name: 'Green', hex: '#1b7c47' },
  { name: 'Blue', hex: '#2563eb' },
  { name: 'Purple', hex: '#7c3aed' },
  { name: 'Pink', hex: '#db2777' },
  { name: 'Red', hex: '#dc2626' },
  { name: 'Orange', hex: '#ea580c' },
  { name: 'Yellow', hex: '#ca8a04' },
  { name: 'Teal', hex: '#0d9488' },
  { name: 'Gray', hex: '#4b5563' },
  { name: 'Cyan', hex: '#0891b2' },
] as const;

const isIdLike = (name: string) => /^(agt|prj|thr|run)_/.test(name);

export const personaById = (personas: readonly Persona[], id: string): Persona | undefined =>
  personas.find((persona) => persona.id === id);

/** Who an id stands for. An agent that is gone has its fallback name, never a raw id. */
export function agentIdentity(id: string, personas: readonly Persona[], fallbackName?: string): AgentIdentity {
  const persona = personaById(personas, id);
  if (persona) return { id, name: persona.name, icon: persona.icon, color: persona.color };
  const name = fallbackName ?? id;
  return { id, name: !name || isIdLike(name) ? 'a deleted agent' : name };
}

/** An agent's name at the start of a sentence. */
export function agentDisplayName(name: string | undefined, id: string): string {
  return !name || name === id || isIdLike(name) ? 'A deleted agent' : name;
}

/** The colour of an agent that has none of its own: always the same one for the same id. */
export function agentTint(text = ''): string {
  let hash = 0;
  for (const character of text) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) | 0;
  return `oklch(0.55 0.13 ${((hash % 360) + 360) % 360})`;
}
