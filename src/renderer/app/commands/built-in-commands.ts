import { isMachineryPath, isPagePath } from '@corvelane/protocol';
import type { Bridge } from '../bridge.ts';
import type { Engine } from '../engine/engine.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import type { pageActions } from './page-actions.ts';
import type { workspaceActions } from './workspace-actions.ts';

/** What commands work with. */
export interface CommandReach {
  readonly ui: UiStateService;
  readonly engine: Engine;
  readonly settings: SettingsService;
  readonly bridge: Bridge;
  readonly clipboard: Pick<Clipboard, 'writeText'>;
  readonly page: ReturnType<typeof pageActions>;
  readonly workspace: ReturnType<typeof workspaceActions>;
}

export interface BuiltInCommand {
  id: string;
  group: 'Navigate' | 'Page' | 'View' | 'Team' | 'Search' | 'Appearance' | 'Workspace' | 'Settings';
  title: string;
  chord?: string;
  /** When it can be run; always when absent. */
  when?: (reach: CommandReach) => boolean;
  /** For what is on or off; the application menu shows it. */
  ticked?: (reach: CommandReach) => boolean;
  /** Reports its own failures. */
  run: (reach: CommandReach) => unknown;
}

const whenOpen =
  (fits: (path: string) => boolean) =>
  ({ ui, engine }: CommandReach): boolean => {
    const path = ui.mainView() === 'page' ? engine.openPath() : null;
    return path !== null && fits(path);
  };
const onPage = whenOpen(() => true);
const onMarkdown = whenOpen(isPagePath);
/** A page or file that the sidebar lists. */
const onContent = whenOpen((path) => !isMachineryPath(path));
/** Anything open that is not a Markdown page. */
const onOtherFile = whenOpen((path) => !isPagePath(path));

const withOpenPath =
  (act: (reach: CommandReach, path: string) => unknown) =>
  (reach: CommandReach): unknown => {
    const path = reach.engine.openPath();
    return path !== null && act(reach, path);
  };
const inPanel =
  (tab: string) =>
  ({ ui }: CommandReach): boolean =>
    ui.rightPanelOpen() && ui.rightPanelTab() === tab;
const showTeam =
  (tab: 'agents' | 'skills') =>
  ({ ui }: CommandReach): unknown => {
    ui.teamTab.set(tab);
    return ui.go('team');
  };

/**
 * Every command of the application, in the order of the palette: its name, its keys, when there is something to do, and
 * what it does. The application menu and shortcut lists name them by their ids.
 */
export const BUILT_IN_COMMANDS = [
  { id: 'go.home', group: 'Navigate', title: 'Go to Home', run: ({ ui }) => ui.goHome() },
  { id: 'go.team', group: 'Navigate', title: 'Go to Team', run: ({ ui }) => ui.go('team') },
  { id: 'go.tasks', group: 'Navigate', title: 'Go to Tasks', run: ({ ui }) => ui.go('tasks') },
  { id: 'go.inbox', group: 'Navigate', title: 'Go to Inbox', run: ({ ui }) => ui.go('inbox') },
  { id: 'go.integrations', group: 'Navigate', title: 'Go to Integrations', run: ({ ui }) => ui.goIntegrations() },
  { id: 'go.graph', group: 'Navigate', title: 'Open the graph', run: ({ ui }) => ui.go('graph') },
  { id: 'go.tags', group: 'Navigate', title: 'Browse tags', run: ({ ui }) => ui.browseTag() },
  { id: 'go.trash', group: 'Navigate', title: 'Open the trash', run: ({ ui }) => ui.go('trash') },
  { id: 'go.help', group: 'Navigate', title: 'Open help', run: ({ ui }) => ui.go('help') },
  { id: 'go.back', group: 'Navigate', title: 'Go back', when: ({ ui }) => ui.canGoBack(), run: ({ ui }) => ui.back() },
  {
    id: 'go.forward',
    group: 'Navigate',
    title: 'Go forward',
    when: ({ ui }) => ui.canGoForward(),
    run: ({ ui }) => ui.forward(),
  },

  { id: 'page.new', group: 'Page', title: 'New page', chord: 'mod+n', run: ({ ui }) => ui.requestNewPage() },
  { id: 'canvas.new', group: 'Page', title: 'New canvas', run: ({ ui }) => ui.requestNewCanvas() },
  { id: 'folder.new', group: 'Page', title: 'New folder', run: ({ ui }) => ui.requestNewFolder() },
  {
    id: 'page.rename',
    group: 'Page',
    title: 'Rename the open page',
    chord: 'f2',
    when: onPage,
    run: ({ ui }) => ui.requestRenameOpenPage(),
  },
  {
    id: 'page.move',
    group: 'Page',
    title: 'Move the open page to another folder',
    chord: 'mod+shift+m',
    when: onPage,
    run: ({ page }) => page.moveOpenPage(),
  },
  {
    id: 'page.trash',
    group: 'Page',
    title: 'Move the open page to the trash',
    chord: 'mod+backspace',
    when: onPage,
    run: ({ page }) => page.trashOpenPage(),
  },
  {
    id: 'page.find',
    group: 'Page',
    title: 'Find in the open page',
    chord: 'mod+f',
    when: onMarkdown,
    run: ({ ui }) => ui.requestFind(),
  },
  {
    id: 'page.star',
    group: 'Page',
    title: 'Add or remove this page from favorites',
    when: onPage,
    ticked: ({ engine, settings }) => settings.favorites().includes(engine.openPath() ?? ''),
    run: withOpenPath(({ settings }, path) => settings.toggleFavorite(path)),
  },
  {
    id: 'page.copyPath',
    group: 'Page',
    title: 'Copy the path of the open page',
    when: onPage,
    run: withOpenPath(({ clipboard }, path) => clipboard.writeText(path)),
  },
  {
    id: 'page.revealInNavigation',
    group: 'Page',
    title: 'Reveal the open page in navigation',
    when: onContent,
    run: ({ ui }) => ui.requestRevealOpenPage(),
  },
  {
    id: 'page.reveal',
    group: 'Page',
    title: 'Reveal the open page in Finder',
    when: onPage,
    run: withOpenPath(({ bridge }, path) => bridge.revealInFinder(path)),
  },
  {
    id: 'page.openExternally',
    group: 'Page',
    title: 'Open the file in its default app',
    when: onOtherFile,
    run: withOpenPath(({ bridge }, path) => bridge.openFileExternally(path)),
  },

  {
    id: 'view.sidebar',
    group: 'View',
    title: 'Show or hide the sidebar',
    chord: 'mod+\\',
    ticked: ({ ui }) => ui.sidebarShown(),
    run: ({ ui }) => ui.toggleSidebar(),
  },
  {
    id: 'view.panel',
    group: 'View',
    title: 'Show or hide the right panel',
    ticked: ({ ui }) => ui.rightPanelOpen(),
    run: ({ ui }) => ui.toggleRightPanel(),
  },
  {
    id: 'view.chat',
    group: 'View',
    title: 'Open the chat panel',
    ticked: inPanel('chat'),
    run: ({ ui }) => ui.openPanel('chat'),
  },
  {
    id: 'view.outline',
    group: 'View',
    title: 'Open the outline panel',
    ticked: inPanel('outline'),
    run: ({ ui }) => ui.openPanel('outline'),
  },
  {
    id: 'view.info',
    group: 'View',
    title: 'Open the info panel',
    ticked: inPanel('info'),
    run: ({ ui }) => ui.openPanel('info'),
  },
  {
    id: 'view.history',
    group: 'View',
    title: 'Open the history panel',
    ticked: inPanel('history'),
    run: ({ ui }) => ui.openPanel('history'),
  },

  {
    id: 'team.newChat',
    group: 'Team',
    title: 'New chat',
    run: ({ engine, ui }) => {
      engine.newChat();
      ui.openPanel('chat');
    },
  },
  { id: 'team.newAgent', group: 'Team', title: 'New agent', run: ({ ui }) => ui.newAgent() },
  { id: 'team.newTask', group: 'Team', title: 'New task', run: ({ ui }) => ui.openTask('new') },
  { id: 'team.newProject', group: 'Team', title: 'New project', run: ({ ui }) => ui.openProject('new') },
  { id: 'team.agents', group: 'Team', title: 'Show the agents', run: showTeam('agents') },
  {
    id: 'team.recurring',
    group: 'Team',
    title: 'Show the recurring tasks',
    run: ({ ui }) => ui.openTasksView('recurring'),
  },
  { id: 'team.skills', group: 'Team', title: 'Show the skills', run: showTeam('skills') },

  {
    id: 'search.open',
    group: 'Search',
    title: 'Search pages, agents and tasks',
    chord: 'mod+shift+f',
    run: ({ ui }) => ui.searchOpen.set(true),
  },
  {
    id: 'search.reindex',
    group: 'Search',
    title: 'Rebuild the search index',
    run: ({ workspace }) => workspace.reindex(),
  },

  {
    id: 'theme.change',
    group: 'Appearance',
    title: 'Change the theme',
    run: ({ ui }) => ui.openSettings('appearance'),
  },
  {
    id: 'theme.textBigger',
    group: 'Appearance',
    title: 'Make the editor text bigger',
    run: ({ settings }) => settings.setEditorFontSize(settings.editorFontSize() + 1),
  },
  {
    id: 'theme.textSmaller',
    group: 'Appearance',
    title: 'Make the editor text smaller',
    run: ({ settings }) => settings.setEditorFontSize(settings.editorFontSize() - 1),
  },

  {
    id: 'workspace.switch',
    group: 'Workspace',
    title: 'Open another workspace…',
    run: ({ workspace }) => workspace.switchWorkspace(),
  },
  {
    id: 'workspace.backup',
    group: 'Workspace',
    title: 'Back up this workspace…',
    run: ({ workspace }) => workspace.backup(),
  },
  {
    id: 'workspace.move',
    group: 'Workspace',
    title: 'Move the workspace folder…',
    run: ({ ui }) => ui.openSettings('storage'),
  },
  {
    id: 'workspace.import',
    group: 'Workspace',
    title: 'Import a vault, a graph or a folder…',
    run: ({ ui }) => ui.openSettings('import'),
  },

  {
    id: 'settings.open',
    group: 'Settings',
    title: 'Open settings',
    chord: 'mod+,',
    run: ({ ui }) => ui.go('settings'),
  },
  {
    id: 'settings.providers',
    group: 'Settings',
    title: 'Set up an AI provider',
    run: ({ ui }) => ui.openSettings('providers'),
  },
  {
    id: 'settings.shortcuts',
    group: 'Settings',
    title: 'Show the keyboard shortcuts',
    run: ({ ui }) => ui.openSettings('shortcuts'),
  },
] as const satisfies readonly BuiltInCommand[];

export type CommandId = (typeof BUILT_IN_COMMANDS)[number]['id'];
