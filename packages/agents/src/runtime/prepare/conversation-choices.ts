// What a conversation keeps: its first run settles the skills, and the person's switches hold until changed.
import type { ThreadMeta } from '@corvelane/protocol';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';

/** What the agent got since, or the person names in a message, joins those that the conversation has. */
export function skillsOfRun(
  { skills = [], availableSkills = skills }: Pick<AgentTurnParams, 'skills' | 'availableSkills'>,
  settledKeys: readonly string[] | undefined,
  withBuiltInSkills: (skills: readonly LoadedSkill[]) => readonly LoadedSkill[],
): readonly LoadedSkill[] {
  if (!settledKeys) return skills;
  const keys = new Set([...settledKeys, ...skills.map(({ key }) => key)]);
  return withBuiltInSkills(availableSkills).filter(({ key }) => keys.has(key));
}

export interface Switches {
  readonly connectorsOff: readonly string[];
  readonly webOff: boolean;
  /** Absent: no folder limit. */
  readonly scopeFolders: readonly string[] | undefined;
}

export const switchesOfRun = (params: AgentTurnParams, meta: ThreadMeta | null): Switches => ({
  connectorsOff: params.connectorsOff ?? meta?.connectorsOff ?? [],
  webOff: params.webOff ?? meta?.webOff ?? false,
  scopeFolders: (params.scopeFolders === undefined ? meta?.scopeFolders : params.scopeFolders) ?? undefined,
});
