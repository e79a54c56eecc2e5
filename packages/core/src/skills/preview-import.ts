/*
 * Fetches a source of skills and describes the usable ones without installing any. openSource does
 * the opening and calls back twice: `unpack` turns downloaded bytes into a folder, and `find`
 * looks through that folder for skills. The preview keeps what openSource returned, because
 * discardImport needs it to clear up.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { SKILL_FILE_NAME, skillKeyFrom } from '@corvelane/protocol';
import {
  closeSource,
  extract,
  foldersWith,
  openSource,
  removeTempDir,
  TEMP_PREFIX,
  type OpenSource,
} from '@corvelane/storage';
import { describeSkill, type PreviewedSkill } from './found-skills.ts';

/** A source of skills, fetched and looked through, of which nothing is installed yet. */
export interface SkillImportPreview extends OpenSource {
  readonly skills: readonly PreviewedSkill[];
}

const SUPPORTED = 'GitHub, GitLab, skills.sh, a direct SKILL.md or archive URL, and local:/path.';

export async function previewImport(text: string): Promise<SkillImportPreview> {
  const { found, ...opened } = await openSource(text, {
    supported: SUPPORTED,
    unpack: async (bytes, address) =>
      isArchive(address, bytes) ? extract(bytes, address) : singlePage(address, bytes),
    async find(folder, { skillFilter }, { root, temp }) {
      const skills: PreviewedSkill[] = [];
      for await (const dir of foldersWith(SKILL_FILE_NAME, folder)) {
        // The root of a temporary folder has a made-up name, so its skill is named after its page.
        // Folders below it keep their own names.
        const skill = await describeSkill(dir, temp && dir === root);
        if (skill && passes(skill, skillFilter)) skills.push(skill);
      }
      if (skills.length === 0) throw new Error('No SKILL.md with a name and a description was found there.');
      return skills;
    },
  });
  return { ...opened, skills: found };
}

export const discardImport = closeSource;

function passes({ key, name, dir }: PreviewedSkill, wanted: string | undefined): boolean {
  if (wanted === undefined) return true;
  // Cuts after the last slash of either kind. With neither, both searches give -1 and the whole
  // string is kept.
  const folder = dir.slice(Math.max(dir.lastIndexOf('/'), dir.lastIndexOf('\\')) + 1);
  const same = (text: string): boolean => text.toLowerCase() === wanted.toLowerCase();
  return key === skillKeyFrom(wanted) || same(name) || same(folder);
}

/**
 * The ending is tested on the path alone, so "/a.zip?x=1" still counts. Failing that, the first
 * two bytes decide: "PK" for zip, 1f 8b for gzip. A plain tar is known by its ending only.
 */
const isArchive = (address: string, [first, second]: Uint8Array): boolean =>
  /\.(?:zip|tar\.gz|tgz|tar)$/i.test(pathOf(address)) ||
  (first === 0x50 && second === 0x4b) ||
  (first === 0x1f && second === 0x8b);

async function singlePage(address: string, bytes: Uint8Array): Promise<string> {
  const root = await mkdtemp(join(tmpdir(), TEMP_PREFIX));
  try {
    // The page gets a folder of its own inside the temporary root, since describeSkill takes the
    // key from a folder's name but ignores the root's.
    const folder = join(root, downloadedFolderName(address));
    await mkdir(folder);
    await writeFile(join(folder, SKILL_FILE_NAME), bytes);
    return root;
  } catch (error) {
    // No caller has learned of this folder yet, so it has to be removed here.
    await removeTempDir(root);
    throw error;
  }
}

/** A page has no folder to be named after, but its address does. */
function downloadedFolderName(address: string): string {
  // "/tidy-notes/SKILL.md" gives "tidy-notes", and "/tool.md" loses its ending and gives "tool".
  // An address that yields no key falls back to "skill".
  const names = pathOf(address)
    .split('/')
    .filter((name) => name && name !== SKILL_FILE_NAME);
  const last = names.at(-1) ?? '';
  return skillKeyFrom(last.slice(0, last.length - extname(last).length)) || 'skill';
}

const pathOf = (address: string): string => URL.parse(address)?.pathname ?? '';
