import { loadSettings, updateSettings } from '@corvelane/core/workspace/settings';
import { reasonOf } from '@corvelane/storage/reason-of';

/** Gives a new workspace the person's profile and language, from the latest one that has them. */
export async function adoptPersonalSettings(target: string, recent: readonly string[]): Promise<boolean> {
  try {
    if ((await loadSettings(target)).profile.name) return false;
    for (const folder of recent) {
      if (folder === target) continue;
      // oxlint-disable-next-line no-await-in-loop -- the first that has a name ends it
      const settings = await loadSettings(folder).catch(() => null);
      if (!settings?.profile.name) continue;
      await updateSettings(target, { profile: settings.profile, ui: { language: settings.ui.language } });
      return true;
    }
  } catch (error) {
    // The workspace opens without them just as well.
    console.warn(`${target} did not get the person's profile: ${reasonOf(error)}`);
  }
  return false;
}
