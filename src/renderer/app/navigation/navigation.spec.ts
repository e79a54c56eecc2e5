import { Location } from '@angular/common';
import { Component, DestroyRef, inject, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router, RouterOutlet, type Routes } from '@angular/router';
import type { TreeNode } from '@corvelane/protocol';
import { type ConfirmOptions, ConfirmService } from '../../ui/overlays/confirm.ts';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { openPage } from '../engine/workspace/open-page.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { NavigationService } from './navigation-service.ts';
import { provideNavigation } from './provide-navigation.ts';
import { UiStateService } from './ui-state-service.ts';
import { UnsavedChangesService, unsavedChangesGuard } from './unsaved-changes-service.ts';

@Component({ selector: 'test-screen', template: '' })
class Screen {}

const dirty = signal(false);
const saving = signal(false);
const letGo = vi.fn();
let form: DestroyRef;
@Component({ selector: 'test-form', template: '' })
class Form {
  constructor() {
    form = inject(DestroyRef);
    inject(UnsavedChangesService).register(dirty, form, { saving, letGo });
  }
}

/** A page whose screen takes its time to load, or never does. */
let loading: Promise<boolean> = Promise.resolve(true);
const routes: Routes = [
  { path: '', pathMatch: 'full', component: Screen, data: { view: 'home' } },
  {
    path: 'page/:path',
    component: Screen,
    data: { view: 'page' },
    runGuardsAndResolvers: 'always',
    canActivate: [() => loading],
  },
  { path: 'tasks', component: Screen, data: { view: 'tasks' } },
  { path: 'skill', component: Screen, data: { view: 'skill' } },
  { path: 'agent/:id', component: Form, data: { view: 'agent' }, canDeactivate: [unsavedChangesGuard] },
  { path: 'plugin/:pluginId/:viewId', component: Screen, data: { view: 'plugin-pane' } },
];

@Component({ imports: [RouterOutlet], template: '<router-outlet />' })
class Root {}

const tree: TreeNode[] = ['a.md', 'b.md', 'F/c d.md'].map((path) => ({ path, name: path, kind: 'page' }));
/** A page that an editor holds, whether or not it has a file. */
let inEditor: string | null = null;
const confirm = { answer: true, asked: 0, titles: [] as string[], waits: true };

async function start() {
  loading = Promise.resolve(true);
  dirty.set(false);
  saving.set(false);
  inEditor = null;
  Object.assign(confirm, { answer: true, asked: 0, titles: [], waits: true });
  const list = signal(tree);
  const engine = {
    ...openPage({ fileList: signal([]), refreshTree: async () => {} }).offers,
    hasDocument: (path: string) => path === inEditor,
    missingFolder: () => null,
    tree: list,
    // A page that was just made.
    refreshTree: async () => list.set([...tree, { path: 'new.md', name: 'new.md', kind: 'page' }]),
    ready: signal(true),
    personas: signal([{ id: 'agt_scout', path: 'team:Agents/Scout.md' }]),
    tasks: signal([]),
    templates: signal([]),
    useAgentChoice: () => {},
    chat: { threadId: signal('t') },
  };
  const settings = {
    loaded: signal(true),
    editorWorkspace: signal(null),
    lastOpenPage: signal(null),
    setEditorWorkspace: () => {},
    recentPages: signal([]),
    sidebarWidth: signal(256),
    rightPanelWidth: signal(480),
  };
  const ask = async (question: ConfirmOptions) => {
    confirm.asked++;
    confirm.titles.push(question.title);
    if (question.while && confirm.waits) await vi.waitFor(() => expect(question.while!()).toBe(false), 20_000);
    return confirm.answer;
  };
  TestBed.configureTestingModule({
    providers: [
      provideNavigation(routes),
      { provide: BRIDGE, useValue: {} },
      { provide: EngineService, useValue: engine },
      { provide: SettingsService, useValue: settings },
      { provide: ConfirmService, useValue: { ask } },
    ],
  });
  const ui = TestBed.inject(UiStateService);
  const router = TestBed.inject(Router);
  const panes = TestBed.inject(EditorWorkspaceService);
  const session = TestBed.inject(EditorSessionService);
  TestBed.createComponent(Root).detectChanges();
  router.initialNavigation();
  await vi.waitFor(() => expect(router.navigated).toBe(true), 20_000);
  /** The panes, the active one for editors, the open page and the address. */
  const shown = () => [
    panes
      .state()
      .islands.map(({ tabs, activePath }) => tabs.map(({ path }) => path + (path === activePath ? '*' : '')).join(' '))
      .join(' | '),
    session.activeIslandId() === panes.activeIslandId(),
    engine.openPath(),
    decodeURIComponent(router.url),
  ];
  return { ui, router, panes, session, engine, shown };
}

const loadForever = (): void => void (loading = new Promise(() => {}));

describe('opening', () => {
  test('moves panes, open page and address together', async () => {
    const { ui, shown, panes } = await start();
    expect(await ui.open('F/c d.md')).toBe(true);
    expect(shown()).toEqual(['F/c d.md*', true, 'F/c d.md', '/page/F/c d.md']);
    expect(await ui.openToRight('a.md')).toBe(true);
    expect(shown()).toEqual(['F/c d.md* | a.md*', true, 'a.md', '/page/a.md']);
    expect(ui.mainView()).toBe('page');
    expect(await ui.open('nowhere.md', { find: ' x ' })).toBe(false);
    expect([ui.pendingFind(), panes.activePath()]).toEqual([{ path: 'nowhere.md', query: 'x' }, 'a.md']);
  });

  test('waits for the list to have what was just made', async () => {
    const { ui, shown } = await start();
    await ui.open('a.md');
    expect(await ui.openToRight('new.md')).toBe(true);
    expect(shown()[0]).toBe('a.md* | new.md*');
  });

  test('agents and plugins have their own screens', async () => {
    const { ui, router } = await start();
    await ui.open('team:Agents/Scout.md');
    expect([router.url, ui.mainView()]).toEqual(['/agent/agt_scout', 'agent']);
    await ui.goPluginPane('acme', 'board');
    expect(ui.mainView()).toEqual({ kind: 'plugin-pane', pluginId: 'acme', viewId: 'board' });
  });
});

describe('what the address does not follow', () => {
  test.each([
    ['is refused', () => (loading = Promise.resolve(false))],
    ['fails', () => (loading = Promise.reject(new Error('no such code')))],
  ])('%s', async (_, stop) => {
    const { ui, shown } = await start();
    await ui.open('a.md');
    const before = shown();
    stop();
    expect(await ui.openToRight('b.md')).toBe(false);
    expect(shown()).toEqual(before);
  });

  test('is overtaken by another screen', async () => {
    const { ui, shown } = await start();
    await ui.open('a.md');
    loadForever();
    const opening = ui.openToRight('b.md');
    expect(shown()[2]).toBe('b.md');
    await ui.go('tasks');
    expect([await opening, shown()]).toEqual([false, ['a.md*', true, 'a.md', '/tasks']]);
  });

  test('is overtaken by another page, whose failure takes back both', async () => {
    const { ui, shown, engine, panes } = await start();
    await ui.open('a.md');
    loadForever();
    const first = ui.openToRight('b.md');
    panes.lifecycle.moved('a.md', 'A.md');
    loading = Promise.resolve(false);
    const second = ui.openToRight('F/c d.md');
    expect([await first, await second]).toEqual([false, false]);
    expect([shown()[0], engine.openPath()]).toEqual(['A.md*', 'A.md']);
  });

  test('is called back by a click on the page that is still shown', async () => {
    const { ui, shown } = await start();
    await ui.open('a.md');
    loadForever();
    const away = ui.openInNewTab('b.md');
    expect(await ui.open('a.md')).toBe(true);
    expect([await away, shown()]).toEqual([false, ['a.md* b.md', true, 'a.md', '/page/a.md']]);
  });
});

describe('tabs', () => {
  test('closing the last one goes home, closing others stays', async () => {
    const { ui, shown, panes } = await start();
    const navigation = TestBed.inject(NavigationService);
    await ui.open('a.md');
    await ui.openInNewTab('b.md');
    expect(await navigation.closeEditorTab('island-1', 'a.md')).toBe(true);
    expect(shown()).toEqual(['b.md*', true, 'b.md', '/page/b.md']);
    expect(await navigation.selectEditorTab('island-1', 'a.md')).toBe(false);
    await ui.openToRight('a.md');
    expect(await navigation.activateEditorIsland('island-1')).toBe(true);
    expect([shown()[3], panes.activeIslandId()]).toEqual(['/page/b.md', 'island-1']);
    await navigation.closeEditorTab('island-1', 'b.md');
    await navigation.closeEditorTab('island-2', 'a.md');
    expect(shown()).toEqual(['', true, null, '/']);
  });

  test('follow a page that moves or goes, unless another screen is shown', async () => {
    const { ui, shown, engine, panes } = await start();
    await ui.open('a.md');
    await ui.openInNewTab('b.md');
    engine.followMove('b.md', 'B.md');
    await vi.waitFor(() => expect(shown()).toEqual(['a.md B.md*', true, 'B.md', '/page/B.md']), 20_000);
    engine.notifyPathRemoved('B.md', 'page');
    engine.closeOpenPage();
    await vi.waitFor(() => expect(shown()).toEqual(['a.md*', true, 'a.md', '/page/a.md']), 20_000);
    await ui.go('tasks');
    panes.lifecycle.removed('a.md');
    engine.closeOpenPage();
    expect(shown()).toEqual(['', true, null, '/tasks']);
  });

  test('show a page that somebody asked for in a message, from any screen', async () => {
    const { ui, shown, engine } = await start();
    await ui.open('a.md');
    await ui.go('tasks');
    engine.showPage('b.md');
    await vi.waitFor(() => expect(shown()).toEqual(['b.md*', true, 'b.md', '/page/b.md']), 20_000);
  });

  test('give way to the next one when another program has removed the open page', async () => {
    const { ui, shown, engine } = await start();
    for (const path of ['F/c d.md', 'a.md', 'b.md']) await ui.openInNewTab(path);
    engine.tree.set(tree.slice(2));
    engine.closeOpenPage();
    await vi.waitFor(() => expect(shown()).toEqual(['F/c d.md*', true, 'F/c d.md', '/page/F/c d.md']), 20_000);
  });

  test('stay beside a page that is gone when they are gone too and hold unsaved text', async () => {
    const { ui, shown, engine } = await start();
    await ui.open('b.md');
    await ui.openToRight('a.md');
    inEditor = 'b.md';
    engine.tree.set([]);
    engine.leavePage('a.md');
    await vi.waitFor(() => expect(shown()).toEqual(['b.md*', true, 'b.md', '/page/b.md']), 20_000);
  });
});

describe('a screen with unsaved edits', () => {
  test('is left after one question, whichever way', async () => {
    const { ui, router } = await start();
    const ways = [() => ui.open('a.md'), () => ui.openAgent('other'), () => ui.openSkill('x'), () => ui.go('tasks')];
    for (const leave of ways) {
      await router.navigateByUrl('/agent/one');
      dirty.set(true);
      Object.assign(confirm, { answer: false, asked: 0 });
      await leave();
      expect([router.url, confirm.asked]).toEqual(['/agent/one', 1]);
      confirm.answer = true;
      await leave();
      expect([router.url === '/agent/one', confirm.asked]).toEqual([false, 2]);
      dirty.set(false);
    }
  });

  test('keeps the history whole when going back is refused', async () => {
    const { ui, router } = await start();
    const location = TestBed.inject(Location);
    const arrives = (url: string) => vi.waitFor(() => expect(router.url).toBe(url), 20_000);
    await ui.go('tasks');
    await ui.open('a.md');
    await router.navigateByUrl('/agent/one');
    dirty.set(true);
    confirm.answer = false;
    location.back();
    await vi.waitFor(() => expect(confirm.asked).toBe(1), 20_000);
    await vi.waitFor(() => expect(location.path()).toBe('/agent/one'), 20_000);
    dirty.set(false);
    location.back();
    await arrives('/page/a.md');
    location.back();
    await arrives('/tasks');
    location.forward();
    await arrives('/page/a.md');
  });

  test('a form that is being saved is left without a question, unless that fails', async () => {
    const { router } = await start();
    for (const isSaved of [true, false]) {
      await router.navigateByUrl('/agent/one');
      dirty.set(true);
      saving.set(true);
      const leaving = router.navigateByUrl('/tasks');
      await vi.waitFor(() => expect(TestBed.inject(UnsavedChangesService).hasLeft(form)).toBe(true), 20_000);
      dirty.set(!isSaved);
      saving.set(false);
      expect(await leaving).toBe(true);
      expect(confirm.asked).toBe(isSaved ? 0 : 1);
    }
  });

  test('whoever leaves while a save takes long is told so, and goes on when it is done', async () => {
    const { router } = await start();
    for (const isSaved of [true, false]) {
      await router.navigateByUrl('/agent/one');
      dirty.set(true);
      saving.set(true);
      confirm.titles = [];
      vi.useFakeTimers({ toFake: ['setTimeout'] });
      const leaving = router.navigateByUrl('/tasks');
      await vi.advanceTimersByTimeAsync(60_000);
      vi.useRealTimers();
      await vi.waitFor(() => expect(confirm.titles).toEqual(['Still saving']), 20_000);
      expect(TestBed.inject(UnsavedChangesService).hasLeft(form)).toBe(true);
      dirty.set(!isSaved);
      saving.set(false);
      expect(await leaving).toBe(true);
      expect(confirm.titles.slice(1)).toEqual(isSaved ? [] : ['Leave without saving?']);
    }
  });

  test('whoever does not wait for a save is not led back by it, and loses nothing if it fails', async () => {
    const { router } = await start();
    letGo.mockClear();
    for (const isLong of [true, false]) {
      await router.navigateByUrl('/agent/one');
      dirty.set(true);
      saving.set(isLong);
      confirm.waits = false;
      vi.useFakeTimers({ toFake: ['setTimeout'] });
      const leaving = router.navigateByUrl('/tasks');
      await vi.advanceTimersByTimeAsync(60_000);
      vi.useRealTimers();
      expect(await leaving).toBe(true);
      expect(TestBed.inject(UnsavedChangesService).hasLeft(form)).toBe(true);
      expect(letGo).toHaveBeenCalledTimes(isLong ? 0 : 1);
    }
  });

  test('an approval counts once, and for the screen that asked', async () => {
    const { router } = await start();
    const unsaved = TestBed.inject(UnsavedChangesService);
    await router.navigateByUrl('/agent/one');
    dirty.set(true);
    confirm.answer = false;
    const state = { cvlUnsavedApproval: unsaved.approveNavigation() };
    expect(await router.navigateByUrl('/agent/two', { state })).toBe(true);
    await router.navigateByUrl('/tasks', { state });
    expect([confirm.asked, router.url]).toEqual([1, '/agent/two']);
  });
});
