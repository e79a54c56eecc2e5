/*
 * Checks the slugs by which links are compared, and then which document a target leads to: without
 * a page around it, from a given page, and for the targets that `wikiTargetFor` writes. The last
 * three tests share one list of documents, so a new path there can change which one a target
 * means.
 */
import { expect, test } from 'vitest';
import { indexWikiLinkTargets, resolveWikiLink, slugify, wikiTargetFor } from './links.ts';

// Compatibility forms are taken apart, so "²" becomes "2", but "ß" has no such form and stays.
// Slugs are left decomposed, which is why the Korean one is expected in NFD.
test.each([
  ['Café Déjà-vu', 'cafe-deja-vu'],
  ['Été 2024!', 'ete-2024'],
  ['  --Plan--  ', 'plan'],
  ['ＡＢＣ ﬁle', 'abc-file'],
  ['x²', 'x2'],
  ['Москва Ёлка', 'москва-елка'],
  ['Straße', 'straße'],
  ['日本語 ノート', '日本語-ノート'],
  ['Αθήνα', 'αθηνα'],
  ['한국어 도움말', '한국어-도움말'.normalize('NFD')],
  ['مرحبا بالعالم', 'مرحبا-بالعالم'],
  ['คู่มือ (ภาษาไทย)', 'คู่มือ-ภาษาไทย'],
  ['हिन्दी', 'हिन्दी'],
  ['❤️ Love, 1️⃣', 'love-1'],
  ['пʼять, п’ять', 'п-ять-п-ять'],
  ['מ״מ', 'מ״מ'],
])('the slug of "%s" is "%s"', (text, slug) => {
  expect(slugify(text)).toBe(slug);
});

/**
 * Many of these collide on purpose: "Notes/Tour.md" and "Notes-Tour.md" share the path slug
 * "notes-tour", and the two trees have empty slugs, so only their spelling parts them.
 */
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
  'Notes/Scout report.md',
  'team:Scout report.md',
  'People/Zoë.md',
  'Zoe.md',
  'Plugins/Ads/Template.md',
  'Plugins/Template.md',
  'More/Plugins/Template.md',
  '🌱.md',
  '🌳.md',
];

// Folders count as whole segments: "Ins/Template" does not match the end of "Plugins/Template.md",
// and "More/Template" may not skip the folder between.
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
  ['Notes/Tour', 'Notes/Tour.md'],
  ['notes-tour', 'Notes-Tour.md'],
  ['Elsewhere/Plan', undefined],
  ['Away', 'Far/Away.md'],
  ['Photo.png', 'Photo png.md'],
  ['ΑΘΗΝΑ', 'Αθήνα.md'],
  ['Plan.md \\', 'Plan.md'],
  ['Scout report', 'Notes/Scout report.md'],
  ['zoë', 'People/Zoë.md'],
  ['ZOE', 'Zoe.md'],
  ['Zoé', 'Zoe.md'],
  ['ads/template', 'Plugins/Ads/Template.md'],
  ['More/Template', undefined],
  ['Ins/Template', undefined],
  ['🌳', '🌳.md'],
  ['🌲', undefined],
])('[[%s]] leads to %s', (target, path) => {
  expect(resolveWikiLink(target, documents)).toBe(path);
  expect(resolveWikiLink(target, indexWikiLinkTargets(documents))).toBe(path);
});

// The page's own folder decides only among equally well spelled names. "Zoe" in "People" therefore
// leads to "Zoe.md" and not to "Zoë" beside it. ".." is dropped, not followed, so "../Template"
// finds the one in the page's folder.
test.each([
  ['Plan', 'Projects/Other.md', 'Projects/Plan.md'],
  ['Plan', 'Projects/Deep/Other.md', 'Plan.md'],
  ['../Template', 'Plugins/Ads/Index.md', 'Plugins/Ads/Template.md'],
  ['Plugins/Template', 'More/Index.md', 'Plugins/Template.md'],
  ['Zoe', 'People/Ada.md', 'Zoe.md'],
])('[[%s]] in %s leads to %s', (target, from, path) => {
  expect(resolveWikiLink(target, indexWikiLinkTargets(documents), from)).toBe(path);
});

test('what is written in a link to a document leads to it from everywhere', () => {
  const all = indexWikiLinkTargets(documents);
  for (const path of documents) {
    // For "Plan.md" this is "/Plan.md": the slash asks for a path, so no namesake beside the link
    // is taken, and the extension rules out "Plan.excalidraw".
    const target = wikiTargetFor(path, all);
    for (const from of documents) expect(resolveWikiLink(target, all, from), `[[${target}]] in ${from}`).toBe(path);
  }
});
