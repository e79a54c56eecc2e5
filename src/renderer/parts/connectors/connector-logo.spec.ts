import { TestBed } from '@angular/core/testing';
import { BRAND_LOGOS } from '../../generated/brand-logos.ts';
import type { CatalogLogo } from './catalog/catalog-entry.ts';
import { CONNECTOR_CATALOG } from './catalog/connector-catalog.ts';
import { ConnectorLogoComponent, logoTint } from './connector-logo.ts';

function shown(logo: CatalogLogo | undefined, name = 'stripe'): HTMLElement {
  const fixture = TestBed.createComponent(ConnectorLogoComponent);
  fixture.componentRef.setInput('logo', logo);
  fixture.componentRef.setInput('name', name);
  fixture.componentRef.setInput('size', 'lg');
  fixture.detectChanges();
  return fixture.nativeElement as HTMLElement;
}

test('a drawing comes before an image, and an image before the letter', () => {
  const drawn = shown({ iconify: 'slack-icon', asset: 'a.svg' });
  expect(drawn.querySelector('svg')?.getAttribute('viewBox')).toMatch(/^0 0 \d+ \d+$/);
  expect(drawn.querySelector('svg')?.querySelectorAll('path').length).toBeGreaterThan(0);
  expect(drawn.querySelector('img')).toBeNull();
  const image = shown({ iconify: 'no-such-icon', asset: 'a.svg' }).querySelector('img');
  expect([image?.getAttribute('src'), image?.alt, image?.width]).toEqual(['a.svg', 'stripe', 36]);
});

test('copies of a drawing have colours of their own', () => {
  const copies = [1, 2].map(() => shown({ iconify: 'google-drive' }));
  const ids = copies.flatMap((copy) => [...copy.querySelectorAll('[id]')].map(({ id }) => id));
  expect(ids.length).toBeGreaterThan(0);
  expect(new Set(ids).size).toBe(ids.length);
  for (const copy of copies)
    for (const [, id] of copy.innerHTML.matchAll(/url\(#([^)]+)\)/g))
      expect(copy.querySelector(`#${id}`)).not.toBeNull();
});

test.each<[CatalogLogo | undefined, string, string, string]>([
  [{ iconify: 'no-such-icon', hex: '635BFF' }, ' stripe', 'S', 'rgb(99, 91, 255)'],
  [undefined, '  ', '?', ''],
  [{}, 'Ångström', 'Å', ''],
])('%o named %j shows %s', (logo, name, letter, color) => {
  const tile = shown(logo, name);
  expect([tile.textContent.trim(), tile.style.color]).toEqual([letter, color]);
});

test('every service has the logo that it names', () => {
  expect(logoTint({ hex: '#635BFF' })).toBe(logoTint({ hex: '635BFF' }));
  const drawings = CONNECTOR_CATALOG.flatMap(({ logo }) => logo.iconify ?? []);
  expect(drawings).toHaveLength(46);
  expect(new Set(drawings)).toEqual(new Set(Object.keys(BRAND_LOGOS)));
});
