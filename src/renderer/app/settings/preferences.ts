/*
 * Turns each choice about the window into a patch for the settings store. Most operations go
 * through `change` or `changeUi`, which show the new value at once and queue it for the file; the
 * last open page is only queued, so its signal does not move. Lists and maps are read from
 * `values` first and written back whole, because patches merge field by field within a section and
 * no deeper.
 */
import { type EditorWorkspaceSetting, type FileSettings, ownEntry, type UiSettings } from '@corvelane/protocol';
import { withEntry } from './patches.ts';
import type { SettingsStore } from './settings-store.ts';

/**
 * Bounds both recent lists: a 13th distinct entry pushes out the oldest.
 */
const MOST_RECENT = 12;
const FONT_SIZES = { least: 12, most: 24 };
const EDITOR_PREFERENCES = {
  lineNumbers: 'editorLineNumbers',
  foldHeadings: 'editorFoldHeadings',
  foldLists: 'editorFoldLists',
  autoPairBrackets: 'editorAutoPairBrackets',
  spellcheck: 'editorSpellcheck',
} as const;

/** How the window looks and what it remembers, each by one operation. */
export function preferences(
  { values, change, changeUi, queue }: SettingsStore,
  rememberModel: (modelRef: string) => void,
) {
  return {
    setSystemTheme: (): void => changeUi({ theme: 'system' }),
    setNamedTheme: (activeTheme: string, theme: 'light' | 'dark'): void => changeUi({ activeTheme, theme }),
    /** Null gives the variable back to the theme. */
    setThemeVar: (theme: string, variable: string, value: string | null): void => {
      // A theme without variables of its own starts from an empty map.
      const vars = withEntry(ownEntry(values.themeVars(), theme) ?? {}, variable, value);
      // When the last variable goes, the theme's entry leaves the map too, so no empty entries
      // stay in the file.
      const themeVars = withEntry(values.themeVars(), theme, Object.keys(vars).length ? vars : null);
      // The account is told of this theme only. An empty map is still sent, since a missing entry
      // would not say which theme lost its variables.
      changeUi({ themeVars }, { synced: { themeVars: { [theme]: vars } } });
    },
    // Rounds, then clamps: 11.6 becomes 12 and 30 becomes 24.
    setEditorFontSize: (size: number): void =>
      changeUi({ editorFontSize: Math.min(FONT_SIZES.most, Math.max(FONT_SIZES.least, Math.round(size))) }),
    setEditorLineWidth: (editorLineWidth: UiSettings['editorLineWidth']): void => changeUi({ editorLineWidth }),
    setEditorPreference: (preference: keyof typeof EDITOR_PREFERENCES, on: boolean): void =>
      changeUi({ [EDITOR_PREFERENCES[preference]]: on }),

    setAttachmentLocation: (attachmentLocation: FileSettings['attachmentLocation']): void =>
      change({ files: { attachmentLocation } }),
    setAttachmentPath: (attachmentPath: string): void => change({ files: { attachmentPath } }),
    setDeleteBehaviour: (deleteBehaviour: FileSettings['deleteBehaviour']): void =>
      change({ files: { deleteBehaviour } }),

    // Starts from both current widths, so a caller may give just the one that changed.
    setPanelWidths: (widths: Partial<Pick<UiSettings, 'sidebarWidth' | 'rightPanelWidth'>>): void =>
      changeUi({ sidebarWidth: values.sidebarWidth(), rightPanelWidth: values.rightPanelWidth(), ...widths }),
    setSidebarFolderLines: (sidebarFolderLines: boolean): void => changeUi({ sidebarFolderLines }),
    setSortOrder: (sortOrder: UiSettings['sortOrder']): void => changeUi({ sortOrder }),
    setTasksView: (tasksView: UiSettings['tasksView']): void => changeUi({ tasksView }),
    setEditorWorkspace: (editorWorkspace: EditorWorkspaceSetting): void => changeUi({ editorWorkspace }),
    /** For the next start; `lastOpenPage` stays as it was read. */
    setLastOpenPage: (lastOpenPage: string): void => queue({ ui: { lastOpenPage } }),
    // An absent id leaves the remembered one as it is, so agent and model can be set separately.
    setLastChat: ({ agentId, modelRef }: { agentId?: string; modelRef?: string }): void => {
      if (agentId !== undefined) changeUi({ lastChatAgentId: agentId });
      if (modelRef === undefined) return;
      rememberModel(modelRef);
      changeUi({ lastChatModelRef: modelRef });
    },

    // If filtering shortened the list, the path was a favorite and is now gone; otherwise it joins
    // at the end.
    toggleFavorite: (path: string): void => {
      const others = values.favorites().filter((favorite) => favorite !== path);
      changeUi({ favorites: others.length < values.favorites().length ? others : [...others, path] });
    },
    pushRecentPage: (path: string): void => changeUi({ recentPages: withNewest(values.recentPages(), path) }),
    pushRecentCommand: (id: string): void => changeUi({ recentCommands: withNewest(values.recentCommands(), id) }),

    /** What the account offered is offered once in each workspace. */
    markAsked: (plugins: readonly string[], themes: readonly string[]): void =>
      change({
        account: {
          askedPlugins: [...new Set([...values.askedPlugins(), ...plugins])],
          askedThemes: [...new Set([...values.askedThemes(), ...themes])],
        },
      }),
  };
}

/**
 * An entry used again moves to the front instead of appearing twice: 'b' on ['a', 'b', 'c'] gives
 * ['b', 'a', 'c'].
 */
const withNewest = (entries: readonly string[], newest: string): string[] =>
  [newest, ...entries.filter((entry) => entry !== newest)].slice(0, MOST_RECENT);
