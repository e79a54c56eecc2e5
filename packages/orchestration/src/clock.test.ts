/*
 * Runs a script in a child process that sees its own /etc, moves that from Berlin to Tokyo while
 * the process lives, and compares the next nine o'clock before and after `noticeTimeZone`. Where
 * `unshare` may not be used, the test is skipped.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';

// In a view of the file system of its own, the process may move from one place to another.
const mayMove = spawnSync('unshare', ['-m', 'true']).status === 0;

const SCRIPT = `
  import { rmSync, symlinkSync } from 'node:fs';
  const { noticeTimeZone } = await import('${import.meta.dirname}/clock.ts');
  const { nextCronRun } = await import('@corvelane/protocol/util/cron');
  const nine = () => console.log(nextCronRun('0 9 * * *', new Date('2026-03-02T00:30:00Z')).toISOString());
  nine();
  rmSync('/etc/localtime');
  symlinkSync('/usr/share/zoneinfo/Asia/Tokyo', '/etc/localtime');
  noticeTimeZone();
  nine();`;

test.skipIf(!mayMove)('nine o’clock is that of the place where the computer is by now', () => {
  // The temporary directory covers /etc in this mount namespace only, so the script replaces a
  // link there and not the computer's own.
  const move =
    'd=$(mktemp -d) && ln -s /usr/share/zoneinfo/Europe/Berlin $d/localtime && mount --bind $d /etc && "$0" "$@"';
  // With TZ set, `noticeTimeZone` would return at once and the zone would stay.
  const { TZ: _, ...env } = process.env;
  const node = [process.execPath, '--input-type=module', '-e', SCRIPT];
  const { stdout, stderr } = spawnSync('unshare', ['-m', 'sh', '-c', move, ...node], {
    cwd: import.meta.dirname,
    env,
    encoding: 'utf8',
  });
  // Berlin is at 01:30 then, so nine is still to come that day, at 08:00 UTC. Tokyo is at 09:30,
  // so it is nine on the next day, midnight UTC.
  expect(stdout.trim().split('\n'), stderr).toEqual(['2026-03-02T08:00:00.000Z', '2026-03-03T00:00:00.000Z']);
});
