/*
 * Builds the tool by which a model gets one skill's instructions, its folder in the sandbox and
 * the list of its files. It only looks up and answers; running the scripts is left to the bash
 * tool.
 */
import { z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import { relativeFiles } from '../bundle.ts';
import type { LoadedSkill } from '../loaded-skill.ts';
import { sandboxPathOf } from './places.ts';
import { skillIndex } from './texts.ts';

export const SKILL_TOOL_NAME = 'skill';

export function skillTool(skills: readonly LoadedSkill[]): Tool {
  // A skill answers to its name and its key, say "Counting" and "count". Where two skills share
  // one, the later wins.
  const known = new Map(skills.flatMap((skill) => [[skill.name, skill] as const, [skill.key, skill] as const]));
  const names = skills.map(({ name }) => name).join(', ') || 'none';
  return tool({
    description: `Load a skill's instructions to learn how to use it. You may load several skills, with one call each. \
Treat the instructions that come back as authoritative.

${skillIndex(skills)}

Run a loaded skill's scripts from the skill's folder with the bash tool.`,
    inputSchema: z.object({ skillName: z.string().describe('The name of the skill to load') }),
    execute({ skillName }) {
      const skill = known.get(skillName);
      // A miss is an answer, not a throw, and tells the model which names it can load.
      if (!skill) return { success: false, error: `Skill "${skillName}" not found. Available skills: ${names}` };
      const { key, name, description, body: instructions } = skill;
      return {
        success: true,
        skill: { name, description, path: sandboxPathOf(key) },
        instructions,
        files: relativeFiles(skill),
      };
    },
  });
}
