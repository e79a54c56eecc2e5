import { signal } from '@angular/core';
import type { EngineClient, Skill } from '@corvelane/protocol';

export function skills(client: EngineClient) {
  const listed = signal<Skill[]>([]);
  const refreshSkills = async (): Promise<void> => listed.set((await client['skill.list']({})).skills);
  return {
    skills: listed.asReadonly(),
    refreshSkills,
  };
}
