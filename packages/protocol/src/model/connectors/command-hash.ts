import { sha256Hex } from '../../util/digest.ts';

/** What consent to start a local program is remembered under. Stored records hold it, so its form must never change. */
export function stdioCommandHash(
  command: string,
  args: readonly string[] = [],
  env: Readonly<Record<string, string>> = {},
): string {
  const byName = Object.entries(env).sort(([a], [b]) => (a < b ? -1 : 1));
  return sha256Hex(JSON.stringify({ command, args, env: byName }));
}
