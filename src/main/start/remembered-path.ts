import { readFileSync, writeFileSync } from 'node:fs';
import { readLoginPath } from './login-path.ts';

export interface ProgramPath {
  /** From then on this process and what it starts find the person's programs. */
  readonly known: Promise<void>;
  /** Takes over what the login shell says now, and answers it where that is not what counted until then; else null. */
  renew(): Promise<string | null>;
}

/**
 * A login shell starts dozens of programs, which people notice even where nothing waits for it. So its last answer
 * counts until it is asked again, and a start asks only where there is none.
 */
export function rememberedPath(file: string, ask = readLoginPath): ProgramPath {
  const given = process.env['PATH'] ?? ''; // shells add to the path that they are given
  const takeAnswer = async (): Promise<string> => {
    const now = (await ask(given)) ?? given;
    process.env['PATH'] = now;
    write(file, now);
    return now;
  };
  const before = read(file);
  if (!before) return { known: takeAnswer().then(() => {}), renew: () => Promise.resolve(null) };
  process.env['PATH'] = before;
  return { known: Promise.resolve(), renew: () => takeAnswer().then((now) => (now === before ? null : now)) };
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
