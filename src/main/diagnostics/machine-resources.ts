/*
 * Takes a snapshot of the machine and of the application's own processes. The process list is read
 * with a filter on pid and command line, engines that this process did not start are dropped, and
 * the command line then gives each row its name and kind. Memory in use comes from the `os`
 * totals, except on macOS, where it is worked out from the page counts of `vm_stat`.
 */
import { execFile } from 'node:child_process';
import { freemem, loadavg, availableParallelism, totalmem } from 'node:os';
import { promisify } from 'node:util';
import type { MachineResources } from '@corvelane/shared/bridge/system';
import type { ProcessList, SystemProcess } from './process-list.ts';

type AppProcess = MachineResources['processes'][number];

const ENGINE = 'corvelane-engine';
/** What the browser calls its processes, and what they do for the person. */
const BROWSER_KINDS: Readonly<Record<string, Pick<AppProcess, 'name' | 'kind'>>> = {
  renderer: { name: 'Window', kind: 'app' },
  'gpu-process': { name: 'GPU', kind: 'app' },
  zygote: { name: 'Zygote', kind: 'helper' },
};

/** What the application's processes and the machine are using now. */
export async function machineResources(processes: ProcessList, profileFolder: string): Promise<MachineResources> {
  const isOurs = (pid: number, command: string): boolean =>
    pid === process.pid || command.includes(ENGINE) || command.includes(`--user-data-dir=${profileFolder}`);
  const [running, usedBytes] = await Promise.all([processes.read(isOurs), usedMemory()]);
  return {
    host: {
      cores: availableParallelism(),
      totalBytes: totalmem(),
      usedBytes,
      load1: process.platform === 'win32' ? null : (loadavg()[0] ?? 0),
    },
    processes: running
      .filter(({ parent, command }) => parent === process.pid || !command.includes(ENGINE)) // another launch's
      .map(({ pid, command, cpu, memoryBytes }) => ({ pid, ...roleOf({ pid, command }), cpu, memoryBytes })),
  };
}

export function roleOf({ pid, command }: Pick<SystemProcess, 'pid' | 'command'>): Pick<AppProcess, 'name' | 'kind'> {
  if (pid === process.pid) return { name: 'Main', kind: 'app' };
  if (command.includes(ENGINE)) return { name: 'Engine', kind: 'engine' };
  const option = (name: string): string | undefined => new RegExp(` --${name}=(\\S+)`).exec(command)?.[1];
  const type = option('type') ?? 'browser';
  // With `--type=utility --utility-sub-type=network.mojom.NetworkService` the type is not in the
  // table, so the last part, `NetworkService`, becomes the name. Without either option the name is
  // `Browser`.
  return BROWSER_KINDS[type] ?? { name: option('utility-sub-type')?.split('.').at(-1) ?? 'Browser', kind: 'helper' };
}

async function usedMemory(): Promise<number> {
  // Holds the bytes in use, total less free, and also serves as the fallback when `vm_stat` gives
  // nothing usable.
  const free = totalmem() - freemem();
  if (process.platform !== 'darwin') return free;
  // What this system calls free leaves out what it would give back at once.
  const pages = await promisify(execFile)('vm_stat').catch(() => ({ stdout: '' }));
  return Math.min(usedBytesFromVmStat(pages.stdout) ?? free, totalmem());
}

export function usedBytesFromVmStat(output: string): number | null {
  // Without a match this is `Number(undefined)`, so NaN, which fails the `pageSize > 0` test
  // below.
  const pageSize = Number(/page size of (\d+) bytes/.exec(output)?.[1]);
  const pages = (label: string): number => Number(new RegExp(`^${label}:\\s+(\\d+)\\.`, 'm').exec(output)?.[1]);
  // With pages of 16384 bytes and counts of 1000, 100, 300 and 200 this is 1400 pages, or 22937600
  // bytes. One missing label makes the sum NaN and the answer null.
  const used =
    pages('Anonymous pages') -
    pages('Pages purgeable') +
    pages('Pages wired down') +
    pages('Pages occupied by compressor');
  return pageSize > 0 && Number.isFinite(used) ? Math.max(0, used * pageSize) : null;
}
