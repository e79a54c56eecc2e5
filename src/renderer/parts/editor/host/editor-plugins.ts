import { computed, inject, InjectionToken, type Signal } from '@angular/core';
import { EngineService } from '../../../app/engine/engine-service.ts';
import type {
  EditorSuggestion,
  OnTypeEdit,
  OnTypeRequest,
  PluginEditorExtensions,
  SuggestRequest,
} from '../options.ts';

/** What plugins add to the editors of pages without running code. */
export interface EditorContributions {
  readonly snippets: Signal<PluginEditorExtensions['snippets']>;
  readonly decorations: Signal<PluginEditorExtensions['decorations']>;
  /** Whether a plugin offers suggestions of its own. */
  readonly suggests: Signal<boolean>;
  /** A plugin's rules took too long in an editor. */
  readonly decorationsStopped: (pluginId: string) => void;
}

export const EDITOR_CONTRIBUTIONS = new InjectionToken<EditorContributions>('editor contributions', {
  factory: () => {
    const { pluginEditorContributes } = inject(EngineService);
    const plugins = computed(() => pluginEditorContributes().plugins);
    return {
      snippets: computed(() => plugins().flatMap(({ snippets }) => snippets)),
      decorations: computed(() =>
        plugins().flatMap(({ pluginId, decorations }) => decorations.map((rule) => ({ pluginId, rule }))),
      ),
      suggests: computed(() => plugins().some(({ suggest }) => suggest)),
      decorationsStopped: (pluginId) => console.warn(`The decorations of the plugin ${pluginId} were too slow`),
    };
  },
});

/** The part of plugins that runs while somebody writes. Null while nothing in the window can run it. */
export interface EditorPluginHost {
  /** One more page editor is open. */
  activate: () => void;
  /** One page editor fewer is open. */
  release: () => void;
  setCurrentPage: (path: string | null) => void;
  hasHooks: () => boolean;
  onType: (page: string, request: OnTypeRequest) => OnTypeEdit | null;
  suggest: (request: SuggestRequest & { page: string }) => Promise<readonly EditorSuggestion[]>;
}

export const EDITOR_PLUGIN_HOST = new InjectionToken<EditorPluginHost | null>('editor plugin host', {
  factory: () => null,
});
