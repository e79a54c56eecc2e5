import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ThemeManifest } from '@corvelane/protocol/model/plugins/themes';
import { BUILT_IN_THEMES, builtInTheme } from './built-in-themes.ts';
import { APPEARANCE, type Appearance, ThemeService } from './theme-service.ts';

test('every built-in theme is a valid theme', () => {
  for (const theme of BUILT_IN_THEMES) expect(ThemeManifest.parse(theme)).toEqual(theme);
  expect(BUILT_IN_THEMES).toHaveLength(11);
  expect(builtInTheme('Daylight')).toBeUndefined();
});

const plain: Appearance = {
  theme: 'light',
  activeTheme: 'daylight',
  themeVars: {},
  editorFontSize: 16,
  editorLineWidth: 'normal',
};

test('the window follows what the person chooses', () => {
  const appearance = signal(plain);
  TestBed.configureTestingModule({ providers: [{ provide: APPEARANCE, useValue: appearance }] });
  const service = TestBed.inject(ThemeService);
  const root = document.documentElement;
  const value = (name: string) => root.style.getPropertyValue(name);
  const choose = (change: Partial<Appearance>) => {
    appearance.set({ ...plain, ...change });
    TestBed.tick();
  };

  choose({ activeTheme: 'midnight', themeVars: { midnight: { '--primary': 'red' } } });
  expect([root.dataset['theme'], value('--background'), value('--primary')]).toEqual(['dark', '#0f1420', 'red']);

  choose({ theme: 'system', activeTheme: 'midnight', themeVars: { midnight: { '--primary': 'red' } } });
  expect([service.mode(), value('--background'), value('--primary')]).toEqual(['light', '', 'red']);

  choose({ editorFontSize: 18, editorLineWidth: 'wide' });
  expect([value('--primary'), value('--cvl-editor-font-size'), value('--cvl-editor-max-width')]).toEqual([
    '',
    '18px',
    '100%',
  ]);

  choose({ theme: 'dark', activeTheme: 'brand' });
  expect([service.mode(), service.installedTheme(), service.needsInstalled()]).toEqual(['dark', undefined, true]);
  const manifest = {
    name: 'brand',
    label: 'Brand',
    type: 'light',
    swatches: ['a', 'b', 'c'],
    vars: { '--card': 'tan' },
  } as const;
  service.themes.set([{ name: 'brand', manifest: { ...manifest, swatches: [...manifest.swatches] } }]);
  TestBed.tick();
  expect([service.mode(), service.installedTheme(), value('--card')]).toEqual(['light', 'brand', 'tan']);
});
