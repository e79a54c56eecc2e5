import { gt, satisfies } from 'semver';

/** Three numbers, and whatever the vendor adds to them, such as the system that a build is for. */
const EXACT_VERSION = /^(\d+)\.(\d+)\.(\d+)(?:[-+][\w.-]+(?:\+[\w.-]+)*)?$/;

export const isExactVersion = (version: string): boolean => EXACT_VERSION.test(version);

/** The three numbers alone; null for a range or a tag. */
export function releaseVersion(version: string): string | null {
  const [, ...numbers] = EXACT_VERSION.exec(version) ?? [];
  return numbers.length > 0 ? numbers.map(Number).join('.') : null;
}

export function isNewerRelease(offered: string, installed: string): boolean {
  const [newer, older] = [releaseVersion(offered), releaseVersion(installed)];
  return newer !== null && older !== null && gt(newer, older);
}

export function isSupportedProgramVersion(version: string, testedRange: string): boolean {
  const release = releaseVersion(version);
  return release !== null && satisfies(release, testedRange);
}
