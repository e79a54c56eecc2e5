import { signal } from '@angular/core';

interface Words {
  /** In the status bar, after the plugin's name. */
  notice: string;
  /** In the plugin's settings. */
  sentence: string;
}

/** Why something of a plugin does not work in this window's editors any more. */
const STOPS = {
  decorations: {
    notice: 'editor coloring off for this session',
    sentence: 'its decoration rules took too long to draw, so they are switched off until the app restarts',
  },
  hooks: {
    notice: 'typing hooks off for this session',
    sentence:
      'its on-type hooks kept failing or ran over their budget, so they are switched off until the app restarts',
  },
  recovery: {
    notice: 'typing hooks off for this session',
    sentence:
      'the window had to be loaded again after it stopped working, so its on-type hooks are switched off until the app restarts',
  },
} satisfies Record<string, Words>;
type EditorStop = keyof typeof STOPS;

/** What the session has switched off. It ends with the window, or when the plugin gets a new start. */
export function editorStops() {
  const stops = signal<ReadonlyMap<string, readonly EditorStop[]>>(new Map());
  const stopsOf = (pluginId: string): readonly EditorStop[] => stops().get(pluginId) ?? [];
  return {
    editorHooksStopped: (pluginId: string): boolean =>
      stopsOf(pluginId).some((stop) => stop === 'hooks' || stop === 'recovery'),
    editorColoringStopped: (pluginId: string): boolean => stopsOf(pluginId).includes('decorations'),
    editorStopsOf: (pluginId: string): readonly (Words & { key: EditorStop })[] =>
      stopsOf(pluginId).map((key) => ({ key, ...STOPS[key] })),
    noteEditorStopped: (pluginId: string, stop: EditorStop): void => {
      if (!stopsOf(pluginId).includes(stop))
        stops.update((all) => new Map(all).set(pluginId, [...stopsOf(pluginId), stop]));
    },
    clearEditorStopped: (pluginId: string): void => {
      if (stops().has(pluginId)) stops.update((all) => new Map([...all].filter(([other]) => other !== pluginId)));
    },
  };
}
