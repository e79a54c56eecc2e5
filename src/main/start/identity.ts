import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The folder that holds the application: its sources, models and servers. */
export const APP_FOLDER = join(import.meta.dirname, '../../..');

interface Manifest {
  version?: string;
  /** Set in builds that are handed out. */
  packaged?: boolean;
}
const manifest = JSON.parse(readFileSync(join(APP_FOLDER, 'package.json'), 'utf8')) as Manifest;

export const appVersion = manifest.version ?? '0.0.0';
export const isPackaged = manifest.packaged ?? false;

export const appDisplayName = (packaged: boolean): string => (packaged ? 'Corvelane' : 'Corvelane Dev');

/** Runs the application itself and the local programs that it starts. */
export const nodeRuntimePath = process.execPath;
