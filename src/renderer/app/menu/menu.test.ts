import { menuTargetItems } from '@corvelane/shared/menu-template';
import { expect, test } from 'vitest';
import { BUILT_IN_COMMANDS } from '../commands/built-in-commands.ts';
import { keyboardShortcutList } from './menu-shortcuts.ts';
import type { MenuContext } from './menu-actions.ts';
import { menuItemStates } from './menu-states.ts';
import { routineActions } from './routine-actions.ts';

const context = (changes: Partial<MenuContext> = {}): MenuContext => ({
  ready: true,
  held: false,
  availableCommands: new Set(['page.new']),
  tickedCommands: new Set(),
  onMarkdown: false,
  canEdit: false,
  hasOpenTab: false,
  mode: 'write',
  tasksView: 'board',
  chatBusy: false,
  canPauseRoutines: false,
  canResumeRoutines: false,
  taskActions: new Set(),
  ...changes,
});
const having = (state: 'enabled' | 'checked', changes: Partial<MenuContext>) =>
  Object.entries(menuItemStates(context(changes))).flatMap(([target, states]) => (states[state] ? [target] : []));
const actions = (names: string) => names.split(' ').map((name) => `action:${name}`);

const WITHOUT_WORKSPACE = actions(
  'checkForUpdates reportProblem copyDiagnostics openLogs privacyPolicy termsOfService',
);

test('before the window is ready only what helps in trouble can be chosen', () => {
  expect(having('enabled', { ready: false })).toEqual(WITHOUT_WORKSPACE);
});

test('while a dialog is open nothing beneath it can be chosen', () => {
  const all = { onMarkdown: true, canEdit: true, hasOpenTab: true, chatBusy: true };
  expect(having('enabled', { ...all, held: true })).toEqual([
    WITHOUT_WORKSPACE[0],
    ...actions('undo redo'),
    ...WITHOUT_WORKSPACE.slice(1),
  ]);
});

test.each<[string, Partial<MenuContext>, string[]]>([
  ['a page is read', { onMarkdown: true, mode: 'read' }, actions('writeMode sourceMode readMode')],
  ['a tab is open', { hasOpenTab: true }, actions('closeTab splitRight')],
  ['an agent answers', { chatBusy: true }, actions('stopChat')],
  ['routines run', { canPauseRoutines: true }, actions('pauseRoutines')],
  ['a task can be run', { taskActions: new Set(['taskRunNow']) }, actions('taskRunNow')],
])('while %s there is more to choose', (_, changes, more) => {
  const before = having('enabled', {});
  expect(having('enabled', changes).filter((target) => !before.includes(target))).toEqual(more);
});

test.each<[Partial<MenuContext>, string[]]>([
  [{}, actions('tasksBoard')],
  [{ hasOpenTab: true, mode: 'source', tasksView: 'list' }, actions('tasksList sourceMode')],
  [{ tickedCommands: new Set(['view.sidebar', 'page.star']) }, ['page.star', 'action:tasksBoard', 'view.sidebar']],
])('%j ticks %j', (changes, ticked) => {
  expect(having('checked', changes)).toEqual(ticked);
});

test('the list of shortcuts has those of the menu', () => {
  expect(keyboardShortcutList()).toContainEqual({ keys: '⌘⌥←', does: 'Go Back' });
});

test.each([
  [0, []],
  [1, ['One routine could not be paused.']],
  [2, ['2 routines could not be paused.']],
])('of three routines %i stay on', async (failing, said) => {
  const told: string[] = [];
  const asked: unknown[] = [];
  const setRoutineEnabled = async (id: string, on: boolean): Promise<void> => {
    if (asked.push([id, on]) <= failing) throw new Error('refused');
  };
  const personas = () => ['a', 'b', 'c', 'without'].map((id) => ({ id, ...(id.length === 1 && { routine: {} }) }));
  const engine = { personas, routineOn: () => true, setRoutineEnabled, refreshRoutines: async () => {} };
  const toast = { error: (message: string) => told.push(message) };
  await routineActions(engine as never, toast as never).setAll(false);
  expect([told, asked]).toEqual([said, ['a', 'b', 'c'].map((id) => [id, false])]);
});

test('every command of the menu is one that the window has', () => {
  const known = new Set<string>(BUILT_IN_COMMANDS.map(({ id }) => id));
  const commands = menuTargetItems.flatMap((item) => (item.kind === 'command' ? item.id : []));
  expect(commands.filter((id) => !known.has(id))).toEqual([]);
});
