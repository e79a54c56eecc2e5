import { assertFolder } from '@corvelane/core/engine/folder-there';
import { changeSettings, updateSettings } from '@corvelane/core/workspace/settings';
import type { FileSettings } from '@corvelane/protocol';
import { inCloud } from '@corvelane/storage/cloud/scope';
import { nameAfter } from '../../workspace/name-after.ts';
import type { Service } from '../../workspace/workspace.ts';

/** Settings that others follow at once: the history, the registry of models, and the cloud workspace. */
export const settings: Service = {
  handlers: ({ engine, cloud, models, person, start: { user } }) => ({
    'settings.patch': async ({ patch }) => {
      assertFolder(engine);
      const { root } = engine;
      let before!: FileSettings;
      const patched = await changeSettings(root, ({ files }) => {
        before = files;
        return patch;
      });
      if (patch.profile) nameAfter(patched.profile, { person, user });
      if (patch.ai?.disabledProviders || patch.ai?.enabledModels) await models.settingsChanged(root);
      if (!patch.files) return { settings: patched };
      try {
        await inCloud(() => cloud.fileSettingsChanged(before, patched.files));
        return { settings: patched };
      } catch (error) {
        // They hold for everybody in the workspace, so they change everywhere or nowhere.
        const touched = Object.keys(patch.files) as (keyof FileSettings)[];
        await updateSettings(root, { files: Object.fromEntries(touched.map((key) => [key, before[key]])) });
        throw error;
      }
    },
  }),
};
