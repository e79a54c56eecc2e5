import { TestBed } from '@angular/core/testing';
import { EditorSessionService } from './editor-session-service.ts';
import type { PageEditor } from './page-editor.ts';

function editor(formats: string[] = []) {
  const state = { source: false, readOnly: false, focused: false, done: [] as string[] };
  const handle = {
    hasFocus: () => state.focused,
    focus: () => (state.focused = true),
    setSourceMode: (on: boolean) => (state.source = on),
    setReadOnly: (on: boolean) => (state.readOnly = on),
    activeFormats: () => new Set(formats),
    exec: (key: string) => state.done.push(key),
    typeText: (text: string) => state.done.push(text),
  } as Partial<PageEditor> as PageEditor;
  return { handle, state };
}

test('a pane keeps its mode from one page to the next', () => {
  const session = TestBed.inject(EditorSessionService);
  const first = editor();
  session.register('one', first.handle, 'a.md');
  session.register('two', editor().handle, 'b.md');
  expect(session.activeIslandId()).toBe('one');
  session.setMode('one', 'source');
  session.toggleRead('one');
  expect(first.state).toMatchObject({ source: false, readOnly: true });

  const second = editor();
  session.register('one', second.handle, 'c.md');
  session.unregister('one', first.handle);
  expect(second.state.readOnly).toBe(true);
  session.toggleRead('one');
  expect([session.mode(), second.state.source]).toEqual(['source', true]);
});

test('a page that another pane holds stays read-only in every mode', () => {
  const session = TestBed.inject(EditorSessionService);
  const { handle, state } = editor();
  session.register('one', handle, 'a.md');
  session.setOutageReadOnly('one', true);
  session.setMode('one', 'read');
  session.setMode('one', 'write');
  session.run('one', 'bold');
  session.run('one', 'image');
  expect([state.readOnly, state.done, session.imageRequest.takeFor('one')]).toEqual([true, [], false]);

  session.setOutageReadOnly('one', false);
  session.run('one', 'bold');
  session.run('one', 'image');
  expect([state.done, session.imageRequest.takeFor('two')]).toEqual([['bold'], false]);
  expect([session.imageRequest.takeFor('one'), session.imageRequest.takeFor('one')]).toEqual([true, false]);
});

test('the formats at the cursor are those of the active pane', async () => {
  const session = TestBed.inject(EditorSessionService);
  session.register('one', editor(['bold']).handle, 'a.md');
  await vi.waitFor(() => expect([...session.active()]).toEqual(['bold']), 20_000);
  session.setActiveIsland(null);
  expect([session.active().size, session.mode()]).toEqual([0, 'write']);
});

test('whoever writes goes on in the page that opens in its place or beside it', () => {
  const session = TestBed.inject(EditorSessionService);
  const open = (pane: string) => {
    const { handle, state } = editor();
    session.setActiveIsland(pane);
    session.register(pane, handle, 'a.md');
    return { handle, state };
  };
  const first = open('one');
  expect(first.state.focused).toBe(false);
  first.state.focused = true;
  session.unregister('one', first.handle);
  const second = open('one');
  const third = open('two');
  expect([second.state.focused, third.state.focused]).toEqual([true, true]);
  second.state.focused = false;
  session.setActiveIsland('one');
  session.unregister('two', third.handle);
  expect(second.state.focused).toBe(true);
});

test('what is typed for a new page waits for it while another one opens on the way', () => {
  const session = TestBed.inject(EditorSessionService);
  const [before, wanted] = [editor(), editor()];
  session.listenForPage('new.md');
  (document.activeElement as HTMLTextAreaElement).value = 'Oak';
  session.expectWriter();
  session.register('one', before.handle, 'old.md');
  expect(before.state).toMatchObject({ focused: false, done: [] });
  session.unregister('one', before.handle);
  session.register('one', wanted.handle, 'new.md');
  expect(wanted.state).toMatchObject({ focused: true, done: ['Oak'] });
});
