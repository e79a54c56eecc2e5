/*
 * Runs plugins' on-type hooks synchronously within the keystroke and asks their suggest providers
 * through the engine. An effect tells the scripts which plugins are eligible and whether an editor
 * is open, and asks for missing leases; onType then goes through the running scripts in order and
 * takes the first valid edit. A hook is only called for a page on which its plugin holds the
 * lease. Failed or stopped plugins leave hookPlugins until an event gives them a new start.
 * Callers have to set the current page and pair activate with release.
 */
import { computed, DestroyRef, effect, inject, Service, signal, untracked } from '@angular/core';
import { BRIDGE } from '../../../app/bridge.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { toggled } from '../../../ui/behaviour/toggled.ts';
import type { EditorSuggestion, OnTypeEdit, OnTypeRequest, SuggestRequest } from '../../editor/options.ts';
import { checkedSuggestions, mergeSuggestions } from '../../editor/plugins/merge-suggestions.ts';
import { PluginService } from '../plugin-service.ts';
import { checkedEdit } from './checked-edit.ts';
import { editorLeases } from './editor-leases.ts';
import { TypingScripts } from './typing-scripts.ts';
import { typingTimes } from './typing-times.ts';

const WARNED_EVERY_MS = 60_000;

/** The part of plugins that works while somebody writes: inside the keystroke, and so in the window itself. */
@Service()
export class EditorPluginHost {
  readonly #engine = inject(EngineService);
  readonly #plugins = inject(PluginService);
  readonly #bridge = inject(BRIDGE);
  readonly #openEditors = signal(0);
  readonly #failed = signal<ReadonlySet<string>>(new Set());
  /** Counts up when a plugin has to start anew. */
  readonly #restarts = signal(0);
  readonly #warnedAt = new Map<string, number>();
  readonly #times = typingTimes();
  readonly #scripts = new TypingScripts({
    readSource: this.#engine.pluginEditorMain,
    mayStart: async (pluginId) => {
      // All starts wait for one shared check of the window, and the stop is looked up after it,
      // because that check may have set it.
      await (this.#caution ??= this.#takeCaution());
      return !this.#plugins.editorHooksStopped(pluginId);
    },
    onDisable: (pluginId) => this.#plugins.noteEditorStopped(pluginId, 'hooks'),
    onFailure: (pluginId) => this.#failed.update((ids) => toggled(ids, pluginId, true)),
  });
  #caution: Promise<void> | undefined;

  /** The plugins that may change what is typed, in the order in which they are asked. */
  readonly hookPlugins = computed(
    () =>
      this.#plugins
        .enabled()
        .filter(({ manifest }) => manifest.extension?.editor !== undefined)
        .map(({ pluginId }) => pluginId)
        .filter((id) => !this.#plugins.editorHooksStopped(id) && !this.#failed().has(id)),
    { equal: (a, b) => a.join('/') === b.join('/') },
  );
  readonly hasHooks = computed(() => this.hookPlugins().length > 0);
  /**
   * Field initializers run from top to bottom, so this has to follow hookPlugins and precede
   * setCurrentPage.
   */
  readonly #leases = editorLeases(this.#engine, this.hookPlugins);
  readonly setCurrentPage = this.#leases.setCurrentPage;
  readonly timingFor = this.#times.timingFor;

  constructor() {
    effect(() => {
      // Read only to be tracked: hookPlugins compares equal when a plugin restarts that had not
      // failed, and would not run the effect.
      this.#restarts();
      const plugins = this.hookPlugins();
      const isEditing = this.#openEditors() > 0;
      untracked(() => {
        this.#scripts.keepUp(plugins, isEditing);
        this.#leases.renew();
      });
    });
    this.#engine.join({
      offers: {},
      hears: {
        'plugin.editorContext': ({ pluginId, key, value }) => this.#scripts.setContext(pluginId, key, value),
        'plugin.editorLease': ({ pluginId, lease }) => this.#leases.take(pluginId, lease),
        'plugin.sessionReset': ({ pluginId }) => {
          this.#times.forget(pluginId);
          this.#scripts.giveNewStart(pluginId);
          this.#startAnew(pluginId);
        },
        'plugin.changed': ({ id }) => {
          this.#scripts.stop(id);
          this.#startAnew(id);
        },
      },
    });
    inject(DestroyRef).onDestroy(() => this.#scripts.end());
  }

  /** One more page editor is open. */
  activate(): void {
    this.#openEditors.update((count) => count + 1);
  }

  /** One page editor fewer is open. */
  release(): void {
    this.#openEditors.update((count) => Math.max(0, count - 1));
    // With no editor left, the held leases are forgotten too.
    if (this.#openEditors() === 0) this.setCurrentPage(null);
  }

  /** What the first plugin that wants to makes of something typed. */
  onType(page: string, request: OnTypeRequest): OnTypeEdit | null {
    for (const pluginId of this.hookPlugins()) {
      // A script that is not running, or an answer that is null or refused, passes the turn to the
      // next plugin.
      const edit = this.#scripts.running(pluginId) && this.#ask(pluginId, page, request);
      if (edit) return edit;
    }
    return null;
  }

  async suggest(request: SuggestRequest & { page: string }): Promise<readonly EditorSuggestion[]> {
    // Failures are caught per plugin, so one failing provider costs only its own suggestions and
    // Promise.all still gets every list.
    const lists = this.#plugins.editorSuggestPlugins().map(async (pluginId) => {
      try {
        return checkedSuggestions(await this.#engine.invokePluginExport(pluginId, 'suggest', { ...request }));
      } catch (error) {
        console.warn(`[plugin:${pluginId}] its suggest provider failed`, error);
        return [];
      }
    });
    return mergeSuggestions(await Promise.all(lists));
  }

  #ask(pluginId: string, page: string, request: OnTypeRequest): OnTypeEdit | null {
    if (!this.#leases.holds(pluginId, page)) {
      // A lease that is granted arrives later as an event, so this keystroke goes on without the
      // plugin.
      this.#leases.renew();
      this.#warnRefused(pluginId, 'permission-denied');
      return null;
    }
    const start = performance.now();
    try {
      const answer = checkedEdit(this.#scripts.running(pluginId)!.onType(pluginId, request), request);
      if (answer && 'edit' in answer) return answer.edit;
      if (answer) this.#warnRefused(pluginId, answer.refused);
    } catch (error) {
      console.warn(`[plugin:${pluginId}] its on-type hook failed`, error);
    } finally {
      // Also counts the time of a hook that threw or was refused.
      this.#times.note(pluginId, performance.now() - start);
    }
    return null;
  }

  /** It may happen with every letter, and is told once a minute. */
  #warnRefused(pluginId: string, code: string): void {
    const what = `[plugin:${pluginId}] its on-type hook was refused (${code})`;
    const now = performance.now();
    // The key holds plugin and code, so another code has its own minute. A warning at 10 000 ms
    // silences the same one at 40 000, and at 70 000 it is told again.
    if (now - (this.#warnedAt.get(what) ?? -Infinity) < WARNED_EVERY_MS) return;
    this.#warnedAt.set(what, now);
    console.warn(what);
  }

  #startAnew(pluginId: string): void {
    this.#failed.update((ids) => toggled(ids, pluginId, false));
    this.#restarts.update((count) => count + 1);
  }

  /** A script can hold the window for as long as it likes, so none starts again in a window that had to be brought back. */
  async #takeCaution(): Promise<void> {
    const { windowRecovered } = await this.#bridge.appState();
    // noteEditorStopped shrinks hookPlugins, but the loop goes on over the array it read at the
    // start.
    if (windowRecovered) for (const id of this.hookPlugins()) this.#plugins.noteEditorStopped(id, 'recovery');
  }
}
