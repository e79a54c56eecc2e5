/*
 * Derives the snippets, coloring rules and suggest providers for page editors from one
 * contributions signal, so they follow it by themselves. The stop notes are spread into the same
 * result, and the decorations read them: noting a 'decorations' stop for a plugin takes its rules
 * out of the list, and clearing it brings them back.
 */
import { computed, type Signal } from '@angular/core';
import type { Engine } from '../../app/engine/engine.ts';
import { contested } from './contested.ts';
import type { EnabledPlugin } from './contributions.ts';
import { editorStops } from './editor-stops.ts';

/** What plugins add to the editors of pages without running code, and what of it does not work. */
export function editorAdditions(
  contributes: Engine['pluginEditorContributes'],
  enabled: Signal<readonly EnabledPlugin[]>,
) {
  const stops = editorStops();
  const plugins = computed(() => contributes().plugins);
  // Falls back to the id while the plugin is not in the enabled list, so a snippet without its own
  // detail still says whose it is.
  const nameOf = (id: string): string => enabled().find(({ pluginId }) => pluginId === id)?.manifest.name ?? id;
  const contestedTriggers = computed(() =>
    contested(plugins().flatMap(({ pluginId, snippets }) => snippets.map(({ trigger: what }) => ({ pluginId, what })))),
  );
  return {
    ...stops,
    editorSnippets: computed(() =>
      plugins().flatMap(({ pluginId, snippets }) =>
        snippets.map((snippet) => ({ ...snippet, detail: snippet.detail ?? nameOf(pluginId) })),
      ),
    ),
    editorDecorations: computed(() =>
      plugins()
        .filter(({ pluginId }) => !stops.editorColoringStopped(pluginId))
        .flatMap(({ pluginId, decorations }) => decorations.map((rule) => ({ pluginId, rule }))),
    ),
    editorSuggestPlugins: computed(() => plugins().flatMap(({ pluginId, suggest }) => (suggest ? [pluginId] : []))),

    /** Why the plugin does less in editors than it promises. */
    editorBrokenFor: (id: string): string | undefined =>
      stops
        .editorStopsOf(id)
        .map(({ sentence }) => sentence)
        .join('; ') || contributes().broken.find(({ pluginId }) => pluginId === id)?.sentence,
    // With 'tbl' contested by a, b and c, asking for b gives { trigger: 'tbl', others: ['a', 'c']
    // }.
    triggerConflictsFor: (id: string) =>
      contestedTriggers()
        .filter(({ pluginIds }) => pluginIds.includes(id))
        .map(({ what: trigger, pluginIds }) => ({ trigger, others: pluginIds.filter((other) => other !== id) })),
  };
}
