/*
 * Gives the model a tool whose result names one Settings page for the person and says that nothing
 * has changed.
 */
import { z } from '@corvelane/protocol';
import {
  SETTINGS_SECTIONS,
  settingsSectionLabel,
  SettingsSectionId,
  SHOW_SETTINGS_TOOL,
  type ShownSettings,
} from '@corvelane/protocol/model/settings/settings-sections';
import { tool, type ToolSet } from 'ai';

/**
 * Goes into the description of the input, so the model sees each id it may send beside its label.
 */
const pages = SETTINGS_SECTIONS.map(({ id, label }) => `${id} (${label})`).join(', ');

export const settingsTools = (): ToolSet => ({
  [SHOW_SETTINGS_TOOL]: tool({
    description:
      "Show the person a card that opens one page of the application's Settings. You cannot change a setting: the " +
      "person does, on that page. Call this when the answer to the person's question is a setting, then say in one " +
      'sentence what to change there.',
    inputSchema: z.object({ section: SettingsSectionId.describe(`the page to open: ${pages}`) }),
    // Nothing is saved or opened here; the chosen section only travels back in the result.
    execute: ({ section }): ShownSettings => ({
      status: 'shown',
      section,
      message: `The person sees a card that opens Settings → ${settingsSectionLabel(section)}. Nothing has changed.`,
    }),
  }),
});
