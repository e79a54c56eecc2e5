/*
 * Answers what windows ask about installed plugins, from the listing and removal to commands,
 * views, editor scripts, settings and costs. pluginHandlers() returns a table of functions keyed
 * by request name, which mostly pass the work on to other modules and share the one `plugins`
 * object. Where a handler here forms a path from an id itself, folderName() or a path helper that
 * may answer null checks it first.
 */
import { INVALID_REQUEST, NOT_FOUND, RpcError, type EngineHandlers } from '@corvelane/protocol';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import { pluginStorePath, pluginViewStatePath } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import { PluginFolderName } from '@corvelane/protocol/model/plugins/plugin-ids';
import {
  invokePluginCommand,
  invokePluginExport,
  newInvocationId,
  readNonSensitiveSettings,
  writeNonSensitiveSettings,
} from '@corvelane/plugin-host/engine';
import { informEditor, settingsChanged } from './editor/context.ts';
import { editorContributions } from './editor/contributions.ts';
import { leaseEditor } from './editor/leases.ts';
import { removePackage } from './import/interrupted.ts';
import { packageFile } from './packages/package-file.ts';
import type { PluginPackage } from './packages/plugin-store.ts';
import type { Plugins } from './plugins.ts';
import { noteRefusal, readEntryPoint, readViewSource } from './running/entry-points.ts';
import { spendSummary } from './spending/budget.ts';

/** What windows ask about installed plugins. */
export function pluginHandlers(plugins: Plugins) {
  const { engine, grants, listed, neighbours, bridge, runtime, spending, announcing } = plugins;
  const { pluginPackages, pluginData, installs } = engine;

  // Adds what the grants say of a package at this moment. Without a grant the key
  // `approvedFingerprint` is absent, not undefined.
  const rowOf = (found: PluginPackage) => {
    const approved = grants.entryFor(found)?.grant.fingerprint;
    return { ...found, status: grants.status(found), ...(approved !== undefined && { approvedFingerprint: approved }) };
  };

  return {
    'plugins.list': async () => ({ plugins: (await listed.list()).map(rowOf) }),
    'plugins.remove': async ({ id, deleteData }) => {
      // Throws before anything is touched, so a bad id stops no plugin and deletes nothing.
      const name = folderName(id);
      // The plugin is stopped before its files go, and the package goes before the data and the
      // install record. A step that throws skips those after it, so a package that could not be
      // moved away keeps its data.
      plugins.fingerprints.forget(name);
      runtime.evict(name, 'not-enabled-here');
      plugins.closeConnectors(name);
      await removePackage(pluginPackages, name);
      if (deleteData) await pluginData.deleteTree(name);
      await installs.forgetPlugin(name);
      return {};
    },
    'plugins.hasData': async ({ id }) => ({ hasData: await pluginData.exists(folderName(id)) }),
    'plugin.fileRead': async ({ pluginId, path }) => {
      const file = pluginStorePath(pluginId, path);
      // packageFile() wants a path within the package, so the folder is cut off the store path:
      // for the plugin "notes", "notes/icon.svg" loses 6 characters and becomes "icon.svg".
      const isThere = file !== null && (await packageFile(pluginPackages, pluginId, file.slice(pluginId.length + 1)));
      if (!isThere) throw new RpcError(`"${path}" is not a file in plugin "${pluginId}"`, NOT_FOUND);
      return { bytes: await pluginPackages.readBinary(file) };
    },

    'plugins.invokeCommand': async ({ pluginId, commandId, currentPage, args }) => {
      const invocationId = newInvocationId();
      // The instance is awaited inside `run`, so a plugin that fails to start fails as part of the
      // announced run. The same invocation id goes to the call and to the announcement, which ties
      // the two together.
      const run = async () =>
        invokePluginCommand(bridge, await runtime.instance(pluginId), commandId, { currentPage, invocationId }, args);
      return { value: await announcing({ pluginId, invocationId, kind: 'command', subject: commandId }, run) };
    },
    'plugins.invokeExport': async ({ pluginId, exportName, args }) => {
      const invocationId = newInvocationId();
      const run = async () =>
        invokePluginExport(bridge, await runtime.instance(pluginId), exportName, args, invocationId);
      // Windows ask for suggestions with every letter: nobody wants to see that at work, nor each time that it fails.
      if (exportName === 'suggest') return { value: await run() };
      return { value: await announcing({ pluginId, invocationId, kind: 'view', subject: exportName }, run) };
    },

    'plugins.viewSource': async ({ pluginId, viewId }) => ({ html: await readViewSource(plugins, pluginId, viewId) }),
    'plugins.viewStateRead': async ({ pluginId, viewId }) => {
      // Reading is lenient: neither a path that cannot be formed nor a state that cannot be read
      // is an error here. Writing is strict and goes through statePath().
      const path = pluginViewStatePath(pluginId, viewId);
      return { state: path === null ? '' : await pluginData.read(path).catch(() => '') };
    },
    'plugins.viewStateWrite': async ({ pluginId, viewId, state }) => {
      await pluginData.writeAtomic(statePath(pluginId, viewId), state);
      return { bytes: state.length };
    },

    'plugins.editorMain': async ({ pluginId }) => {
      // The reason is asked first, so the source of a disabled plugin is not read. informEditor()
      // follows the read, so a failed read informs nobody.
      const reason = grants.disableReason(pluginId);
      if (reason === 'none') {
        const source = await readEntryPoint(plugins, pluginId, 'editor');
        informEditor(plugins, pluginId);
        return { source };
      }
      // The refusal is noted before the throw. Any reason other than "none" and "person" is noted
      // as session errors.
      noteRefusal(plugins, pluginId, 'editor', reason === 'person' ? 'disabled' : 'disabled-session-errors');
      throw permissionDenied(`The plugin “${pluginId}” is disabled.`);
    },
    'plugins.editorContributes': () => editorContributions(plugins),
    'plugins.requestEditorLease': async ({ page }) => ({ page: await leaseEditor(plugins, page) }),

    'plugins.getSettings': async ({ pluginId }) => ({ values: await readNonSensitiveSettings(neighbours, pluginId) }),
    'plugins.saveSettings': async ({ pluginId, values }) => {
      // The change is told after the write has finished; a write that fails announces nothing.
      await writeNonSensitiveSettings(neighbours, bridge, pluginId, values);
      settingsChanged(plugins, pluginId);
      return {};
    },
    'plugins.spend': ({ pluginId }) => spendSummary(engine.root, spending, pluginId),
    'plugins.invocationCost': async ({ pluginId, invocationId }) => ({
      costUsd: await spending.invocationCostUsd(pluginId, invocationId),
    }),
  } satisfies Partial<EngineHandlers>;
}

/**
 * Gives the id back unchanged if it can name a plugin folder. Removal depends on this, since the
 * name goes into calls that delete whole trees.
 */
function folderName(id: string): string {
  if (PluginFolderName.safeParse(id).success) return id;
  throw new RpcError(`unsafe plugin id: ${id}`, INVALID_REQUEST);
}

/**
 * A write whose path cannot be formed has to fail, or the view would lose its state unnoticed.
 */
function statePath(pluginId: string, viewId: string): string {
  const path = pluginViewStatePath(pluginId, viewId);
  if (path !== null) return path;
  throw new RpcError(`unsafe plugin view: ${pluginId}/${viewId}`, INVALID_REQUEST);
}
