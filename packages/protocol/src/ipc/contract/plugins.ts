import { InstallSource, PluginInstallSource, ThemeInstallSource } from '../../model/plugins/install-sources.ts';
import { PluginEditorBreakage, PluginEditorContribution } from '../../model/plugins/plugin-editor.ts';
import { PluginExportArgs } from '../../model/plugins/plugin-grants.ts';
import { PluginContributionId, PluginFolderName } from '../../model/plugins/plugin-ids.ts';
import { PluginSpendSummary } from '../../model/plugins/plugin-spend.ts';
import { PluginRow } from '../../model/plugins/plugins.ts';
import { record, z } from '../../util/schema.ts';
import { PluginImportEntry } from '../import-entries.ts';
import { method } from '../rpc.ts';
import { StoredState } from './artifacts.ts';
import { Bytes, Filled, Nothing, Texts } from './fields.ts';

const byFolder = record({ id: Filled });
const plugin = record({ pluginId: Filled });
const view = record({ pluginId: PluginFolderName, viewId: PluginContributionId });
const Value = record({ value: z.unknown() });

export const installMethods = {
  'installs.list': method(
    Nothing,
    record({ plugins: z.array(PluginInstallSource), themes: z.array(ThemeInstallSource) }),
  ),
  /** The folder that a source on this computer names, and whether it is there. */
  'installs.localFolder': method(
    record({ source: InstallSource }),
    record({ folder: z.string().nullable(), exists: z.boolean() }),
  ),
};

export const pluginMethods = {
  'plugins.list': method(Nothing, record({ plugins: z.array(PluginRow) })),
  'plugin.importPreview': method(
    record({ source: Filled }),
    record({ id: z.string(), entries: z.array(PluginImportEntry), error: z.string().optional() }),
  ),
  /** Installs plugins of a preview, which can be used once. */
  'plugin.import': method(record({ id: Filled, pluginIds: Texts.min(1) }), record({ count: z.number() })),
  'plugins.remove': method(byFolder.extend({ deleteData: z.boolean() }), Nothing),
  'plugins.hasData': method(byFolder, record({ hasData: z.boolean() })),
  'plugin.fileRead': method(record({ pluginId: PluginFolderName, path: Filled }), record({ bytes: Bytes })),
  /** The empty text when the view has stored nothing. */
  'plugins.viewStateRead': method(view, record({ state: z.string() })),
  /** Answers the length in characters. */
  'plugins.viewStateWrite': method(view.extend({ state: StoredState }), record({ bytes: z.number() })),
  'plugins.invokeCommand': method(
    plugin.extend({
      commandId: Filled,
      /** What the window itself shows, never what a plugin says it shows. */
      currentPage: z.string().nullable(),
      args: record({ text: z.string().optional() }).optional(),
    }),
    Value,
  ),
  'plugins.invokeExport': method(plugin.extend({ exportName: Filled, args: PluginExportArgs.optional() }), Value),
  /** Nobody reviewed this markup: it may only be shown in the sandboxed frame. */
  'plugins.viewSource': method(plugin.extend({ viewId: Filled }), record({ html: z.string() })),
  'plugins.editorMain': method(plugin, record({ source: z.string() })),
  'plugins.editorContributes': method(
    Nothing,
    record({ plugins: z.array(PluginEditorContribution), broken: z.array(PluginEditorBreakage) }),
  ),
  /** Answers only the page as the engine names it; the leases themselves arrive as events. */
  'plugins.requestEditorLease': method(record({ page: Filled }), record({ page: z.string().nullable() })),
  // Sensitive values are the shell's: they are neither read nor saved here.
  'plugins.getSettings': method(
    plugin,
    record({ values: z.record(z.string(), z.union([z.string(), z.boolean()]).nullable()) }),
  ),
  'plugins.saveSettings': method(
    plugin.extend({ values: z.record(z.string(), z.union([z.string(), z.boolean()])) }),
    Nothing,
  ),
  'plugins.spend': method(plugin, PluginSpendSummary),
  'plugins.invocationCost': method(plugin.extend({ invocationId: Filled }), record({ costUsd: z.number().min(0) })),
};
