import { CompletionContext, type CompletionResult } from '@codemirror/autocomplete';
import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguage } from '../core/markdown-language.ts';
import { isFollowable, normalizeLinkUrl } from './addresses.ts';
import { linkAtCursor, retargetLinkChange } from './link-at-cursor.ts';
import { pageLinkCompletion, pageLinks } from './page-link-completion.ts';
import { parseWikiLink } from './parse-wiki-link.ts';

/** The cursor stands at "¦". */
function open(text: string): EditorState {
  const anchor = Math.max(0, text.indexOf('¦'));
  const state = EditorState.create({ doc: text.replace('¦', ''), selection: { anchor }, extensions: markdownLanguage });
  ensureSyntaxTree(state, state.doc.length);
  return state;
}

test.each<[text: string, links: readonly string[]]>([
  ['see [[Plan]] and [[Notes/Plan#Costs|the costs|now]]', ['[[Plan]]', '[[Notes/Plan#Costs|the costs|now]]']],
  ['![[Plan]] and ![a [[b]] c](d)', ['[[Plan]]', '[[b]]']],
  ['[[a [b] c]] [[ ]]', ['[[a [b] c]]', '[[ ]]']],
  ['[[]] [[over\na line]] [[open', []],
  ['`[[code]]` \\[[escaped]]', []],
])('finds the wiki links of %j', (text, links) => {
  const state = open(text);
  const found: string[] = [];
  syntaxTree(state).iterate({
    enter({ name, from, to }) {
      if (name === 'WikiLink') found.push(state.sliceDoc(from, to));
    },
  });
  expect(found).toEqual(links);
});

test.each([
  ['[[Plan]]', { target: 'Plan' }],
  [' Plan | the plan ', { target: 'Plan', alias: 'the plan' }],
  ['[[Plan|]]', { target: 'Plan' }],
  ['[[Plan\\|a|b]]', { target: 'Plan\\', alias: 'a|b' }],
  ['[[  ]]', { target: '' }],
])('splits %j', (source, link) => expect(parseWikiLink(source)).toEqual(link));

test.each([
  ['WWW.example.com/a', 'https://WWW.example.com/a'],
  ['mara.b+c@mail.example.com', 'mailto:mara.b+c@mail.example.com'],
  ['HTTPS://example.com', 'HTTPS://example.com'],
  ['mailto:mara@example.com', 'mailto:mara@example.com'],
  ['javascript:alert(1)', null],
  ['file:///etc/passwd', null],
  ['notes.md', null],
])('makes an address of %j', (text, url) => expect(normalizeLinkUrl(text)).toBe(url));

test.each([
  ['https://example.com', true],
  ['mailto:a@example.com', true],
  ['../Notes/Plan.md#costs', true],
  ['team:Agents/Ada.md', true],
  ['javascript:alert(1)', false],
  [' java\tscript:alert(1)', false],
  ['file:///etc/passwd', false],
  ['data:text/html,<script>', false],
  ['vscode://open', false],
])('knows whether %j may be followed', (url, expected) => expect(isFollowable(url)).toBe(expected));

test.each([
  ['¦[[Plan]]', null],
  ['[[Plan]]¦', { label: 'Plan', target: 'Plan', kind: 'page', autolink: false }],
  ['[[Plan|the ¦plan]]', { label: 'the plan', target: 'Plan', kind: 'page' }],
  ['[the **p¦lan**](<my plan.md> "title")', { label: 'the **plan**', target: 'my plan.md', kind: 'url' }],
  ['[m](https://example.com/Mercury_(planet))¦', { target: 'https://example.com/Mercury_(planet)' }],
  ['www.exam¦ple.com', { href: 'https://www.example.com', target: 'www.example.com', kind: 'url', autolink: true }],
  ['<https://example.com¦>', { pos: 1, to: 20, autolink: true }],
  ['![a](b¦)', null],
  ['[a]()¦ [b¦]', null],
  ['![a](https://example.com¦)', null],
])('finds the link at %j', (text, link) => {
  const found = linkAtCursor(open(text));
  if (link) expect(found).toMatchObject(link);
  else expect(found).toBeNull();
});

test.each([
  ['[[Plan|alias]]¦', 'Notes', '[[Notes|alias]]'],
  ['[[Plan]]¦', 'Notes', '[[Notes]]'],
  ['see www.example.com¦.', 'https://b.example', 'see https://b.example.'],
  ['<https://example.com¦>', 'https://b.example', '<https://b.example>'],
  ['[a](<my plan.md> "title")¦', 'new <plan>.md', '[a](<new %3Cplan%3E.md> "title")'],
  ['[a](b_(c) "title")¦', 'd.md', '[a](d.md "title")'],
  ['[a](b)¦', 'my plan.md', '[a](<my plan.md>)'],
])('points %j to %j', (text, target, expected) => {
  const state = open(text);
  const changes = retargetLinkChange(state, linkAtCursor(state)!, target);
  expect(state.update({ changes }).newDoc.toString()).toBe(expected);
});

test('offers documents by name, and tells a page from a canvas of the same name', () => {
  const paths = ['Plan.md', 'Old/Plan.md', 'Boards/Stand.excalidraw', 'stand.md'];
  expect(pageLinks(paths)).toMatchObject([
    { label: 'Plan', detail: 'Plan.md' },
    { label: 'Plan', detail: 'Old/Plan.md' },
    { label: 'Stand', detail: 'Boards/Stand.excalidraw' },
    { label: 'stand', detail: 'stand.md' },
  ]);
  const complete = (text: string): CompletionResult | null => {
    const state = open(text);
    const source = pageLinkCompletion({ documentList: () => paths });
    return source(new CompletionContext(state, state.selection.main.head, false)) as CompletionResult | null;
  };
  expect(complete('see [[¦')).toMatchObject({ from: 6, filter: false });
  expect(complete('see [[my pl¦]]')).toMatchObject({ from: 6, filter: true });
  expect([complete('see [¦'), complete('[[a]]¦'), complete('[[a\n¦')]).toEqual([null, null, null]);
});
