import { readFileSync, writeFileSync } from 'node:fs';
import { adoptLoginPath } from './login-path.ts';

export interface ProgramPath {
  /** From then on this process and what it starts find the person's programs. */
  readonly known: Promise<void>;
  /** What the shell says now, where that is not what it said before the last start; else null. */
  readonly changed: Promise<string | null>;
}

/**
 * Asking a login shell takes as long as the shell takes to start, which people notice. So its last answer counts until
 * the next one is there.
 */
export function rememberedPath(file: string, adopt = adoptLoginPath): ProgramPath {
  const asked = adopt(); // first, since shells add to the path that they are given
  const before = read(file);
  if (before) process.env['PATH'] = before;
  const answered = asked.then(() => {
    const now = process.env['PATH'] ?? '';
    if (now === before) return null;
    write(file, now);
    return now;
  });
  return { known: before ? Promise.resolve() : answered.then(() => {}), changed: answered };
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return ''; // the first start
  }
}

function write(file: string, path: string): void {
  try {
    writeFileSync(file, path);
  } catch (error) {
    console.warn('the PATH could not be remembered', error);
  }
}
