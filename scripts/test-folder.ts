import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Gives a run of the tests a temporary folder of its own, so that nothing of what they make stays behind. */
export const setup = () => {
  // A short name: sockets stand in it, whose paths may have 100 characters.
  const folder = mkdtempSync(join(tmpdir(), 'tests-'));
  // Some tests do things as another user, who has to get through.
  chmodSync(folder, 0o711);
  process.env['TMPDIR'] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
};
