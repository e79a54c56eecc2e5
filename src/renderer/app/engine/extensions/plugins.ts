import { signal } from '@angular/core';
import type { EngineClient, PluginRow } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { oneAtATime, shownInOrder } from '../connection/reads.ts';
import type { Answer, Params } from '../contract.ts';
import type { Toasts } from '../toasts.ts';

type EditorContributes = Answer<'plugins.editorContributes'>;

export function plugins(client: EngineClient, openPath: () => string | null, toast: Toasts) {
  const pluginRows = signal<PluginRow[]>([]);
  const pluginRowsLoaded = signal(false);
  const pluginEditorContributes = signal<EditorContributes>({ plugins: [], broken: [] });

  const listPlugins = async () => (await client['plugins.list']({})).plugins;
  const refreshPluginRows = shownInOrder(listPlugins, (rows) => {
    pluginRows.set(rows);
    pluginRowsLoaded.set(true);
  });
  const refreshEditorContributes = shownInOrder(
    () => client['plugins.editorContributes']({}),
    (contributes) => pluginEditorContributes.set(contributes),
  );
  const rereadRows = oneAtATime('Reading the plugins', refreshPluginRows);
  const rereadContributes = oneAtATime('Reading what plugins bring to the editor', refreshEditorContributes);
  return {
    offers: {
      pluginRows: pluginRows.asReadonly(),
      pluginRowsLoaded: pluginRowsLoaded.asReadonly(),
      pluginEditorContributes: pluginEditorContributes.asReadonly(),
      listPlugins,
      refreshPluginRows,

      invokePluginCommand: async (
        pluginId: string,
        commandId: string,
        args?: Params<'plugins.invokeCommand'>['args'],
      ): Promise<unknown> =>
        (await client['plugins.invokeCommand']({ pluginId, commandId, currentPage: openPath(), args })).value,
      invokePluginExport: async (
        pluginId: string,
        exportName: string,
        args?: Params<'plugins.invokeExport'>['args'],
      ): Promise<unknown> => (await client['plugins.invokeExport']({ pluginId, exportName, args })).value,
      pluginInvocationCost: async (pluginId: string, invocationId: string) =>
        (await client['plugins.invocationCost']({ pluginId, invocationId })).costUsd,

      pluginViewSource: async (pluginId: string, viewId: string) =>
        (await client['plugins.viewSource']({ pluginId, viewId })).html,
      pluginViewStateRead: async (pluginId: string, viewId: string) =>
        (await client['plugins.viewStateRead']({ pluginId, viewId })).state,
      pluginViewStateWrite: async (pluginId: string, viewId: string, state: string): Promise<void> => {
        await client['plugins.viewStateWrite']({ pluginId, viewId, state });
      },
      requestPluginEditorLease: async (page: string) => (await client['plugins.requestEditorLease']({ page })).page,
      pluginEditorMain: async (pluginId: string) => (await client['plugins.editorMain']({ pluginId })).source,

      listInstalls: () => client['installs.list']({}),
      localFolder: (source: Params<'installs.localFolder'>['source']) => client['installs.localFolder']({ source }),
    },
    hears: {
      'plugin.changed': () => {
        rereadRows();
        rereadContributes();
      },
      'plugin.toast': ({ kind = 'info', message }) => toast.show(kind, message),
    },
    later: [refreshPluginRows, refreshEditorContributes],
  } satisfies Concern<object>;
}
