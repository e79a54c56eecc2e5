// The application menu. The shell draws it; the window says what is enabled and ticked, and carries out what is chosen.

/** The target tells the item from all others, in the menu and in what shell and window tell each other of it. */
export type MenuItem =
  /** Runs a command of the window. */
  | { kind: 'command'; id: string; title: string; chord?: string | undefined; check?: true }
  /** Formats the page that is being edited. */
  | { kind: 'format'; action: string; title: string; chord?: string | undefined }
  /** Any other work of the window. */
  | { kind: 'action'; action: string; title: string; chord?: string | undefined; check?: true }
  /** Something that every application has, and the shell does by itself. */
  | { kind: 'role'; role: MenuRole; title?: string | undefined; chord?: string | undefined }
  | { kind: 'separator' };

/**
 * Items with these names get no target: `menuTargetItems` filters them out, so a name added here
 * needs no case in `menuTargetOf`.
 */
export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'close'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'showSubstitutions'
  | 'startSpeaking'
  | 'showEmojiAndSymbols'
  | 'forceReload'
  | 'toggleDevTools';

/**
 * `MENU_TEMPLATE` is only checked against this shape and keeps its own narrower types, so the
 * targets are derived from the template and not from here.
 */
interface TopMenu {
  title: string;
  /**
   * May be empty, as in the Window menu, which has a `role` instead.
   */
  items: readonly MenuItem[];
  /** The system fills this menu, where it has one. */
  role?: 'windowMenu';
}

/**
 * One object stands at every place where the template has a separator, so it cannot be told apart
 * by reference, and a change to it would show everywhere.
 */
const separator = { kind: 'separator' } as const;
/**
 * The type parameter keeps the id as a literal type, which `MenuCommand` is later collected from;
 * with a plain `string` that union would accept any text. Without a chord the key is still there
 * and holds undefined.
 */
const command = <const Id extends string>(id: Id, title: string, chord?: string) =>
  ({ kind: 'command', id, title, chord }) as const;
/**
 * Gives the same kind as `command`, so the target is built the same way. An item made by `command`
 * has no `check` key at all, rather than a false one.
 */
const ticked = <const Id extends string>(id: Id, title: string, chord?: string) =>
  ({ kind: 'command', id, title, chord, check: true }) as const;
/**
 * The action is kept without a prefix. `menuTargetOf` puts it in front, so a format and an action
 * of the same name would still have different targets.
 */
const format = <const Action extends string>(action: Action, title: string, chord?: string) =>
  ({ kind: 'format', action, title, chord }) as const;
/**
 * The name lands under `action`, the same key that a format item uses, so only `kind` tells the
 * two apart.
 */
const action = <const Action extends string>(name: Action, title: string, chord?: string) =>
  ({ kind: 'action', action: name, title, chord }) as const;
const tickedAction = <const Action extends string>(name: Action, title: string) =>
  ({ kind: 'action', action: name, title, chord: undefined, check: true }) as const;
/**
 * The name is typed as the whole `MenuRole` and not as its own literal, since no target is derived
 * from it.
 */
const role = (name: MenuRole, title?: string, chord?: string) => ({ kind: 'role', role: name, title, chord }) as const;

/**
 * The types of the targets are read off this value. `as const` keeps the literals and `satisfies`
 * checks the shape without widening it; an annotation as `readonly TopMenu[]` would turn the ids
 * into plain strings. Removing an item therefore also removes its target from `MenuTarget`. Within
 * one kind no id or action may occur twice, because both items would get the same target.
 */
export const MENU_TEMPLATE = [
  {
    title: 'Corvelane',
    items: [
      role('about'),
      action('checkForUpdates', 'Check for Updates…'),
      separator,
      command('settings.open', 'Settings…', 'mod+,'),
      separator,
      role('services'),
      separator,
      role('hide'),
      role('hideOthers'),
      role('unhide'),
      separator,
      role('quit'),
    ],
  },
  {
    title: 'File',
    items: [
      command('page.new', 'New Page', 'mod+n'),
      command('folder.new', 'New Folder'),
      command('canvas.new', 'New Canvas'),
      separator,
      command('page.rename', 'Rename…'),
      command('page.move', 'Move…'),
      command('page.trash', 'Move to Trash'),
      ticked('page.star', 'Favorite'),
      separator,
      command('page.copyPath', 'Copy Path'),
      command('page.revealInNavigation', 'Reveal in Navigation'),
      command('page.reveal', 'Reveal in Finder'),
      command('page.openExternally', 'Open in Default App'),
      separator,
      command('workspace.backup', 'Back Up Workspace…'),
      command('workspace.switch', 'Open Another Workspace…'),
      separator,
      action('closeTab', 'Close Tab', 'mod+w'),
      role('close', 'Close Window', 'mod+shift+w'),
    ],
  },
  {
    title: 'Edit',
    items: [
      action('undo', 'Undo', 'mod+z'),
      action('redo', 'Redo', 'mod+shift+z'),
      separator,
      role('cut'),
      role('copy'),
      role('paste'),
      role('pasteAndMatchStyle'),
      role('delete'),
      role('selectAll'),
      separator,
      command('page.find', 'Find', 'mod+f'),
      command('search.open', 'Search Pages, Agents and Tasks'),
      separator,
      role('showSubstitutions'),
      role('startSpeaking'),
      separator,
      role('showEmojiAndSymbols', 'Emoji & Symbols'),
    ],
  },
  {
    title: 'Insert',
    items: [
      format('link', 'Link'),
      format('embed', 'Embed a Page'),
      format('callout', 'Callout'),
      separator,
      format('codeblock', 'Code Block'),
      format('math', 'Math Block'),
      format('mermaid', 'Mermaid Diagram'),
      format('table', 'Table'),
      format('hr', 'Divider'),
      separator,
      format('ul', 'Bullet List'),
      format('ol', 'Numbered List'),
      format('task', 'Task List', 'mod+l'),
      format('quote', 'Quote'),
      separator,
      format('image', 'Insert Image…'),
    ],
  },
  {
    title: 'Format',
    items: [
      format('h1', 'Heading 1'),
      format('h2', 'Heading 2'),
      format('h3', 'Heading 3'),
      separator,
      format('bold', 'Bold', 'mod+b'),
      format('italic', 'Italic', 'mod+i'),
      format('code', 'Inline Code'),
      separator,
      format('strike', 'Strikethrough'),
      separator,
      format('clear', 'Clear Formatting'),
    ],
  },
  {
    title: 'Team',
    items: [
      command('team.newChat', 'New Chat'),
      action('stopChat', 'Stop Reply'),
      separator,
      command('team.newAgent', 'New Agent'),
      action('newSkill', 'New Skill'),
      separator,
      command('team.agents', 'Show Agents'),
      action('showRoutines', 'Show Routines'),
      command('team.skills', 'Show Skills'),
      action('showSchedule', 'Show Schedule'),
      separator,
      action('pauseRoutines', 'Pause All Routines'),
      action('resumeRoutines', 'Resume All Routines'),
    ],
  },
  {
    title: 'Tasks',
    items: [
      command('team.newTask', 'New Task'),
      command('team.newProject', 'New Project'),
      separator,
      tickedAction('tasksBoard', 'Board View'),
      tickedAction('tasksList', 'List View'),
      tickedAction('tasksRecurring', 'Recurring View'),
      tickedAction('tasksProjects', 'Projects View'),
      tickedAction('tasksSchedule', 'Schedule View'),
      separator,
      action('taskMarkDone', 'Mark Done'),
      action('taskRunNow', 'Run Now'),
      action('taskStopRun', 'Stop Run'),
      separator,
      action('taskDelete', 'Delete Task'),
    ],
  },
  {
    title: 'View',
    items: [
      tickedAction('writeMode', 'Write'),
      tickedAction('sourceMode', 'Source'),
      tickedAction('readMode', 'Read'),
      separator,
      ticked('view.sidebar', 'Sidebar', 'mod+\\'),
      ticked('view.panel', 'Right Panel'),
      separator,
      ticked('view.chat', 'Chat Panel'),
      ticked('view.outline', 'Outline Panel'),
      ticked('view.info', 'Info Panel'),
      ticked('view.history', 'History Panel'),
      separator,
      action('splitRight', 'Split Right'),
      separator,
      command('go.back', 'Go Back', 'alt+mod+arrowleft'),
      command('go.forward', 'Go Forward', 'alt+mod+arrowright'),
      separator,
      role('forceReload', 'Force Reload', 'mod+shift+r'),
      role('toggleDevTools'),
    ],
  },
  { title: 'Window', items: [], role: 'windowMenu' },
  {
    title: 'Help',
    items: [
      command('go.help', 'Open Help'),
      command('settings.shortcuts', 'Keyboard Shortcuts…'),
      separator,
      action('reportProblem', 'Report a Problem…'),
      action('copyDiagnostics', 'Copy Diagnostics'),
      action('openLogs', 'Open Logs Folder'),
      action('debugInfo', 'Export Diagnostics…'),
      separator,
      action('privacyPolicy', 'Privacy Policy'),
      action('termsOfService', 'Terms of Service'),
    ],
  },
] as const satisfies readonly TopMenu[];

/**
 * The first `[number]` goes over the menus, the second over the items of each. A menu without
 * items adds nothing to the union.
 */
export type TemplateItem = (typeof MENU_TEMPLATE)[number]['items'][number];
/**
 * Each member of the union is tested on its own, so several kinds may be asked for at once, as
 * `TargetItem` does.
 */
type Of<Kind extends MenuItem['kind']> = Extract<TemplateItem, { kind: Kind }>;

/**
 * Holds ticked commands too, since they share the kind: both 'page.new' and 'page.star' are in it.
 */
type MenuCommand = Of<'command'>['id'];
type MenuFormat = Of<'format'>['action'];
export type MenuAction = Of<'action'>['action'];
/**
 * The template types spread over their unions, so 'bold' in `MenuFormat` gives 'format:bold'.
 * Commands stand without a prefix.
 */
type MenuTarget = MenuCommand | `format:${MenuFormat}` | `action:${MenuAction}`;
/** An item that the window carries out. */
export type TargetItem = Of<'command' | 'format' | 'action'>;

/**
 * `MenuTarget` spells both prefixes once more. They have to change together, or what
 * `menuTargetOf` returns no longer fits its type.
 */
const FORMAT = 'format:';
const ACTION = 'action:';

/**
 * The counterpart of `parseMenuTarget`: 'page.new' stays as it is, the format 'task' becomes
 * 'format:task' and the action 'tasksBoard' becomes 'action:tasksBoard'. The switch has no
 * default, so a further kind in `TargetItem` fails to compile until it gets a case.
 */
export function menuTargetOf(item: TargetItem): MenuTarget {
  switch (item.kind) {
    case 'command':
      return item.id;
    case 'format':
      return `${FORMAT}${item.action}`;
    case 'action':
      return `${ACTION}${item.action}`;
  }
}

/** What a target names: a command, where it does not say otherwise. */
export function parseMenuTarget(
  target: string,
): { kind: 'command'; id: string } | { kind: 'format' | 'action'; action: string } {
  // The prefixes are tested before the fallback, so no command id may begin with one of them. From
  // 'format:task' the first seven characters are cut, which leaves 'task'.
  if (target.startsWith(FORMAT)) return { kind: 'format', action: target.slice(FORMAT.length) };
  if (target.startsWith(ACTION)) return { kind: 'action', action: target.slice(ACTION.length) };
  // Nothing is looked up in the template: a text that no item has comes back as a command too,
  // which is why the id is a plain string here.
  return { kind: 'command', id: target };
}

/** All items of the template that the window carries out, in order. */
export const menuTargetItems: readonly TargetItem[] = MENU_TEMPLATE.flatMap(
  (menu): readonly TemplateItem[] => menu.items,
).filter((item) => item.kind !== 'separator' && item.kind !== 'role');
