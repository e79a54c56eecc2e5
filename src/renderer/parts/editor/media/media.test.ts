import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguage } from '../core/markdown-language.ts';
import { classifyMediaUrl } from './classify-media.ts';
import { stripFrontmatter } from './embed-widget.ts';
import { findEmbeds } from './page-embeds.ts';
import { findImages, withImageWidth } from './picture-syntax.ts';

function open(doc: string): EditorState {
  const state = EditorState.create({ doc, extensions: markdownLanguage });
  ensureSyntaxTree(state, doc.length);
  return state;
}
const all = (state: EditorState) => ({ from: 0, to: state.doc.length });

test.each([
  ['![The lamp](lamp.png)', { url: 'lamp.png', alt: 'The lamp' }],
  ['![The lamp |300](lamp.png)', { alt: 'The lamp', width: 300 }],
  ['![lamp|12345](lamp.png)', { alt: 'lamp|12345' }],
  ['![photo [1]](files/photo%20(1).png)', { alt: 'photo [1]', url: 'files/photo%20(1).png' }],
  ['![a](<my lamp.png> "title")', { url: 'my lamp.png' }],
  ['![[lamp.png]]', { url: 'lamp.png', alt: '' }],
  ['![[ lamp.PNG | 250 ]]', { url: 'lamp.PNG', alt: '', width: 250 }],
  ['![[clip.mp4|The clip|250]]', { alt: 'The clip', width: 250 }],
])('reads %j', (source, image) => {
  const state = open(`\`code\`${source}`);
  expect(findImages(state, all(state))).toMatchObject([{ from: 6, to: 6 + source.length, ...image }]);
});

test.each([
  '`![a](b.png)`',
  '```\n![a](b.png)\n```',
  'text\n\n    ![a](b.png)',
  '![a]()',
  '\\![[b.png]]',
  '[[b.png]]',
  '![[Plan]] ![[report.pdf]]',
])('finds no picture in %j', (text) => {
  const state = open(text);
  expect(findImages(state, all(state))).toEqual([]);
});

test.each([
  ['![lamp](<a.png> "title")', 200, '![lamp|200](<a.png> "title")'],
  ['![lamp|300](a.png)', null, '![lamp](a.png)'],
  ['![](a.png)', 200, '![|200](a.png)'],
  ['![[a.png]]', 200, '![[a.png|200]]'],
  ['![[a.png|lamp|300]]', 200, '![[a.png|lamp|200]]'],
  ['![[a.png|300]]', null, '![[a.png]]'],
])('gives %j the width %j', (source, width, expected) => {
  const state = open(source);
  const changes = withImageWidth(findImages(state, all(state))[0]!, width);
  expect(state.update({ changes }).newDoc.toString()).toBe(expected);
});

const YOUTUBE = 'https://www.youtube-nocookie.com/embed/dQw4w9WgXcQ';
test.each([
  ['https://www.youtube.com/watch?v=dQw4w9WgXcQ&t=3', 'youtube', YOUTUBE],
  ['https://m.youtube.com/watch?list=a&v=dQw4w9WgXcQ', 'youtube', YOUTUBE],
  ['https://youtu.be/dQw4w9WgXcQ?t=3', 'youtube', YOUTUBE],
  ['https://youtube.com/shorts/dQw4w9WgXcQ', 'youtube', YOUTUBE],
  ['https://vimeo.com/video/1234', 'vimeo', 'https://player.vimeo.com/video/1234'],
  ['https://www.loom.com/share/ab12', 'loom', 'https://www.loom.com/embed/ab12'],
  [' files/clip.MP4?x#t=3 ', 'video', 'files/clip.MP4?x#t=3'],
  ['song.flac', 'audio', 'song.flac'],
])('plays %j', (address, kind, embedUrl) => expect(classifyMediaUrl(address)).toMatchObject({ kind, embedUrl }));

test.each(['', 'lamp.png', 'https://vimeo.com/about', 'https://notyoutube.com/watch?v=dQw4w9WgXcQ', 'mp4'])(
  'plays nothing for %j',
  (address) => expect(classifyMediaUrl(address)).toBeNull(),
);

test('embeds pages and canvases, and no files', () => {
  const state = open('![[Plan]] a![[Notes/Plan.md|x]] ![[Stand.excalidraw]] ![[a.png]] ![[a.pdf]] ![[ ]] [[Plan]]');
  expect(findEmbeds(state, all(state))).toEqual([
    { from: 0, to: 9, target: 'Plan', kind: 'page' },
    { from: 11, to: 31, target: 'Notes/Plan.md', kind: 'page' },
    { from: 32, to: 53, target: 'Stand.excalidraw', kind: 'canvas' },
  ]);
});

test.each([
  ['---\ntitle: x\n---\n\n\nText', 'Text'],
  ['Text\n---\na\n---', 'Text\n---\na\n---'],
  [`---\n${'a\n'.repeat(58)}---\nText`, 'Text'],
  [`---\n${'a\n'.repeat(59)}---\nText`, `---\n${'a\n'.repeat(59)}---\nText`],
])('takes the frontmatter off', (text, expected) => expect(stripFrontmatter(text)).toBe(expected));
