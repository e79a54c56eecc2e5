import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const build = (...what: string[]) => promisify(execFile)(process.execPath, ['scripts/build-renderer.ts', ...what]);

/**
 * Builds the window and the gallery of its kit, where their sources are newer. Before all tests, since those that run
 * at once would build into the same folder.
 */
export const setup = () => Promise.all([build(), build('gallery')]).then(() => undefined);
