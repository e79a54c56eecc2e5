import type * as Files from 'node:fs/promises';
import { createRequire, syncBuiltinESMExports } from 'node:module';

const files = createRequire(import.meta.url)('node:fs/promises') as typeof Files;
const { rename, open } = files;

/** Everything that this process writes, up to the moment at which it is to die. After that nothing reaches the disk. */
export const dyingDisk = {
  /** How many writes are still to come through. */
  left: Infinity,
  written: 0,

  /** Named imports of the file functions follow these. */
  install(): void {
    const write = (): void => {
      if (this.left <= 0) throw new Error('the process is dead');
      this.left -= 1;
      this.written += 1;
    };
    files.rename = async (from, to) => {
      write();
      await rename(from, to);
    };
    files.open = async (path, flags, mode) => {
      // What is written beside its place counts when it takes that place.
      if (flags === 'a') write();
      else if (this.left <= 0 && flags !== 'r') throw new Error('the process is dead');
      return open(path, flags, mode);
    };
    syncBuiltinESMExports();
  },
  uninstall(): void {
    Object.assign(files, { rename, open });
    syncBuiltinESMExports();
  },
};
