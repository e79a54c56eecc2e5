import { expect, test } from 'vitest';
import { toAccelerator } from './accelerator.ts';
import { applicationMenus } from './menus.ts';

test.each([
  ['mod+shift+z', 'CmdOrCtrl+Shift+Z'],
  ['shift+mod+z', 'CmdOrCtrl+Shift+Z'],
  ['mod+\\', 'CmdOrCtrl+\\'],
  ['mod+,', 'CmdOrCtrl+,'],
  ['alt+mod+arrowleft', 'CmdOrCtrl+Alt+Left'],
  ['f2', 'F2'],
])('the chord %s is the accelerator %s', (chord, accelerator) => {
  expect(toAccelerator(chord)).toBe(accelerator);
});

test('every menu has what there is here, with no line too many', () => {
  const menus = new Map(applicationMenus().map(({ label, entries }) => [label, entries]));
  const labels = (menu: string) => menus.get(menu)?.map((entry) => (entry.kind === 'line' ? '—' : entry.label));
  expect([...menus.keys()].join()).toBe('Corvelane,File,Edit,Insert,Format,Team,Tasks,View,Help');
  expect(labels('Corvelane')).toEqual(['About Corvelane', 'Check for Updates…', '—', 'Settings…', '—', 'Quit']);
  expect(labels('Edit')?.slice(-3)).toEqual(['—', 'Find', 'Search Pages, Agents and Tasks']);
  expect(menus.get('File')?.at(-1)).toEqual({
    kind: 'item',
    target: 'role:close',
    label: 'Close Window',
    keys: 'CmdOrCtrl+Shift+W',
  });
  expect(menus.get('View')).toContainEqual({
    kind: 'item',
    target: 'view.sidebar',
    label: 'Sidebar',
    keys: 'CmdOrCtrl+\\',
    tick: true,
  });
});
