import { signal } from '@angular/core';
import type { NavigationExtras, Router } from '@angular/router';
import type { SettingsSectionId, UiSettings } from '@corvelane/protocol';
import type { ViewName } from './main-view.ts';

/** Every screen that is no document, agent or skill. */
export function screens(router: Router, setTasksView: (view: UiSettings['tasksView']) => void) {
  /** The tab that "team" shows. */
  const teamTab = signal<'agents' | 'routines' | 'skills' | 'schedule'>('agents');
  /** The tag that "tags" shows first. */
  const activeTag = signal<string | null>(null);
  const settingsSection = signal<SettingsSectionId | null>(null);
  const settingsFocus = signal<string | null>(null);

  const reach = (commands: string[], extras: NavigationExtras = {}) => router.navigate(commands, extras);
  const goTo = (view: ViewName, extras?: NavigationExtras) => reach([view === 'home' ? '/' : `/${view}`], extras);
  const go = (view: ViewName) => goTo(view);
  const goIntegrations = (connectorId?: string) =>
    reach(['/settings/integrations', ...(connectorId === undefined ? [] : [connectorId])]);

  return {
    teamTab,
    activeTag,
    settingsSection,
    settingsFocus,
    goTo,
    go,
    goHome: () => go('home'),
    goPluginPane: (pluginId: string, viewId: string) => reach(['/plugin', pluginId, viewId]),
    goTemplates: () => go('templates'),
    goTemplate: (id: string) => reach(['/template', id]),
    goIntegrations,
    goPluginSettings: (pluginId: string) => reach(['/settings/plugins', pluginId]),
    openSettings: async (
      section: SettingsSectionId,
      { focus = null }: { focus?: string | null } = {},
    ): Promise<void> => {
      const arrived = await (section === 'integrations'
        ? goIntegrations()
        : goTo('settings', { onSameUrlNavigation: 'reload' }));
      if (!arrived || section === 'integrations') return;
      settingsSection.set(section);
      settingsFocus.set(focus);
    },
    browseTag: (tag: string | null = null) => {
      activeTag.set(tag);
      return go('tags');
    },

    goTaskTemplates: () => reach(['/task-templates']),
    /** "new" begins one, from a template when one is given. */
    openTask: (id: string, template?: string) => reach(['/task', id], template ? { queryParams: { template } } : {}),
    openProject: (id: string, { settings = false } = {}) =>
      reach(['/project', id], settings ? { queryParams: { settings: '1' } } : {}),
    openTasksView: (view: UiSettings['tasksView']) => {
      setTasksView(view);
      return go('tasks');
    },
  };
}
