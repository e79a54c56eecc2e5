import { execFileSync } from 'node:child_process';
import { closeSync, mkdtempSync, openSync, rmdirSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorCode } from '@corvelane/protocol';

export interface SmallDisk {
  readonly folder: string;
  fill(): void;
  makeRoom(): void;
  setReadOnly(path: string): void;
  setWritable(path: string): void;
  remove(): void;
}

/** A disk of its own, which only somebody with the right to mount can have; nobody else gets one. */
export function mountSmallDisk(megabytes: number): SmallDisk | null {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-disk-'));
  const filler = join(folder, 'filler');
  const run = (program: string, ...args: string[]): unknown => execFileSync(program, args, { stdio: 'ignore' });
  try {
    run('mount', '-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', folder);
  } catch {
    rmdirSync(folder);
    return null;
  }
  return {
    folder,
    fill() {
      const file = openSync(filler, 'w');
      try {
        for (;;) writeSync(file, Buffer.alloc(4096));
      } catch (error) {
        if (errorCode(error) !== 'ENOSPC') throw error;
      } finally {
        closeSync(file);
      }
    },
    makeRoom: () => rmSync(filler),
    setReadOnly(path) {
      run('mount', '--bind', join(folder, path), join(folder, path));
      run('mount', '-o', 'remount,bind,ro', join(folder, path));
    },
    setWritable(path) {
      // Somebody may have a file open there at this moment, who would keep it from being unmounted.
      run('mount', '-o', 'remount,bind,rw', join(folder, path));
      run('umount', '--lazy', join(folder, path));
    },
    remove() {
      run('umount', '--lazy', folder);
      rmdirSync(folder);
    },
  };
}
