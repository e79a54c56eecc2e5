/*
 * Splits the one signal of the settings file into a computed signal for each field. A computed
 * signal compares its results by identity, so replacing the file notifies only the readers of
 * fields whose value differs. A new array or object counts as different even when its contents are
 * equal, so writers should keep the sections' untouched values as they are.
 */
import { computed, type Signal } from '@angular/core';
import type { WorkspaceSettingsFile } from '@corvelane/protocol';

/** Each setting by itself, so that a screen hears of no other. */
export function settingValues(file: Signal<WorkspaceSettingsFile>) {
  // Takes the section first and the field in a second call, so that TypeScript can infer the
  // field's own type from the section: `ui('theme')` is typed as the theme, and a field of another
  // section does not compile.
  const section =
    <Section extends keyof WorkspaceSettingsFile>(name: Section) =>
    <Field extends keyof WorkspaceSettingsFile[Section]>(field: Field) =>
      computed(() => file()[name][field]);
  const profile = section('profile');
  const ui = section('ui');
  const files = section('files');
  const ai = section('ai');
  const artifacts = section('artifacts');
  const account = section('account');
  // Fields that may be missing from the file fall back to null, so that readers have one value for
  // "not set".
  return {
    name: profile('name'),
    role: profile('role'),
    email: profile('email'),

    theme: ui('theme'),
    activeTheme: ui('activeTheme'),
    themeVars: ui('themeVars'),
    editorFontSize: ui('editorFontSize'),
    editorLineWidth: ui('editorLineWidth'),
    editorLineNumbers: ui('editorLineNumbers'),
    editorFoldHeadings: ui('editorFoldHeadings'),
    editorFoldLists: ui('editorFoldLists'),
    editorAutoPairBrackets: ui('editorAutoPairBrackets'),
    editorSpellcheck: ui('editorSpellcheck'),

    sidebarWidth: ui('sidebarWidth'),
    rightPanelWidth: ui('rightPanelWidth'),
    sidebarFolderLines: ui('sidebarFolderLines'),
    sortOrder: ui('sortOrder'),
    tasksView: ui('tasksView'),
    favorites: ui('favorites'),
    recentPages: ui('recentPages'),
    recentCommands: ui('recentCommands'),
    /** As it was when the settings were read: the page to return to. */
    lastOpenPage: computed(() => file().ui.lastOpenPage ?? null),
    lastChatAgentId: computed(() => file().ui.lastChatAgentId ?? null),
    editorWorkspace: computed(() => file().ui.editorWorkspace ?? null),

    attachmentLocation: files('attachmentLocation'),
    attachmentPath: files('attachmentPath'),
    deleteBehaviour: files('deleteBehaviour'),

    defaultModel: ai('defaultModel'),
    approvedDomains: ai('approvedDomains'),
    disabledProviders: ai('disabledProviders'),
    enabledModels: ai('enabledModels'),

    artifactGrants: artifacts('grants'),
    artifactLocalAddresses: artifacts('localAddresses'),
    askedPlugins: account('askedPlugins'),
    askedThemes: account('askedThemes'),
    pluginMonthlyBudgets: computed(() => file().plugins.monthlyBudgetUsd),
  };
}
