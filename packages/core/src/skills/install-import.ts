/*
 * Reads single files of a preview for display, and copies chosen skills out of it through a writer
 * that the caller passes in. Both go by the file lists made when the source was looked through,
 * and read the bytes from the skill's folder only now. A fetched preview must therefore not be
 * discarded before they are done.
 */
import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isPagePath, isSkillKey, SKILLS_DIR } from '@corvelane/protocol';
import { readFrontmatter, unsafeBundlePathReason } from '@corvelane/storage';
import type { SkillImportPreview } from './preview-import.ts';

/** The text of a previewed file, a page's without its frontmatter; nothing for a file that is no text. */
export async function readImportFile(
  { skills }: SkillImportPreview,
  key: string,
  file: string,
): Promise<string | null> {
  // Two skills may share a key, so the file must match as well: the first skill that has both is
  // read.
  const skill = skills.find((found) => found.key === key && found.files.includes(file));
  if (!skill) throw new Error(`The preview holds no file ${file} for ${key}.`);
  const bytes = await readFile(join(skill.dir, file));
  if (!isUtf8(bytes)) return null;
  const text = bytes.toString('utf8');
  return isPagePath(file) ? bodyOf(text) : text;
}

/**
 * Frontmatter that cannot be parsed is no reason to show nothing: the whole text is returned
 * instead.
 */
function bodyOf(markdown: string): string {
  try {
    return readFrontmatter(markdown).content;
  } catch {
    return markdown;
  }
}

type WriteFile = (path: string, bytes: Uint8Array) => Promise<void>;

/** Copies the chosen skills into the workspace. Other files of a skill that is already there stay. */
export async function installImport(
  { skills }: SkillImportPreview,
  keys: readonly string[],
  write: WriteFile,
): Promise<{ installed: string[]; skipped: string[] }> {
  const installed: string[] = [];
  const skipped: string[] = [];
  // Goes in the order of the preview, not of `keys`, so among skills with the same key the
  // earliest found wins.
  for (const { key, files, dir } of skills.filter((skill) => keys.includes(skill.key))) {
    const problem = installed.includes(key) ? 'duplicate key' : isSkillKey(key) ? null : 'not a usable skill key';
    if (problem) {
      skipped.push(`${key}: ${problem}`);
      continue;
    }
    for (const file of files) {
      const unfit = unsafeBundlePathReason(file);
      // Only this file is left out. The rest of the skill is still written, and its key still ends
      // up in `installed`.
      if (unfit) skipped.push(`${key}/${file}: ${unfit}`);
      else await write(`${SKILLS_DIR}/${key}/${file}`, await readFile(join(dir, file)));
    }
    installed.push(key);
  }
  return { installed, skipped };
}
