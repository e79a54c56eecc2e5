/*
 * Checks what the sanitizer keeps, rewrites and takes out, using a resolver that knows four files
 * of an imagined theme. The tests go from sheets that pass unchanged, through resolved references
 * and single dropped declarations, to sheets that are refused whole. Most compare both the served
 * text and the sentences about what was dropped.
 */
import { expect, test } from 'vitest';
import { sanitizeThemeCss } from './sanitize-css.ts';

const files = ['a.png', 'b.png', 'img/bg.png', 'fonts/body.woff2'];
const clean = (css: string) =>
  sanitizeThemeCss(css, (reference) => (files.includes(reference) ? `cvl-asset://theme/t/${reference}` : undefined));
const inner = (css: string): string => clean(css).css.split('\n').slice(1, -1).join('\n');
const A = '"cvl-asset://theme/t/a.png"';
const B = '"cvl-asset://theme/t/b.png"';

// Escapes in a selector or in a plain string such as the one in `content` are allowed, and so are
// data URLs; only the wrapper is added.
test('a harmless sheet comes back as it was, within its scope', () => {
  const css = `/* Mine */
body { color: red }
@media (min-width: 10px) { .a { & b { color: var(--accent) } } }
.md\\:x { content: "\\201C" /* a quote */; background: url(data:image/png;base64,AA==) }`;
  expect(clean(css)).toEqual({ css: `@scope (html) to (.cvl-secure-root) {\n${css}\n}`, dropped: [] });
});

test.each([
  ['background: url(img/bg.png) red', 'background: url("cvl-asset://theme/t/img/bg.png") red'],
  ["background: URL( 'a.png' )", `background: URL( ${A} )`],
  ["background-image: image-set('a.png' 1x, url(b.png) 2x)", `background-image: image-set(${A} 1x, url(${B}) 2x)`],
  ["background: image-set('a.png' type('image/png'))", `background: image-set(${A} type('image/png'))`],
])('%s finds the files of the theme', (written, served) => {
  expect(inner(`b { ${written} }`)).toBe(`b { ${served} }`);
  // The same declaration inside a font-face must pass as well, since declarations are judged alike
  // whatever rule holds them.
  expect(clean(`@font-face { ${written} }`).dropped).toEqual([]);
});

const ESCAPES = 'dropped a declaration with CSS escapes';
const VARIABLE = 'dropped a URL-bearing function using var()';
// One bad reference costs the whole declaration: of `url(a.png), url(/b.png)` nothing stays,
// though a.png resolves. The neighbour `top: 0` shows that the rest of the rule survives, and the
// exact array that no second sentence is added.
test.each([
  ['background: url(gone.png)', 'dropped url(gone.png)'],
  ['background: url(../other/x.png)', 'dropped url(../other/x.png)'],
  ['background: url(a.png), url(/b.png)', 'dropped url(/b.png)'],
  ['background: url("HTTPS://example.org/x")', 'dropped url(HTTPS://example.org/x)'],
  ['background: url(//example.org)', 'dropped url(//example.org)'],
  ['--bg: url(/x.png)', 'dropped url(/x.png)'],
  ['--bg: { background: url(/x.png) }', 'dropped url(/x.png)'],
  ['background: /* a */ url(/x.png) /* b */', 'dropped url(/x.png)'],
  ["background: image-set('a.png' 1x, url(c.png) 2x)", 'dropped image-set(c.png)'],
  ['background: -webkit-image-set("//x" 1x)', 'dropped -webkit-image-set(//x)'],
  ['background: image-set(cross-fade(url(//x), red) 1x)', 'dropped url(//x)'],
  ['background: src("a.png")', 'dropped src()'],
  ['background: url(var(--bg))', VARIABLE],
  ['background: image-set(var(--bg) 1x)', VARIABLE],
  ['background: image-set(--address() 1x)', VARIABLE],
  ['background: image-set(if(else: "//x") 1x)', VARIABLE],
  ['font-family: \\41 rial', ESCAPES],
  ['background: u\\72l(//x)', ESCAPES],
  ['background: image-set("a.png" \\31x)', ESCAPES],
  ['background: url("\\2f/x")', 'dropped a declaration with CSS escapes in a url'],
  ['c\\olor: red', 'dropped declaration with escape in property name'],
])('%s is taken out', (written, sentence) => {
  expect(clean(`b { ${written}; top: 0 }`).dropped).toEqual([sentence]);
  expect(inner(`b { ${written}; top: 0 }`)).toBe('b { top: 0 }');
});

// At-rules are walked before declarations, so both of their sentences precede the one for
// `url(/x)`, although that stands earlier in the sheet than the import.
test('rules that load or recode are taken out at any depth, first of all', () => {
  const { css, dropped } = clean('@charset "utf-8"; b { top: url(/x) } @media all { @IMPORT url(extra-styles); }');
  expect(dropped).toEqual(['dropped @charset of "utf-8"', 'dropped @import of url(extra-styles)', 'dropped url(/x)']);
  expect(css).not.toMatch(/import|charset|\/x/i);
});

// The first two have unbalanced braces. In the others a string runs over a bare line end; two
// backslashes before it are one escaped backslash and do not continue the string, and a form feed
// ends a line too.
test.each([
  'b { color: red',
  'b } .x { color: red }',
  'b { content: "\n;background:url(//x);y:" }',
  "b { content: 'a\\\\\n}} .cvl-secure-root b{top:0}' }",
  'b { content: "a\f" }',
])('nothing is served of %j', (css) => {
  expect(clean(css)).toEqual({ css: '', dropped: ['the stylesheet could not be parsed'] });
});

// Here a single backslash escapes the line end, with CR and LF taken together as one. The
// apostrophe in the comment must not be read as the start of a string.
test('a string may go on in the next line', () => {
  const css = 'b { content: "a\\\nb\\\r\nc" } /* it\'s\n */';
  expect(inner(css)).toBe(css);
});
