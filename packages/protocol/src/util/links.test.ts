import { expect, test } from 'vitest';
import { indexWikiLinkTargets, resolveWikiLink, slugify } from './links.ts';

test.each([
  ['Café Déjà-vu', 'cafe-deja-vu'],
  ['Été 2024!', 'ete-2024'],
  ['  --Plan--  ', 'plan'],
  ['ＡＢＣ ﬁle', 'abc-file'],
  ['x²', 'x2'],
  ['Москва Ёлка', 'москва-елка'],
  ['Straße', 'stra-e'],
  ['日本語 ノート', '日本語'],
  ['Αθήνα', ''],
])('the slug of "%s" is "%s"', (text, slug) => {
  expect(slugify(text)).toBe(slug);
});

const documents = [
  'Projects/Plan.md',
  'Notes/Plan.md',
  'Plan.excalidraw',
  'Plan.md',
  'team:Agents/Scout.md',
  'Notes/Tour.md',
  'Notes-Tour.md',
  'Far/Away.md',
  'Farther/Away.md',
  'Photo png.md',
  'Αθήνα.md',
];

test.each([
  ['Plan', 'Plan.md'],
  ['Plan.excalidraw', 'Plan.excalidraw'],
  ['plan.EXCALIDRAW', 'Plan.excalidraw'],
  ['Plan#Goals', 'Plan.md'],
  ['Plan^b1', 'Plan.md'],
  ['#Goals', undefined],
  ['scout', 'team:Agents/Scout.md'],
  ['Agents/Scout', undefined],
  ['team:Agents/Scout', 'team:Agents/Scout.md'],
  ['/Projects/Plan', 'Projects/Plan.md'],
  ['Notes/Tour', 'Notes-Tour.md'],
  ['Elsewhere/Plan', undefined],
  ['Away', 'Far/Away.md'],
  ['Photo.png', 'Photo png.md'],
  ['Αθήνα', undefined],
])('[[%s]] leads to %s', (target, path) => {
  expect(resolveWikiLink(target, documents)).toBe(path);
  expect(resolveWikiLink(target, indexWikiLinkTargets(documents))).toBe(path);
});
