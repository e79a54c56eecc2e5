import { loadSettings, updateSettings } from '@corvelane/core/workspace/settings';
import type { FileSettings } from '@corvelane/protocol';
import type { HandlerFamily } from '../workspace.ts';

/** Settings that others follow at once: the history, the registry of models, and the cloud workspace. */
export const settingsFamily: HandlerFamily = ({ engine, sync, models, settings: { user } }) => ({
  'settings.patch': async ({ patch }) => {
    const { root } = engine;
    const before = patch.files && (await loadSettings(root)).files;
    const settings = await updateSettings(root, patch);
    if (patch.profile) engine.namePerson(settings.profile.name.trim() || user.displayName);
    if (patch.ai?.disabledProviders || patch.ai?.enabledModels) await models.settingsChanged(root);
    if (!before) return { settings };
    try {
      await sync.fileSettingsChanged(before, settings.files);
      return { settings };
    } catch (error) {
      // They hold for everybody in the workspace, so they change everywhere or nowhere.
      const touched = Object.keys(patch.files ?? {}) as (keyof FileSettings)[];
      await updateSettings(root, { files: Object.fromEntries(touched.map((key) => [key, before[key]])) });
      throw error;
    }
  },
});
