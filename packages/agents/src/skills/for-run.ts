// Which skills a new run gets: its agent's, those that the prompt names with a slash, and built-in ones by their own rules.
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { toolFamilyOn, type Persona } from '@corvelane/protocol/model/agents/personas';
import { ARTIFACTS_SKILL, GUIDE_SKILL, isBuiltInSkillKey } from './built-in/index.ts';
import type { LoadedSkill } from './loaded-skill.ts';

/** A slash within a word or an address invokes nothing. */
const INVOCATIONS = /(?<=^|[\s(["'])\/([a-z0-9][a-z0-9-]*)/gi;

export function invokedSkillKeys(prompt: string, skills: readonly LoadedSkill[]): string[] {
  const named = Array.from(prompt.matchAll(INVOCATIONS), ([, key = '']) => key.toLowerCase());
  return [...new Set(named)].filter((key) => skills.some((skill) => skill.key === key));
}

export function skillsForRun(persona: Persona, prompt: string, skills: readonly LoadedSkill[]): LoadedSkill[] {
  const wanted = new Set([...persona.skills, ...invokedSkillKeys(prompt, skills)]);
  const buildsArtifacts = toolFamilyOn(persona, 'write') && toolFamilyOn(persona, 'artifacts');
  return [
    ...skills.filter(({ key }) => wanted.has(key) && !isBuiltInSkillKey(key)),
    ...(buildsArtifacts ? [ARTIFACTS_SKILL] : []),
    ...(persona.id === ASSISTANT_ID ? [GUIDE_SKILL] : []),
  ];
}
