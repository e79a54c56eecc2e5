/*
 * Settles which package registry to use, reduced to its origin. The environment variable is read
 * on each call and goes first; npm's answer is kept as a shared promise, so callers who ask
 * together wait for one run.
 */
import { homedir } from 'node:os';
import { findOnPath } from '../process/find-on-path.ts';
import { runProcess } from '../process/process.ts';

const NPM_TIMEOUT_MS = 10_000;

let found: Promise<string> | undefined;

/** The registry that vendors' programs come from: the one that is set, else the one that npm uses on this computer. */
export async function registryOrigin(): Promise<string> {
  const set = process.env['CORVELANE_PACKAGE_REGISTRY'];
  if (set) return new URL(set).origin;
  found ??= askNpm();
  try {
    return await found;
  } catch (error) {
    // A failure is forgotten, so that the next call asks npm again instead of repeating the old
    // error.
    found = undefined;
    throw error;
  }
}

async function askNpm(): Promise<string> {
  const npm = findOnPath('npm');
  if (!npm) throw new Error('No package registry is set, and there is no npm to ask for one');
  const env = Object.fromEntries(['PATH', 'HOME'].map((name) => [name, process.env[name] ?? '']));
  const start = { file: npm, args: ['config', 'get', 'registry'], env, cwd: homedir() };
  const { exitCode, stdout, stderr } = await runProcess(start, { timeoutMs: NPM_TIMEOUT_MS });
  if (exitCode !== 0) throw new Error(`npm does not say which registry it uses: ${stderr}`);
  return new URL(stdout.trim()).origin;
}
