// Whoever is killed can end nobody any more. So a small process waits for our end, and then ends the programs that are left.
import { spawn } from 'node:child_process';
import type { Writable } from 'node:stream';

/** Hears which groups of processes have begun and are over. Its input ends with us, whatever ended us. */
const WAITS = `
left=' '
while read -r change group; do
  case $change in
    begun) left="$left$group " ;;
    over) left="\${left%% $group *} \${left#* $group }" ;;
  esac
done
for group in $left; do kill -s TERM -- "-$group"; done
sleep 2
for group in $left; do kill -s KILL -- "-$group"; done
`;

/** There the system itself ends the processes that we started, together with us. */
const onWindows = process.platform === 'win32';
const groups = new Set<number>();
let tell: Writable | null = null;

function waiting(): Writable {
  const waiter = spawn('/bin/sh', ['-c', WAITS], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
  waiter.on('error', (error) => console.warn('programs would outlive a crash', error));
  waiter.on('exit', (_code, signal) => signal && waitAgain()); // one that gave up by itself would only do so again
  waiter.unref();
  const { stdin } = waiter;
  stdin.on('error', () => undefined); // somebody ended it
  (stdin as Writable & { unref?: () => void }).unref?.();
  return stdin;
}

/** Somebody killed the process that waited. The next one hears of all that is still running. */
function waitAgain(): void {
  tell = null;
  for (const leader of groups) endAfterUs(leader);
}

/** Ends the group of processes that this one leads, should we be gone before it is over. */
export function endAfterUs(leader: number | undefined): void {
  if (onWindows || leader === undefined) return;
  groups.add(leader);
  (tell ??= waiting()).write(`begun ${leader}\n`);
}

export function isOver(leader: number | undefined): void {
  if (leader !== undefined && groups.delete(leader)) tell?.write(`over ${leader}\n`);
}
