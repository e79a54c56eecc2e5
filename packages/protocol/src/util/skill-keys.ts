// A skill's key is also the name of its folder.
import { WINDOWS_RESERVED } from './names.ts';

/** A key made from a display name; empty when the name has no plain letter or digit. */
export const skillKeyFrom = (name: string): string =>
  name
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .join('-');

/** Why a key cannot be one, in a sentence for the person. */
export function skillKeyProblem(key: string): string | undefined {
  if (!key) return 'The key needs at least one letter or digit.';
  if (!/^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(key)) {
    return 'A key is lowercase letters and digits, joined by single dashes.';
  }
  if (WINDOWS_RESERVED.test(key)) return `“${key}” is a reserved name on Windows, and the workspace syncs there.`;
  return undefined;
}

export const isSkillKey = (key: string): boolean => skillKeyProblem(key) === undefined;
