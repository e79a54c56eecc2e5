import { Location } from '@angular/common';
import { Component, signal, type WritableSignal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import type { EngineNotice } from '@corvelane/protocol';
import type { AppState } from '@corvelane/shared/bridge/window';
import { type ToastAction, ToastService } from '../../ui/overlays/toast.ts';
import { DialogHold } from '../../ui/overlays/dialog-hold.ts';
import { AccountService } from '../account/account-service.ts';
import { BRIDGE } from '../bridge.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';
import { engineUnavailableSentence } from '../failure-sentences.ts';
import { AppMenuService } from '../menu/app-menu-service.ts';
import { MonitoringService } from '../monitoring/monitoring-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { parts, watchers } from '../parts.ts';
import { loadPageScreen } from '../screens.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { InstalledThemes } from '../theme/installed-themes.ts';
import { SyncedSettingsService } from '../settings/synced-settings-service.ts';
import { EngineUnavailable } from './engine-unavailable.ts';
import { FirstPage } from './first-page.ts';
import { ProviderWatch } from './provider-watch.ts';
import { WindowKeys } from './window-keys.ts';
import { WindowStart } from './window-start.ts';

// What works in the window without being asked has tests of its own, and needs more than stands in here.
const unasked = watchers as (typeof watchers)[number][];
const all = unasked.splice(0);
afterAll(() => void unasked.push(...all));
// A window loads these while it starts, and nobody waits for them: the last test would end in the middle.
beforeAll(() => Promise.all([parts.sidebar(), loadPageScreen()]), 60_000);

const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 50));

interface Situation {
  state?: Partial<AppState>;
  url?: string;
  /** Why there is no engine when the window starts. */
  unavailable?: EngineNotice;
  settingsFail?: boolean;
}

function start({ state, url = '/', unavailable, settingsFail }: Situation = {}) {
  const done: string[] = [];
  const does =
    (what: string) =>
    async (...args: unknown[]): Promise<void> =>
      void done.push([what, ...args.filter((arg) => typeof arg === 'string')].join(' '));
  const notice: WritableSignal<EngineNotice | null> = signal(null);
  let lose = (_notice: EngineNotice): void => {};
  const ready = signal(false);
  const engine = {
    connect: async (readMore: () => Promise<void>) => {
      notice.set(unavailable ?? null);
      if (unavailable) throw new Error('no engine');
      await pause();
      ready.set(true);
      done.push('connect');
      await readMore();
    },
    ready,
    engineExited: () => notice() !== null,
    unavailableNotice: notice,
    unavailableSentence: () => engineUnavailableSentence(notice()!),
    unsavedPage: signal<{ path: string; waitsForChoice: boolean; isNowhere: boolean } | null>(null),
    modelCatalog: signal([]),
    refreshTree: does('tree'),
    refreshPersonas: does('personas'),
    restartEngineProcess: does('restart'),
  };
  const arrives =
    (what: string) =>
    (...args: unknown[]) => {
      router.navigated = true;
      return does(what)(...args);
    };
  const router = { navigated: false, currentNavigation: () => null, initialNavigation: arrives(`show ${url}`) };
  const provider = signal(false);
  const offered: ToastAction[] = [];
  const error = (message: string, action?: ToastAction): void => {
    done.push(`error: ${message}`);
    if (action) offered.push(action);
  };
  const toast = { error, info: does('info:') };
  const provide = (token: unknown, useValue: object) => ({ provide: token, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(BRIDGE, {
        appState: async () => ({ needsOnboarding: false, windowRecovered: false, ...state }),
        onEngineUnavailable: (hear: typeof lose) => ((lose = hear), () => {}),
        updateState: async () => ({ status: 'idle' }),
        onUpdateState: () => () => {},
        onKeychainOpened: () => () => {},
      }),
      provide(EngineService, engine),
      provide(SettingsService, {
        load: async () => {
          if (settingsFail) throw new Error('The settings are broken.');
        },
        refreshProviderConfigured: async () => {},
        unsavedDrawings: () => ({}),
        providerConfigured: provider,
        providerChecked: () => true,
        corvelaneAiConnected: () => false,
        planConnected: () => true,
      }),
      provide(InstalledThemes, { readChosen: does('theme') }),
      provide(EditorWorkspaceService, { restore: does('restore'), activePath: () => 'a.md' }),
      provide(UiStateService, {
        open: arrives('open'),
        paletteOpen: signal(false),
        searchOpen: signal(false),
        moveRequest: signal(null),
      }),
      provide(AppMenuService, { active: signal(false), checkForUpdates: () => {}, reportProblem: () => {} }),
      provide(MonitoringService, { start: async () => {}, capture: does('capture') }),
      provide(CommandRegistry, { dispatch: () => done.push('dispatch') }),
      provide(AccountService, { user: signal(null), signInFailed: signal(false) }),
      provide(SyncedSettingsService, {}),
      provide(ToastService, toast),
      provide(Router, router),
      provide(Location, { path: () => url }),
    ],
  });
  const window = TestBed.inject(WindowStart);
  const loses = (lost: EngineNotice): void => {
    ready.set(false);
    notice.set(lost);
    lose(lost);
  };
  return { window, done, engine, notice, offered, provider, lose: loses };
}
const opened = (window: WindowStart) => vi.waitFor(() => expect(window.shellReady()).toBe(true), 20_000);

test.each<[string, Situation, string[]]>([
  ['the first screen is the active page', {}, ['connect', 'theme', 'restore saved', 'open a.md']],
  [
    'a window that is shown again stays where it was',
    { url: '/tasks' },
    ['connect', 'theme', 'restore saved', 'show /tasks'],
  ],
  [
    'after a failure of the window no page is open that may have caused it',
    { state: { windowRecovered: true }, url: '/tasks' },
    ['connect', 'theme', 'restore closed', 'show /tasks'],
  ],
  [
    'what fails later keeps nobody out',
    { settingsFail: true },
    ['connect', 'error: The settings are broken.', 'show /'],
  ],
])('%s', async (_, situation, expected) => {
  const { window, done } = start(situation);
  await opened(window);
  expect(done).toEqual(expected);
});

test.each<[string, Situation]>([
  ['another screen comes first', { url: '/tasks' }],
  ['the settings cannot be read', { settingsFail: true }],
])('the sidebar waits for no page when %s', async (_, situation) => {
  const { window } = start(situation);
  await opened(window);
  expect(TestBed.inject(FirstPage).shown()).toBe(true);
});

test('an engine that is lost can be started again, with the panes as they are', async () => {
  const { window, done, engine, lose, offered } = start({ url: '/tasks' });
  await opened(window);
  lose({ code: 'engine-exited' });
  expect(done.at(-1)).toBe('error: The workspace engine stopped.');
  const reopened = Promise.all([window.reopenWorkspace(), window.reopenWorkspace()]);
  // What is typed is in no file before the workspace is open, however long the engine takes.
  await vi.waitFor(() => expect(engine.engineExited()).toBe(false), 20_000);
  const says = () => [offered[0]!.needed!(), offered[0]!.busy!()];
  expect(says()).toEqual([true, true]);
  await reopened;
  expect([says(), done.slice(5)]).toEqual([
    [false, false],
    ['restart', 'connect', 'theme'],
  ]);
});

const ALWAYS = ['Reopen workspace', 'Open another workspace…'];
test.each<[string | undefined, string[]]>([
  [undefined, ALWAYS],
  ['written-by-newer-app', [...ALWAYS, 'Check for updates']],
  ['history-migration-failed', [...ALWAYS, 'Check for updates', 'Report a Problem…']],
])('a workspace that cannot be opened because of %s has its own ways on', async (reason, expected) => {
  const code = reason ? 'engine-failed' : 'engine-exited';
  const { window, notice, done } = start({ unavailable: { code, ...(reason && { reason }) } });
  await vi.waitFor(() => expect(notice()).not.toBeNull(), 20_000);
  const fixture = TestBed.createComponent(EngineUnavailable);
  await fixture.whenStable();
  const buttons = [...(fixture.nativeElement as HTMLElement).querySelectorAll('button')];
  expect(buttons.map((button) => button.textContent.trim()).toSorted()).toEqual(expected.toSorted());
  expect([window.shellReady(), done]).toEqual([false, []]);
});

describe('keys', () => {
  const press = (keys: WindowKeys, key: string, target: Element = document.body) => {
    const event = new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true });
    target.addEventListener('keydown', (pressed) => keys.press(pressed as KeyboardEvent), { once: true });
    target.dispatchEvent(event);
  };

  test('the first start has none', async () => {
    const { window, done } = start({ state: { needsOnboarding: true } });
    await vi.waitFor(() => expect(window.onboarding()).toBe(true), 20_000);
    press(TestBed.inject(WindowKeys), 's');
    expect(done).toEqual([]);
  });

  test('the list of commands comes in place of the search, and of no other dialog', async () => {
    const { window } = start({ url: '/tasks' });
    await opened(window);
    const [keys, ui] = [TestBed.inject(WindowKeys), TestBed.inject(UiStateService)];
    TestBed.inject(DialogHold).begin();
    press(keys, 'k');
    expect(ui.paletteOpen()).toBe(false);
    ui.searchOpen.set(true);
    press(keys, 'k');
    expect([ui.paletteOpen(), ui.searchOpen()]).toEqual([true, false]);
  });

  test('asking to save is answered truly', async () => {
    const { window, done, engine, notice } = start({ url: '/tasks' });
    await opened(window);
    const keys = TestBed.inject(WindowKeys);
    press(keys, 's');
    expect(done.at(-1)).toBe('info: Already saved. Corvelane autosaves as you type.');
    engine.unsavedPage.set({ path: 'Notes/Plan.md', waitsForChoice: false, isNowhere: true });
    press(keys, 's');
    expect(done.at(-1)).toBe('error: “Plan” is not saved yet. Your text is here alone: this device is full.');
    engine.unsavedPage.set({ path: 'Notes/Plan.md', waitsForChoice: true, isNowhere: false });
    press(keys, 's');
    expect(done.at(-1)).toBe('error: “Plan” is not saved: choose first which text to keep.');
    notice.set({ code: 'engine-exited' });
    press(keys, 's');
    expect(done.at(-1)).toBe('error: The workspace engine stopped.');
    press(keys, 's', document.createElement('textarea'));
    expect(done.at(-1)).toBe('dispatch');
  });
});

test('the first way to a model is reported once, and none that was there already', async () => {
  @Component({ selector: 'test-empty', template: '' })
  class Empty {}
  const { window, done, provider } = start({ url: '/tasks' });
  await opened(window);
  TestBed.inject(ProviderWatch);
  const fixture = TestBed.createComponent(Empty);
  for (const configured of [false, true, true]) {
    provider.set(configured);
    await fixture.whenStable();
    TestBed.tick();
  }
  expect(done.filter((entry) => entry.startsWith('capture'))).toEqual(['capture ai_connected']);
});
