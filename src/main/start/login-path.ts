import { spawn } from 'node:child_process';
import { userInfo } from 'node:os';
import { stripVTControlCharacters } from 'node:util';

/** Shells greet their people, so the value stands between two of these. */
const MARK = '_corvelane_path_';

/**
 * What the person's login shell makes of a PATH, so that the programs started from here are found as in a terminal.
 * Null from a shell that fails, or asks something and waits.
 */
export async function readLoginPath(
  given: string,
  shell = userInfo().shell,
  patienceMs = 5_000,
): Promise<string | null> {
  if (process.platform === 'win32' || !shell) return null;
  try {
    return stripVTControlCharacters(await pathOf(shell, given, patienceMs)).trim() || null;
  } catch (error) {
    console.warn('the login shell PATH could not be read', error);
    return null;
  }
}

async function pathOf(shell: string, given: string, patienceMs: number): Promise<string> {
  // In a session of its own, since an interactive shell would take the terminal away from whoever started this.
  const child = spawn(shell, ['-ilc', `echo ${MARK}; printenv PATH; echo ${MARK}`], {
    detached: true,
    env: { ...process.env, PATH: given },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  child.on('error', () => {}); // its output ends with nothing said
  const late = setTimeout(() => {
    endGroup(child.pid);
    child.stdout.destroy(); // what the shell has started may still hold the other end
  }, patienceMs);
  let said = '';
  try {
    for await (const text of child.stdout.setEncoding('utf8')) {
      said += text;
      const [, path, after] = said.split(MARK);
      if (path !== undefined && after !== undefined) return path;
    }
  } finally {
    clearTimeout(late);
  }
  throw new Error('the shell did not tell it in time');
}

function endGroup(pid: number | undefined): void {
  if (pid === undefined) return;
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // It ended by itself just now.
  }
}
