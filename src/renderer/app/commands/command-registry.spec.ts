import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { CommandRegistry, PLUGIN_COMMANDS } from './command-registry.ts';

function start(openPath: string | null = 'Notes/Plan.md') {
  const done: string[] = [];
  const does = (what: string) => (argument?: unknown) => void done.push([what, argument].filter(Boolean).join(' '));
  const trash = signal([
    { id: 't1', originalPath: 'Notes/Plan.md', held: 'device', deletedAt: '2126-01-01T00:00:00Z' },
    { id: 't0', originalPath: 'Notes/Plan.md', held: 'device', deletedAt: '2026-01-01T00:00:00Z' },
  ]);
  const deleteBehaviour = signal('trash');
  const named = (names: string) => Object.fromEntries(names.split(' ').map((name) => [name, does(name)]));
  const provide = (token: unknown, useValue: object) => ({ provide: token, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(BRIDGE, named('revealInFinder')),
      provide(EngineService, {
        openPath: signal(openPath),
        folderList: signal(['Notes']),
        trash,
        ...named('deletePage trashFile newChat'),
        restoreAllFromTrash: async (ids: string[]) => ids.map((id) => `restored ${id}`),
      }),
      provide(SettingsService, {
        recentCommands: signal([]),
        pushRecentCommand: () => {},
        deleteBehaviour,
        ...named('toggleFavorite reloadFiles'),
      }),
      provide(UiStateService, {
        mainView: signal('page'),
        canGoBack: signal(false),
        canGoForward: signal(true),
        searchOpen: signal(false),
        ...named('requestNewPage requestRenameOpenPage requestFind open goHome forward'),
      }),
      provide(ConfirmService, { ask: async ({ title }: { title: string }) => !done.push(title) || true }),
      provide(PLUGIN_COMMANDS, signal([{ pluginId: 'acme', id: 'count', title: 'Count words', run: does('count') }])),
    ],
  });
  const commands = TestBed.inject(CommandRegistry);
  const press = (key: string, { target = document.body, ...more }: KeyboardEventInit & { target?: Element } = {}) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more });
    target.addEventListener('keydown', (pressed) => commands.dispatch(pressed as KeyboardEvent), { once: true });
    target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  return { commands, done, press, trash, deleteBehaviour };
}

test('keys run commands once, and leave text to whoever types', () => {
  const { press, done } = start();
  const field = document.createElement('input');
  expect([press('F2'), press('F2', { target: field })]).toEqual([true, false]);
  expect([press('n', { ctrlKey: true, target: field }), press('n', { ctrlKey: true, repeat: true })]).toEqual([
    true,
    true,
  ]);
  expect([press('Backspace', { metaKey: true, target: field }), press('q', { ctrlKey: true })]).toEqual([false, false]);
  expect(done).toEqual(['requestRenameOpenPage', 'requestNewPage']);
});

test.each([
  ['Notes/Plan.md', ['page.find', 'page.trash', 'page.revealInNavigation'], ['page.openExternally', 'go.back']],
  ['Board.excalidraw', ['page.openExternally', 'page.trash'], ['page.find']],
  ['team:Notes.md', ['page.find'], ['page.revealInNavigation']],
  [null, ['go.home', 'go.forward', 'plugin.acme.count'], ['page.trash', 'page.rename', 'page.openExternally']],
])('with %s open', (path, present, missing) => {
  const { commands } = start(path);
  const ids = commands.available().map(({ id }) => id);
  expect(ids).toEqual(expect.arrayContaining(present));
  expect(ids.filter((id) => missing.includes(id))).toEqual([]);
});

test('a page goes to the trash after a question, and comes back from its toast', async () => {
  const { commands, done, trash, deleteBehaviour } = start();
  const toast = TestBed.inject(ToastService);
  await commands.trashOpenPage();
  expect(done).toEqual(['reloadFiles', 'Move “Plan” to the trash?', 'deletePage Notes/Plan.md']);
  expect(toast.toasts()[0]?.message).toBe('Moved “Plan” to the trash.');
  toast.toasts()[0]?.action?.run();
  await vi.waitFor(() => expect(done).toContain('open restored t1'), 20_000);
  trash.set([]);
  await commands.trashOpenPage();
  expect(toast.toasts()[0]?.action).toBeUndefined();
  deleteBehaviour.set('permanent');
  await commands.trashOpenPage();
  expect(done).toContain('Delete “Plan” for good?');
  expect(toast.toasts()[0]?.message).toBe('Deleted “Plan” for good.');
});
