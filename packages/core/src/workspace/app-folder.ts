import { join } from 'node:path';

/** The hidden folder beside a workspace's content: its identity, settings, databases and working folders. */
export const APP_DIR = '.corvelane';
export const PLUGINS_FOLDER = 'plugins';
export const PLUGIN_DATA_FOLDER = 'plugin-data';
export const THEMES_FOLDER = 'themes';
export const SHADOW_FOLDER = 'shadow';
export const INSTALLS_FILE = 'installs.json';

export const APP_FOLDERS = [SHADOW_FOLDER, PLUGINS_FOLDER, PLUGIN_DATA_FOLDER, THEMES_FOLDER] as const;

export function appFolder(root: string, name: string): string {
  return join(root, APP_DIR, name);
}
