import { spawn } from 'node:child_process';
import { userInfo } from 'node:os';
import { stripVTControlCharacters } from 'node:util';

const PATIENCE_MS = 5_000;
/** Shells greet their people, so the value stands between two of these. */
const MARK = '_corvelane_path_';

/**
 * Makes the PATH of the person's login shell this process's own, so that the programs started from here are found as in
 * a terminal. A shell that fails, or asks something and waits, leaves it as it is.
 */
export async function adoptLoginPath(shell = userInfo().shell): Promise<void> {
  if (process.platform === 'win32' || !shell) return;
  try {
    const path = stripVTControlCharacters(await pathOf(shell)).trim();
    if (path) process.env['PATH'] = path;
  } catch (error) {
    console.warn('the login shell PATH could not be read', error);
  }
}

function pathOf(shell: string): Promise<string> {
  return new Promise((resolve, reject) => {
    // In a session of its own, since an interactive shell would take the terminal away from whoever started this.
    const child = spawn(shell, ['-ilc', `echo ${MARK}; printenv PATH; echo ${MARK}`], {
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const end = (error: Error): void => {
      endGroup(child.pid);
      child.stdout.destroy();
      reject(error);
    };
    const late = setTimeout(() => end(new Error('the shell did not answer in time')), PATIENCE_MS);
    let said = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      said += text;
      const [, path, after] = said.split(MARK);
      if (path === undefined || after === undefined) return;
      clearTimeout(late);
      resolve(path);
    });
    child.on('error', (error) => {
      clearTimeout(late);
      reject(error);
    });
    child.on('close', () => {
      clearTimeout(late);
      reject(new Error('the shell did not tell it'));
    });
  });
}

function endGroup(pid: number | undefined): void {
  if (pid === undefined) return;
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // It ended by itself just now.
  }
}
