/*
 * Gathers what the enabled plugins contribute into one object that the window reads. The engine's
 * rows are narrowed to the enabled plugins, contributions are computed from those, and the lists,
 * menus and lookups derive from the contributions, so a changed row flows through without further
 * calls. Events of the engine feed the invocations, status texts and editor stops held here, or
 * open a page or view. Pattern matching and hidden icons are fetched only once a plugin needs
 * them.
 */
import { computed, effect, inject, InjectionToken, signal, untracked } from '@angular/core';
import { errorCode } from '@corvelane/protocol';
import type { PluginContributes } from '@corvelane/protocol/model/plugins/plugin-contributions';
import { BRIDGE } from '../../app/bridge.ts';
import { ActivityRegistry } from '../../app/engine/activity-registry.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { pluginPanelTabId } from '../../app/navigation/panels.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { contested } from './contested.ts';
import { contributionsOf, enabledPlugins } from './contributions.ts';
import { editorAdditions } from './editor-additions.ts';
import { headerIcons } from './header-icons.ts';
import { invocations } from './invocations.ts';
import { statusTexts } from './status-texts.ts';

type MenuPlace = NonNullable<PluginContributes['menus']>[number]['where'];

/** All that the enabled plugins add to the window. */
export type PluginService = ReturnType<typeof pluginService>;
/**
 * The factory runs in an injection context, which inject() and effect() below need, and once per
 * root injector, so all who inject it share one state.
 */
export const PluginService = new InjectionToken<PluginService>('plugins', { factory: pluginService });

function pluginService() {
  const engine = inject(EngineService);
  const ui = inject(UiStateService);
  const toast = inject(ToastService);
  const icons = headerIcons(inject(BRIDGE), toast);
  const work = invocations(engine, inject(ActivityRegistry), toast);
  const texts = statusTexts();

  // The list is read anew with every change of a plugin, most of which change nothing here.
  const enabled = computed(() => enabledPlugins(engine.pluginRows()), { equal: isSameJson });
  const adds = computed(() => contributionsOf(enabled()));
  const editor = editorAdditions(engine.pluginEditorContributes, enabled);
  const paneViews = computed(() => adds().views.filter(({ place }) => place === 'pane'));
  const panelViews = computed(() => adds().views.filter(({ place }) => place === 'panel'));
  const menus = (place: MenuPlace) => adds().menus.filter(({ where }) => where === place);

  // Null until the module is loaded. The signal holds the function itself, so patterns is computed
  // again when it arrives.
  const readPatterns = signal<typeof import('./file-patterns.ts').filePatterns | null>(null);
  const patterns = computed(() => readPatterns()?.(adds()));
  const contestedPatterns = computed(() =>
    contested(adds().views.flatMap(({ pluginId, pattern }) => (pattern ? [{ pluginId, what: pattern }] : []))),
  );

  // Without a plugin that needs them, neither is loaded.
  whenFirst(
    () => adds().tree.length > 0 || adds().views.some(({ pattern }) => pattern),
    async () => readPatterns.set((await import('./file-patterns.ts')).filePatterns),
  );
  whenFirst(() => adds().header.length + paneViews().length > 0, icons.readHiddenIcons);
  effect(() => {
    const ids = new Set(enabled().map(({ pluginId }) => pluginId));
    // texts.keepOnly reads its signal; if that were tracked, every new status text would run this
    // effect again.
    untracked(() => {
      work.keepOnly(ids);
      texts.keepOnly(ids);
    });
  });
  // What an engine was doing ended with it.
  engine.onReconnect(() => work.keepOnly(new Set()));
  engine.join({
    offers: {},
    hears: {
      'plugin.openPage': ({ path }) => inBackground('Opening the page of a plugin', openPage(path)),
      'plugin.openView': ({ pluginId, viewId }) => openView(pluginId, viewId),
      'plugin.sessionReset': ({ pluginId }) => editor.clearEditorStopped(pluginId),
      'plugin.setStatus': ({ pluginId, itemId, text, invocationId }) => {
        texts.setStatusText(pluginId, itemId, text);
        // The activity gets the whole text, while the status bar keeps its first 80 characters.
        if (invocationId) work.noteDetail(invocationId, text);
      },
      'plugin.invocation': work.follow,
      'plugin.toast': ({ invocationId }) => invocationId && work.noteToast(invocationId),
    },
  });

  async function openPage(path: string): Promise<void> {
    await engine.refreshTree(); // the plugin may have written it just now
    await ui.open(path);
  }

  function openView(pluginId: string, viewId: string): void {
    const view = adds().views.find((other) => other.pluginId === pluginId && other.viewId === viewId);
    // A view that is unknown, or whose plugin is no longer enabled, opens nothing.
    if (view?.place === 'panel') ui.openPanel(pluginPanelTabId(pluginId, viewId));
    else if (view) void ui.goPluginPane(pluginId, viewId);
  }

  /** What comes of it is told by events, also to the windows that did not ask. */
  async function invoke(pluginId: string, command: string, args?: { text: string }): Promise<void> {
    try {
      await engine.invokePluginCommand(pluginId, command, args);
    } catch (error) {
      // An error that carries a code is left to the events; only one without a code is told here.
      if (errorCode(error) === undefined) toast.error(errorSentence(error));
    }
  }

  return {
    enabled,
    paneViews,
    panelViews,
    menus,
    ...editor,
    commands: computed(() =>
      adds().commands.map(({ pluginId, command: id, title }) => ({
        pluginId,
        id,
        title,
        run: () => invoke(pluginId, id),
      })),
    ),
    slash: computed(() => adds().slash),
    header: computed(() => adds().header),
    toolbar: computed(() => adds().toolbar),
    statusItems: computed(() =>
      adds().status.flatMap((item) => {
        // An item without a text, or with an empty one, takes no place in the bar.
        const text = texts.statusText(item.pluginId, item.itemId);
        return text ? [{ ...item, text }] : [];
      }),
    ),
    /** What the session has switched off, in words. */
    stoppedNotices: computed(() => [
      ...enabled().flatMap(({ pluginId, manifest }) =>
        editor
          .editorStopsOf(pluginId)
          .map(({ key, notice }) => ({ pluginId, key, text: `${manifest.name}: ${notice}` })),
      ),
      ...engine
        .pluginRows()
        .filter(({ status }) => status?.code === 'disabled-session-errors')
        .map(({ name, manifest }) => ({
          pluginId: name,
          key: 'worker',
          text: `${manifest?.name ?? name}: switched off for this session after repeated errors`,
        })),
    ]),

    viewTitle: (pluginId: string, viewId: string): string =>
      adds().views.find((view) => view.pluginId === pluginId && view.viewId === viewId)?.title ?? viewId,
    // Null both when no pattern fits and while the patterns are still loading; since patterns is a
    // signal, a template or computed that asked too early asks again.
    viewForFile: (path: string) => patterns()?.viewFor(path) ?? null,
    treeDecoration: (path: string) => patterns()?.decorationFor(path) ?? null,
    /** The kinds of files that other plugins show as well, and who does. */
    conflictsFor: (id: string) =>
      contestedPatterns()
        .filter(({ pluginIds }) => pluginIds.includes(id))
        .map(({ what: pattern, pluginIds }) => ({
          pattern,
          winner: pluginIds[0]!,
          others: pluginIds.filter((other) => other !== id),
        })),
    // plugin-view.ts imports this file, so a static import here would close a cycle; it would also
    // load the component before a view is shown.
    loadView: async () => (await import('./plugin-view.ts')).PluginViewComponent,

    headerIconHidden: icons.headerIconHidden,
    setHeaderIconHidden: icons.setHeaderIconHidden,
    invoke,
  };
}

/** Does once what only some plugins need, when the first of them is there. */
function whenFirst(isNeeded: () => boolean, work: () => Promise<unknown>): void {
  // An effect first runs later, not inside this call, so waiting is assigned by the time its body
  // uses it.
  const waiting = effect(() => {
    if (!isNeeded()) return;
    // Destroyed before the work begins, so later changes cannot start it a second time, even if it
    // failed.
    waiting.destroy();
    untracked(() => inBackground('Preparing for plugins', work()));
  });
}

/**
 * Compares by text, so key order counts: {a, b} and {b, a} differ. The values have to be plain
 * data, as JSON leaves out functions and undefined properties.
 */
const isSameJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
