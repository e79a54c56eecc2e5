import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

export interface SystemProcess {
  pid: number;
  parent: number;
  /** Its whole command line. */
  command: string;
  /** Of one processor, in percent. */
  cpu: number;
  memoryBytes: number;
}

type Wanted = (pid: number, command: string) => boolean;

/** Lists running programs again and again, so that it can tell what each has used since the last time. */
export class ProcessList {
  #last = new Map<number, { at: number; cpuMs: number }>();

  async read(wanted: Wanted): Promise<SystemProcess[]> {
    return process.platform === 'linux' ? this.#fromProc(wanted) : fromPs(wanted);
  }

  async #fromProc(wanted: Wanted): Promise<SystemProcess[]> {
    const pids = (await readdir('/proc')).map(Number).filter(Number.isInteger);
    const found = await Promise.all(pids.map((pid) => this.#process(pid, wanted)));
    const running = found.filter((each) => each !== null);
    this.#last = new Map(running.map(({ pid, at, cpuMs }) => [pid, { at, cpuMs }]));
    return running.map(({ at: _at, cpuMs: _cpuMs, ...row }) => row);
  }

  /** Null for others, and for one that ended just now. */
  async #process(pid: number, wanted: Wanted) {
    const file = (name: string): Promise<string> => readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '');
    const command = (await file('cmdline')).replaceAll('\0', ' ').trim();
    if (!wanted(pid, command)) return null;
    const [stat, status] = await Promise.all([file('stat'), file('status')]);
    // After the name, which may hold anything: the times in user and system mode, in hundredths of a second.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const now = { at: performance.now(), cpuMs: (Number(fields[11]) + Number(fields[12])) * 10 };
    if (!Number.isFinite(now.cpuMs)) return null;
    const last = this.#last.get(pid) ?? now;
    const cpu = now.at > last.at ? ((now.cpuMs - last.cpuMs) / (now.at - last.at)) * 100 : 0;
    const memoryBytes = Number(/^VmRSS:\s*(\d+)/m.exec(status)?.[1] ?? 0) * 1024;
    return { pid, parent: Number(fields[1]), command, cpu, memoryBytes, ...now };
  }
}

/** Answers nothing where there is no such program. */
async function fromPs(wanted: Wanted): Promise<SystemProcess[]> {
  const table = await promisify(execFile)('ps', ['-Awwo', 'pid=,ppid=,pcpu=,rss=,command='], {
    maxBuffer: 2 ** 25,
  }).catch(() => ({ stdout: '' }));
  return table.stdout.split('\n').flatMap((line) => {
    const [, pid, parent, cpu, kib, command = ''] = /^\s*(\d+)\s+(\d+)\s+([\d.]+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
    const memoryBytes = Number(kib) * 1024;
    const row = { pid: Number(pid), parent: Number(parent), command, cpu: Number(cpu), memoryBytes };
    return pid && wanted(row.pid, command) ? row : [];
  });
}
