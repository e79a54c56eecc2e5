import { Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { EXTERNAL_ACTOR, type UnreadPage } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { EditorWorkspaceService } from '../app/panes/editor-workspace-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { EditorWorkspaceComponent } from './editor-workspace.ts';
import { PageViewComponent } from './page-view.ts';

@Component({ selector: 'cvl-editor-workspace', template: 'panes' })
class Panes {}

function start(path: string) {
  const done: string[] = [];
  const does = (what: string) => (argument: string) => void done.push(`${what} ${argument}`);
  const activePath = signal<string | null>(null);
  const ready = signal(false);
  const engineExited = signal(false);
  const unread = signal<UnreadPage[]>([]);
  const missing = signal('gone.md');
  const holds = (other: string): boolean => other !== missing();
  const markOpened = async (opened: string): Promise<void> => does('opened')(opened);
  const engine = { ready, engineExited, unread, markOpened, openPath: signal(null), openPage: does('show') };
  const panes = { activePath, holds, open: (other: string) => holds(other) && activePath.set(other) };
  TestBed.configureTestingModule({
    providers: [
      { provide: EngineService, useValue: engine },
      { provide: EditorWorkspaceService, useValue: panes },
      { provide: SettingsService, useValue: { pushRecentPage: does('recent'), setLastOpenPage: does('last') } },
      { provide: UiStateService, useValue: {} },
    ],
  });
  TestBed.overrideComponent(PageViewComponent, {
    remove: { imports: [EditorWorkspaceComponent] },
    add: { imports: [Panes] },
  });
  const view = TestBed.createComponent(PageViewComponent);
  const go = async (address: string): Promise<void> => {
    view.componentRef.setInput('path', address);
    await view.whenStable();
  };
  const shown = (): string => (view.nativeElement as HTMLElement).textContent!.trim();
  const told = (): string[] => done.splice(0);
  return { view, go, shown, told, ready, engineExited, unread, missing, arrive: go(path) };
}

const changed = (path: string, at: string): UnreadPage => ({ path, at, by: EXTERNAL_ACTOR });

test('an address opens its page once the engine is there, and notes that it was read', async () => {
  const { view, go, shown, told, ready, unread, arrive } = start('a.md');
  await arrive;
  expect([shown(), told()]).toEqual(['', []]);
  ready.set(true);
  await view.whenStable();
  expect([shown(), told()]).toEqual(['panes', ['show a.md', 'recent a.md', 'last a.md', 'opened a.md']]);

  unread.set([changed('a.md', '1'), changed('b.md', '1')]);
  await view.whenStable();
  unread.set([changed('a.md', '1')]);
  await view.whenStable();
  expect(told()).toEqual(['opened a.md']);
  unread.set([changed('a.md', '2')]);
  await view.whenStable();
  expect(told()).toEqual(['opened a.md']);

  await go('gone.md');
  expect([shown(), told()]).toEqual(['panes', ['show a.md', 'recent a.md', 'last a.md']]);
});

test('an address that leads nowhere says so when nothing else is open, until its page is there', async () => {
  const { view, shown, told, ready, missing, arrive } = start('gone.md');
  ready.set(true);
  await arrive;
  await view.whenStable();
  expect(shown()).toContain('“gone” is not in this workspace.');

  missing.set('');
  await view.whenStable();
  expect([shown(), told()]).toEqual(['panes', ['show gone.md', 'recent gone.md', 'last gone.md', 'opened gone.md']]);
});

test('somebody who comes back to a page while the engine is away finds the panes', async () => {
  const { view, shown, engineExited, arrive } = start('a.md');
  engineExited.set(true);
  await arrive;
  await view.whenStable();
  expect(shown()).toBe('panes');
});
