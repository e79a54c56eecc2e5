// Every command of the application, in the order of the palette. Menus and shortcut lists name them by their ids.

interface BuiltInCommand {
  id: string;
  group: 'Navigate' | 'Page' | 'View' | 'Team' | 'Search' | 'Appearance' | 'Workspace' | 'Settings';
  title: string;
  chord?: string;
  /** When it can be run; always when absent. */
  when?: CommandCondition;
}

export type CommandCondition =
  | 'canGoBack'
  | 'canGoForward'
  | 'onPage'
  | 'onMarkdown'
  /** A page or file that the sidebar lists. */
  | 'onContent'
  /** Anything open that is not a Markdown page. */
  | 'onOtherFile';

export const BUILT_IN_COMMANDS = [
  { id: 'go.home', group: 'Navigate', title: 'Go to Home' },
  { id: 'go.team', group: 'Navigate', title: 'Go to Team' },
  { id: 'go.tasks', group: 'Navigate', title: 'Go to Tasks' },
  { id: 'go.inbox', group: 'Navigate', title: 'Go to Inbox' },
  { id: 'go.integrations', group: 'Navigate', title: 'Go to Integrations' },
  { id: 'go.graph', group: 'Navigate', title: 'Open the graph' },
  { id: 'go.tags', group: 'Navigate', title: 'Browse tags' },
  { id: 'go.trash', group: 'Navigate', title: 'Open the trash' },
  { id: 'go.help', group: 'Navigate', title: 'Open help' },
  { id: 'go.back', group: 'Navigate', title: 'Go back', when: 'canGoBack' },
  { id: 'go.forward', group: 'Navigate', title: 'Go forward', when: 'canGoForward' },

  { id: 'page.new', group: 'Page', title: 'New page', chord: 'mod+n' },
  { id: 'canvas.new', group: 'Page', title: 'New canvas' },
  { id: 'folder.new', group: 'Page', title: 'New folder' },
  { id: 'page.rename', group: 'Page', title: 'Rename the open page', chord: 'f2', when: 'onPage' },
  {
    id: 'page.move',
    group: 'Page',
    title: 'Move the open page to another folder',
    chord: 'mod+shift+m',
    when: 'onPage',
  },
  { id: 'page.trash', group: 'Page', title: 'Move the open page to the trash', chord: 'mod+backspace', when: 'onPage' },
  { id: 'page.find', group: 'Page', title: 'Find in the open page', chord: 'mod+f', when: 'onMarkdown' },
  { id: 'page.star', group: 'Page', title: 'Add or remove this page from favorites', when: 'onPage' },
  { id: 'page.copyPath', group: 'Page', title: 'Copy the path of the open page', when: 'onPage' },
  { id: 'page.revealInNavigation', group: 'Page', title: 'Reveal the open page in navigation', when: 'onContent' },
  { id: 'page.reveal', group: 'Page', title: 'Reveal the open page in Finder', when: 'onPage' },
  { id: 'page.openExternally', group: 'Page', title: 'Open the file in its default app', when: 'onOtherFile' },

  { id: 'view.sidebar', group: 'View', title: 'Show or hide the sidebar', chord: 'mod+\\' },
  { id: 'view.panel', group: 'View', title: 'Show or hide the right panel' },
  { id: 'view.chat', group: 'View', title: 'Open the chat panel' },
  { id: 'view.outline', group: 'View', title: 'Open the outline panel' },
  { id: 'view.info', group: 'View', title: 'Open the info panel' },
  { id: 'view.history', group: 'View', title: 'Open the history panel' },

  { id: 'team.newChat', group: 'Team', title: 'New chat' },
  { id: 'team.newAgent', group: 'Team', title: 'New agent' },
  { id: 'team.newTask', group: 'Team', title: 'New task' },
  { id: 'team.newProject', group: 'Team', title: 'New project' },
  { id: 'team.agents', group: 'Team', title: 'Show the agents' },
  { id: 'team.recurring', group: 'Team', title: 'Show the recurring tasks' },
  { id: 'team.skills', group: 'Team', title: 'Show the skills' },

  { id: 'search.open', group: 'Search', title: 'Search pages, agents and tasks', chord: 'mod+shift+f' },
  { id: 'search.reindex', group: 'Search', title: 'Rebuild the search index' },

  { id: 'theme.change', group: 'Appearance', title: 'Change the theme' },
  { id: 'theme.textBigger', group: 'Appearance', title: 'Make the editor text bigger' },
  { id: 'theme.textSmaller', group: 'Appearance', title: 'Make the editor text smaller' },

  { id: 'workspace.switch', group: 'Workspace', title: 'Open another workspace…' },
  { id: 'workspace.backup', group: 'Workspace', title: 'Back up this workspace…' },
  { id: 'workspace.move', group: 'Workspace', title: 'Move the workspace folder…' },
  { id: 'workspace.import', group: 'Workspace', title: 'Import a vault, a graph or a folder…' },

  { id: 'settings.open', group: 'Settings', title: 'Open settings', chord: 'mod+,' },
  { id: 'settings.providers', group: 'Settings', title: 'Set up an AI provider' },
  { id: 'settings.shortcuts', group: 'Settings', title: 'Show the keyboard shortcuts' },
] as const satisfies readonly BuiltInCommand[];

export type CommandId = (typeof BUILT_IN_COMMANDS)[number]['id'];
