import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject, textField } from '@corvelane/protocol/util/objects';

export const PALE_BACKGROUND = '#f7f7f6';
const DARK_BACKGROUND = '#181818';

/** The colour of the workspace's theme, for everything that the page has not painted yet. */
export async function startupBackground(
  workspace: string | null,
  systemIsDark: () => Promise<boolean>,
): Promise<string> {
  const theme = workspace && (await storedTheme(workspace));
  const dark = theme === 'dark' || (theme === 'system' && (await systemIsDark()));
  return dark ? DARK_BACKGROUND : PALE_BACKGROUND;
}

/** Read by itself, since the settings as a whole take longer to load than the window has time. */
async function storedTheme(workspace: string): Promise<string | undefined> {
  try {
    const settings: unknown = JSON.parse(await readFile(join(workspace, '.corvelane/settings.json'), 'utf8'));
    return isObject(settings) ? textField(settings['ui'], 'theme') : undefined;
  } catch {
    return undefined; // a new workspace has none; the engine deals with a broken one
  }
}
