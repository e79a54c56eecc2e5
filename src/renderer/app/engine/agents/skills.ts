import { signal } from '@angular/core';
import type { EngineClient, Skill } from '@corvelane/protocol';
import { shownInOrder } from '../connection/reads.ts';

export function skills(client: EngineClient) {
  const listed = signal<Skill[]>([]);
  const refreshSkills = shownInOrder(
    () => client['skill.list']({}),
    (answer) => listed.set(answer.skills),
  );
  return {
    skills: listed.asReadonly(),
    refreshSkills,
  };
}
