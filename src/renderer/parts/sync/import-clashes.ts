import {
  folderName,
  type ImportChoice,
  isAgentPath,
  isIntegrationPath,
  skillFolderKey,
  type UploadPreview,
} from '@corvelane/protocol';
import { pageBasename } from '@corvelane/protocol/util/names';

type Held = UploadPreview['alsoHeld'][number];

/** Something of this device whose name the account has given as well. */
interface ImportClash {
  path: string;
  label: string;
  /** What the account has there. */
  what: string;
  icon: string;
  /** The name that this device's own gets when both are kept. */
  keepBothAs: string | null;
}

/** Memory comes along unseen; anything else that is new, or that both have, is for the person to see. */
export function nothingToReview({ pages, memories, canvases, files, alsoHeld }: UploadPreview): boolean {
  return pages - memories + canvases + files === 0 && alsoHeld.every(({ folder }) => folder);
}

/** A skill is one whole, however many files it has. Other folders are simply joined. */
export function importClashes({ alsoHeld }: Pick<UploadPreview, 'alsoHeld'>): ImportClash[] {
  const skills = alsoHeld.filter(({ path, folder }) => folder && skillFolderKey(path) !== undefined);
  const isInSkill = ({ path }: Held): boolean => skills.some((skill) => path.startsWith(`${skill.path}/`));
  return alsoHeld.filter((held) => !isInSkill(held)).flatMap((held) => clashOf(held) ?? []);
}

function clashOf({ path, folder, suggestion }: Held): ImportClash | null {
  const key = skillFolderKey(path);
  if (folder) {
    if (key === undefined) return null;
    return { path, label: key, what: 'a skill', icon: 'lucideSparkles', keepBothAs: `${key}-2` };
  }
  const page = { path, label: pageBasename(path), keepBothAs: suggestion ? pageBasename(suggestion) : null };
  if (isAgentPath(path)) return { ...page, what: 'an agent', icon: 'lucideUsers' };
  if (isIntegrationPath(path)) return { ...page, what: 'a connector', icon: 'lucideBlocks' };
  return { path, label: folderName(path), what: 'a file', icon: 'lucideFile', keepBothAs: suggestion ?? null };
}

export const choiceLabels = ({ keepBothAs }: ImportClash): { value: ImportChoice['choice']; label: string }[] => [
  { value: 'keep_both', label: keepBothAs === null ? 'Keep both' : `Keep both, as ${keepBothAs}` },
  { value: 'use_account', label: 'Use the cloud version' },
  { value: 'replace', label: 'Use the local version' },
];
