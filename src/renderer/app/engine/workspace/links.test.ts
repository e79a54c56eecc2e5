import { indexWikiLinkTargets, type TreeNode } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { isKnown, knownPaths, scopeAt } from './known-paths.ts';
import { assetUrl, linkTargetFor, resolveLink, resolveRelativeFile, resolveRelativePage } from './links.ts';

const named = (path: string) => ({ name: path.split('/').at(-1)!, path });
const page = (path: string): TreeNode => ({ ...named(path), kind: 'page' });
const file = (path: string): TreeNode => ({ ...named(path), kind: 'file', fileType: 'pdf' });
const folder = (path: string, ...children: TreeNode[]): TreeNode => ({ ...named(path), kind: 'directory', children });

const known = knownPaths([
  folder('a', file('a/report.pdf')),
  folder('Images', file('Images/photo.png')),
  folder('Notes', page('Notes/Today.md'), file('Notes/Map.excalidraw')),
  folder('Plans', page('Plans/Q1.md'), page('Plans/Today.md')),
  file('report.pdf'),
]);
const documents = indexWikiLinkTargets(known.documents);

test.each([
  ['  ', null],
  ['a/report.pdf', 'a/report.pdf'],
  ['Report', 'report.pdf'],
  ['today', 'Notes/Today.md'],
  ['map', 'Notes/Map.excalidraw'],
  ['nothing', null],
])('the link %o leads to %o', (target, path) => {
  expect(resolveLink(target, known, documents)).toBe(path);
});

test('a link means what lies beside its page, and a link to anything else says more than the name', () => {
  const from = 'Plans/Q1.md';
  expect(resolveLink('today', known, documents, from)).toBe('Plans/Today.md');
  expect(resolveLink('report', known, documents, 'a/Index.md')).toBe('a/report.pdf');
  const written = ['Plans/Today.md', 'Notes/Today.md'].map((path) =>
    linkTargetFor(path, 'Today', known, documents, from),
  );
  expect(written).toEqual(['Today', 'Notes/Today']);
});

test.each([
  ['../Plans/Q1', 'Plans/Q1.md'],
  ['/Plans/./Q1.md', 'Plans/Q1.md'],
  ['Today.md', 'Notes/Today.md'],
  ['%ZZ', null],
])('in a page of Notes, %o is the page %o', (href, path) => {
  expect(resolveRelativePage('Notes/Today.md', href, known)).toBe(path);
});

test.each([
  ['Photo.PNG', 'Images/photo.png'],
  ['../a/report.pdf', 'a/report.pdf'],
  ['new.png', 'Notes/new.png'],
  ['100%.png', 'Notes/100%25.png'],
])('in a page of Notes, the picture %o is loaded from %o', (href, path) => {
  expect(assetUrl('Notes/Today.md', href, known)).toBe(`cvl-asset://workspace/${path}`);
});

test('folders and documents are known by their paths', () => {
  expect(['Notes', 'Notes/Today.md', 'report.pdf', 'Not'].map((path) => isKnown(known, path))).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(scopeAt(known.scopes, 'Notes/')).toEqual({ path: 'Notes', name: 'Notes', depth: 0, kind: 'directory' });
  expect(resolveRelativeFile('Notes/Today.md', '../report.pdf', known)).toBe('report.pdf');
});
