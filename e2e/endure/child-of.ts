import { execFileSync } from 'node:child_process';

/** The process that another has started, found by words of its command. */
export function childOf(pid: number, words: string): number {
  const [found] = execFileSync('pgrep', ['-f', '-P', String(pid), '--', words], { encoding: 'utf8' }).split('\n');
  return Number(found);
}
