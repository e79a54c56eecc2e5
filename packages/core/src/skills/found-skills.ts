// Finds the skills in a folder from outside: every folder with a page "SKILL.md" that has a name and a description.
import { readdir, readFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { SKILL_FILE_NAME, skillKeyFrom, textField } from '@corvelane/protocol';
import { filesUnder, MAX_DEPTH, readFrontmatter, SKIP_DIRS } from '@corvelane/storage';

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

/** Within a skill there are no others. */
export async function* skillFolders(folder: string, depth = 0): AsyncGenerator<string, void> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (entries.some(({ name }) => name === SKILL_FILE_NAME)) {
    yield folder;
    return;
  }
  if (depth > MAX_DEPTH) return;
  for (const entry of entries.toSorted(byName)) {
    if (entry.isDirectory() && !SKIP_DIRS.has(entry.name)) yield* skillFolders(join(folder, entry.name), depth + 1);
  }
}

const byName = (a: { name: string }, b: { name: string }): number => (a.name < b.name ? -1 : 1);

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
