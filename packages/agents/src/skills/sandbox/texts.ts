// What models are told about skills.
import type { LoadedSkill } from '../loaded-skill.ts';
import type { SkillMount } from '../skill-mount.ts';
import { mountPathOf, sandboxPathOf } from './places.ts';

type Told = Pick<LoadedSkill, 'key' | 'name' | 'description'>;
type Mounted = Pick<SkillMount, 'name' | 'pluginId' | 'writable'>;

/**
 * JSON.stringify quotes the name and escapes any quote inside it. No skills give an empty string,
 * on which skillIndex falls back to its own line.
 */
const describeSkills = (skills: readonly Told[]): string =>
  skills.map(({ name, description }) => `  - skill(${JSON.stringify(name)}): ${description}`).join('\n');

export const skillIndex = (skills: readonly Told[]): string =>
  `Available skills:\n${describeSkills(skills) || '  (no skills found)'}`;

/**
 * Empty without skills, even if there are mounts, so a caller can pass mounts without checking for
 * skills first.
 */
export function skillDirectoriesBlock(skills: readonly Told[], mounts: readonly Mounted[] = []): string {
  if (skills.length === 0) return '';
  // Folders go by key but are described by name: key count and name Counting give
  // "/workspace/skills/count/ - Counting: " and the description.
  const folders = skills.map(({ key, name, description }) => `  ${sandboxPathOf(key)}/ - ${name}: ${description}`);
  const block = `SKILL DIRECTORIES:
Skills are at these paths:
${folders.join('\n')}

1. Call the skill tool for the skill's instructions.
2. Run the scripts from the skill's folder with bash.
3. There is no mktemp. Write scratch files directly under /tmp/<name>.`;
  return mounts.length > 0 ? `${block}\n\n${mountBlock(mounts)}` : block;
}

function mountBlock(mounts: readonly Mounted[]): string {
  const folders = mounts.map(({ name, pluginId, writable }) => {
    return `  ${mountPathOf(name)}/ - the ${name} scope of ${pluginId}, ${writable ? 'read and write' : 'read only'}`;
  });
  // <scope> stays in the text as written, for the model to replace with one of the folder names
  // listed above it.
  const reading = `MOUNTED WORKSPACE:
${folders.join('\n')}
Workspace files keep their own paths inside the mount:
${mountPathOf('<scope>')}/Projects/plan.md is the page "Projects/plan.md".
To read a file that is large, or that a script works on,
use bash on the mount rather than read_file.`;
  // One writable mount is enough to bring in the rules on writing, and the folder lines say which
  // mounts they apply to. If all are read only, the model is not told of writing back.
  if (!mounts.some(({ writable }) => writable)) return reading;
  return `${reading}
A file that you write or change under a read-and-write mount goes to the workspace when the command ends,
under the same review as write_file.
No file can be deleted or moved to another name through a mount.`;
}

/** For skills that the person typed as "/<key>"; empty for none. */
export function invocationLine(skills: readonly Told[]): string {
  if (skills.length === 0) return '';
  // The key is what the person typed, and the name is what the model is to pass to the skill tool,
  // which accepts either.
  const parts = skills.map(({ key, name }) => `/${key} — load skill ${JSON.stringify(name)}`);
  const what = skills.length > 1 ? 'they say' : 'it says';
  return `The user invoked ${parts.join(', ')} with the skill tool and follow what ${what}.`;
}

/** For agent programs that bring a system prompt of their own. */
export function skillsPromptBlock(skills: readonly Told[]): string {
  if (skills.length === 0) return '';
  return `## Skills
${describeSkills(skills)}

Load one with the skill tool by its name; its instructions come back with the files it ships, and bash runs its scripts.`;
}
