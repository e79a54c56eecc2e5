import { setTimeout as pause } from 'node:timers/promises';
import { awakeMs } from './pages/awake.ts';

const REST_MS = 25_000;

/** What is still wrong after a while; a machine that is busy may take long. */
export async function lastOf(look: () => Promise<string[]>): Promise<string[]> {
  for (const latest = awakeMs() + REST_MS; ; await pause(100)) {
    const faults = await look();
    if (faults.length === 0 || awakeMs() > latest) return faults;
  }
}
