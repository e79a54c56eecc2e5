import { statSync } from 'node:fs';

/** What tells a file or folder from any other, also when that has the same name; null where nothing stands. */
export function whichFile(place: string): string | null {
  const found = statSync(place, { bigint: true, throwIfNoEntry: false });
  return found ? `${found.dev}:${found.ino}:${found.birthtimeNs}` : null;
}
