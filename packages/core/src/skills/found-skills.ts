// A skill in a folder from outside: its page "SKILL.md" has a name and a description.
import { readFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { SKILL_FILE_NAME, skillKeyFrom, textField } from '@corvelane/protocol';
import { filesUnder, readFrontmatter } from '@corvelane/storage';

export interface PreviewedSkill {
  /** What it will be called in the workspace. */
  readonly key: string;
  readonly name: string;
  readonly description: string;
  /** All of its files, by their paths within its folder. */
  readonly files: readonly string[];
  /** Where its folder is on this computer. */
  readonly dir: string;
}

/** Nothing for a folder that holds no usable skill. A temporary folder's own name means nothing. */
export async function describeSkill(dir: string, anonymous: boolean): Promise<PreviewedSkill | null> {
  const page = await readPage(join(dir, SKILL_FILE_NAME));
  const [name, description] = [textField(page, 'name'), textField(page, 'description')];
  if (!name || !description) return null;
  const key = skillKeyFrom(anonymous ? '' : basename(dir)) || skillKeyFrom(name);
  if (!key) return null;
  const files = (await filesUnder(dir)).map((file) => relative(dir, file).replaceAll(sep, '/'));
  return { key, name, description, files: files.toSorted(), dir };
}

async function readPage(path: string): Promise<object | null> {
  try {
    return readFrontmatter(await readFile(path, 'utf8')).data;
  } catch {
    return null;
  }
}
