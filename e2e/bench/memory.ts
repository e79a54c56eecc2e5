/*
 * Starts the application on the large workspace, lets it settle, and lists the memory of each of
 * its processes and their sum. The processes are found by their descent from the application's
 * own, which other benchmarks use as well. Memory shared between processes is counted once for
 * each of them, so the sum can exceed what is really taken.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ProcessList, type SystemProcess } from '../../src/main/diagnostics/process-list.ts';
import { openApp, type RunningApp } from '../running-app.ts';
import { writeLargeWorkspace } from './large-workspace.ts';

/** What each process of the application holds a while after its start on the large workspace, the largest first. */
export async function measureMemory(): Promise<string[]> {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-memory-'));
  writeLargeWorkspace(join(folder, 'Acme'));
  const app = await openApp({ folder });
  try {
    const processes = await settledProcesses(app);
    return [
      ...processes.map(({ command, memoryBytes }) => `${mb(memoryBytes)} ${nameOf(command)}`),
      `${mb(together(processes))} together, what they share counted for each`,
    ];
  } finally {
    await app.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The processes of an application a while after its start, the largest first. */
export async function settledProcesses(app: RunningApp): Promise<SystemProcess[]> {
  await pause(5000);
  const all = await new ProcessList().read(() => true);
  const parents = new Map(all.map(({ pid, parent }) => [pid, parent]));
  // Climbs from parent to parent until it meets the application, which counts as its own, or runs
  // out of known parents.
  const isOurs = (pid: number | undefined): boolean => pid === app.pid || (!!pid && isOurs(parents.get(pid)));
  return all.filter(({ pid }) => isOurs(pid)).toSorted((a, b) => b.memoryBytes - a.memoryBytes);
}

export const together = (processes: readonly SystemProcess[]): number =>
  processes.reduce((sum, { memoryBytes }) => sum + memoryBytes, 0);

/**
 * Padded to eight characters so that the numbers line up: 123456789 bytes give "  123 MB".
 */
export const mb = (bytes: number): string => `${Math.round(bytes / 1e6)} MB`.padStart(8);

function nameOf(command: string): string {
  // The sub-type is looked for first, because a utility process of the browser carries a plain
  // "--type=utility" too, which says less.
  const kind = /--utility-sub-type=(\S+)/.exec(command)?.[1] ?? /--type=(\S+)/.exec(command)?.[1];
  if (kind) return `browser: ${kind}`;
  if (command.includes('src/main/main.')) return 'shell';
  return command.includes('remote-debugging-pipe') ? 'browser' : command.split(' ').slice(0, 2).join(' ');
}
