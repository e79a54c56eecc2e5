import type { Skill } from '@corvelane/protocol';

/** A skill with its instructions. */
export interface LoadedSkill extends Skill {
  body: string;
}
