import { expect, test } from 'vitest';
import { staysInside } from './contained.ts';

test.each([
  '#fff',
  "'Inter', serif",
  'color-mix(in oklab, var(--a) 50%, url-like)',
  '"see http://example.org (url(x))"',
  'url(data:image/png;base64,AA==) red',
  `url("data:image/svg+xml,<svg xmlns=\\"http://www.w3.org/2000/svg\\"/>")`,
  'url("cvl-asset://theme/a/b.png"), url( "cvl-asset://plugin/a/b/c.woff2" ) format("woff2")',
  'image-set("cvl-asset://theme/a/b.png" 1x type("image/png"))',
])('%s stays inside', (value) => expect(staysInside(value)).toBe(true));

test.each([
  'url(http://example.org)',
  'URL( "//example.org" )',
  'url(cvl-asset://workspace/Data/secret.png)',
  'url("")',
  'u\\72l(http://example.org)',
  '/* url("data:") */ url(/x)',
  '"url("data:x", url(http://example.org)',
  'url("data:x") url(x)',
  'src("x")',
  'image-set("http://example.org" 1x)',
  '-webkit-image-set(var(--x) 1x)',
  'image-set(--address() 1x)',
  'image("x")',
])('%s reaches out', (value) => expect(staysInside(value)).toBe(false));
