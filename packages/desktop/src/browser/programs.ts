/*
 * Looks programs up along a PATH, names before folders, and treats any failed file check as
 * absence.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export function findProgram(names: readonly string[], path = process.env['PATH']): string | undefined {
  const folders = (path ?? '').split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isProgram);
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders can pass the X_OK check too, so the kind is checked as well.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
