import type { ActivatedRouteSnapshot, Route, Routes } from '@angular/router';
import type { Type } from '@angular/core';
import { isCanvasPath } from '@corvelane/protocol';
import { loadCanvasView } from '../parts/canvas/load-canvas-view.ts';
import type { ViewData } from './navigation/main-view.ts';
import { unsavedChangesGuard } from './navigation/unsaved-changes-service.ts';

// Every screen of the main area, one line each. Its code is loaded when it is first shown.

/** A form may also be opened and closed by the address's parameters alone. */
const guarded: Route = {
  canDeactivate: [unsavedChangesGuard],
  runGuardsAndResolvers: 'paramsOrQueryParamsChange',
};

export const loadPageScreen = () => import('../page/page-view.ts').then((m) => m.PageViewComponent);

export const appRoutes: Routes = [
  screen('', 'home', () => import('../home/home.ts').then((m) => m.HomeComponent)),
  screen('page/:path', 'page', loadPageScreen, { canActivate: [loadWhiteboardMeanwhile] }),
  screen('team', 'team', () => import('../team/team.ts').then((m) => m.TeamComponent)),
  screen('tasks', 'tasks', () => import('../tasks/tasks.ts').then((m) => m.TasksComponent)),
  screen('task-templates', 'tasks', () => import('../tasks/tasks-templates.ts').then((m) => m.TasksTemplatesComponent)),
  screen('task/:id', 'task', () => import('../task/task-page.ts').then((m) => m.TaskPageComponent), guarded),
  screen(
    'project/:id',
    'project',
    () => import('../project/project-page.ts').then((m) => m.ProjectPageComponent),
    guarded,
  ),
  screen(
    'agent/:id',
    'agent',
    () => import('../team/agent/agent-page.ts').then((m) => m.AgentDetailComponent),
    guarded,
  ),
  screen('skill', 'skill', () => import('../team/skill/skill-page.ts').then((m) => m.SkillDetailComponent), guarded),
  screen('tags', 'tags', () => import('../tags/tags.ts').then((m) => m.TagsComponent)),
  screen('graph', 'graph', () => import('../graph/graph.ts').then((m) => m.GraphComponent)),
  screen('plugin/:pluginId/:viewId', 'plugin-pane', () =>
    import('../plugin/plugin-pane.ts').then((m) => m.PluginPaneComponent),
  ),
  screen('trash', 'trash', () => import('../trash/trash.ts').then((m) => m.TrashComponent)),
  screen('settings', 'settings', () => import('../settings/settings.ts').then((m) => m.SettingsComponent), {
    children: [
      screen('integrations', 'settings', () =>
        import('../integrations/integrations.ts').then((m) => m.IntegrationsComponent),
      ),
      screen('integrations/:id', 'settings', () =>
        import('../integrations/connector/connector-page.ts').then((m) => m.ConnectorPageComponent),
      ),
      screen('plugins/:id', 'settings', () =>
        import('../settings/plugins/plugin-settings-page.ts').then((m) => m.PluginSettingsPageComponent),
      ),
    ],
  }),
  { path: 'integrations', redirectTo: 'settings/integrations' },
  { path: 'integrations/:id', redirectTo: 'settings/integrations/:id' },
  screen('inbox', 'inbox', () => import('../inbox/inbox.ts').then((m) => m.InboxComponent)),
  screen('help', 'help', () => import('../settings/help.ts').then((m) => m.HelpComponent)),
  screen('templates', 'templates', () => import('../templates/templates.ts').then((m) => m.TemplatesComponent)),
  screen('template/:id', 'template', () =>
    import('../templates/template-page.ts').then((m) => m.TemplatePageComponent),
  ),
  { path: '**', redirectTo: '' },
];

/** The pane that asks for the whiteboard may not be loaded itself yet, and the two together take no longer than one. */
function loadWhiteboardMeanwhile({ paramMap }: ActivatedRouteSnapshot): true {
  if (isCanvasPath(paramMap.get('path') ?? '')) void loadCanvasView();
  return true;
}

function screen(
  path: string,
  view: ViewData['view'],
  loadComponent: () => Promise<Type<unknown>>,
  more?: Route,
): Route {
  const data = { view } satisfies ViewData;
  return { path, ...(path === '' && { pathMatch: 'full' as const }), data, loadComponent, ...more };
}
