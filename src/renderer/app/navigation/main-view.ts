import type { ActivatedRouteSnapshot } from '@angular/router';

/** The kinds of screen, each named by its routes. */
export type ViewName =
  | 'home'
  | 'page'
  | 'team'
  | 'tasks'
  | 'task'
  | 'project'
  | 'agent'
  | 'skill'
  | 'tags'
  | 'graph'
  | 'trash'
  | 'settings'
  | 'inbox'
  | 'help'
  | 'templates'
  | 'template';

interface PluginPaneView {
  readonly kind: 'plugin-pane';
  readonly pluginId: string;
  readonly viewId: string;
}

export type MainView = ViewName | PluginPaneView;

/** What a route puts into its data: `{ view: 'team' } satisfies ViewData`. */
export interface ViewData {
  view: ViewName | PluginPaneView['kind'];
}

export function viewOf(root: ActivatedRouteSnapshot): MainView {
  let route = root;
  while (route.firstChild) route = route.firstChild;
  const { view = 'home' } = route.data as Partial<ViewData>;
  if (view !== 'plugin-pane') return view;
  const { pluginId = '', viewId = '' } = route.params as Partial<PluginPaneView>;
  return { kind: view, pluginId, viewId };
}
