/*
 * Pins down how a page is split, read, written and edited, mostly as tables of page text and
 * expected result. The simple reader is held against the YAML reader, which sets what is right.
 * Reading for the engine must put up with broken frontmatter, while editing must refuse it. The
 * edit cases compare whole pages character by character, because untouched entries have to keep
 * their exact form.
 */
import { describe, expect, it, test } from 'vitest';
import { NOT_YAML, updatePageFrontmatter } from './frontmatter-edit.ts';
import { pageAgentNotes, pageMemoryFields, pageTags, parsePage } from './frontmatter-fields.ts';
import { readSimpleYaml } from './frontmatter-simple.ts';
import { parseYaml } from './frontmatter-yaml.ts';
import { readFrontmatter, writePage } from './frontmatter.ts';

/**
 * The default body opens with an empty line. The line break after the closing fence belongs to the
 * fence, so the content reads back as "\nText\n".
 */
const page = (yaml: string, body = '\nText\n'): string => `---\n${yaml}\n---\n${body}`;

describe('splitting a page', () => {
  // Each row gives the name, the text, then the expected data, content and matter. The matter
  // starts with the line break after the opening fence and loses only the "\n" before the closing
  // one, which is why the "\r" stays at its end. An empty block has the same empty matter as no
  // block.
  test.each([
    ['no block', 'Text\n---\n', {}, 'Text\n---\n', ''],
    ['a block', page('a: 1'), { a: 1 }, '\nText\n', '\na: 1'],
    ['other line breaks', '---\r\na: 1\r\n---\r\nText', { a: 1 }, 'Text', '\r\na: 1\r'],
    ['an empty block', '---\n---\nText', {}, 'Text', ''],
    ['only a comment', page('# later'), {}, '\nText\n', '\n# later'],
    ['a rule that nothing closes', '---\nText', {}, '---\nText', ''],
    ['a byte-order mark', '\uFEFF---\na: 1\n---', { a: 1 }, '', '\na: 1'],
    ['text after the closing fence', '---\na: 1\n--- b\nc', { a: 1 }, ' b\nc', '\na: 1'],
    ['a key written twice', page('a: 1\na: 2'), { a: 2 }, '\nText\n', '\na: 1\na: 2'],
  ])('%s', (_, text, data, content, matter) => {
    expect(readFrontmatter(text)).toEqual({ data, content, matter });
  });

  it('fails on what is not YAML', () => expect(() => readFrontmatter(page('a: [1'))).toThrow());
});

test.each([
  'title: Weekly plan\ntags: [work, big plans]\ncreated: 2024-05-01\n\naliases:\n  - Plan\n  - Week 2\nicon: "🌱"',
  "a: 'x # y'\nb: -12\nc:\nd: []\ne: http://x.org/a?b=c\nf: über: alles",
  'a: true\nb: Null\nc: 1.5\nd: 012\ne: 2024-02-31\nf: 2024-05-01T10:20:00Z',
  'a: one\n  two\nb: - x\n',
  'a:\n- x\n- y: z\n',
  'a:\n  - x\n - y\n',
  'a:\n  b: c\n',
  'a: x #note\nb: "x\\ty"\nc: C#\nd: x:\n',
  'a: [b, ]\nc: [x, [y]]',
  'null: 1\ntrue: 2',
  'constructor: x\na: b\na: c\n- d',
  'a: |\n  b: c\nd: e',
  'a: b\r\nc:\r\n  - d\r\n',
  'a: *b',
  'a: @b',
  'a: x, y]\nb: a - b -',
])('simple frontmatter reads as the YAML reader would read it: %j', (yaml) => {
  // Each line is also tried alone, since one line that is not simple makes the reader decline the
  // whole sample and would hide the others.
  const lines = [yaml, ...yaml.split('\n')];
  for (const text of lines) {
    const simple = readSimpleYaml(text);
    // A declined text passes, as the YAML reader takes it over. An empty result is left out
    // because YAML reads an empty text as null, not as an empty mapping.
    if (simple && Object.keys(simple).length > 0) expect(simple).toEqual(parseYaml(text));
  }
});

// The comparison above would also pass if the simple reader declined everything; this shows that
// it does accept a usual block.
it('leaves hardly any usual frontmatter to the YAML reader', () => {
  expect(readSimpleYaml('\ntitle: Plan\ntags: [a, b]\ncreated: 2024-05-01\naliases:\n  - Week')).toEqual({
    title: 'Plan',
    tags: ['a', 'b'],
    created: new Date('2024-05-01'),
    aliases: ['Week'],
  });
});

it('writes pages that read back the same', () => {
  // Values that are easily changed by writing: text that looks like a date, a boolean, a comment
  // or a list item, lines too long for the usual folding, and trailing spaces.
  const data = {
    z: 'x'.repeat(300),
    words: 'a b '.repeat(80),
    date: '2024-05-01',
    at: new Date('2024-05-01T10:20:00Z'),
    lines: 'a\n\n  b\n',
    list: [{ a: 1 }, 'true', null],
    same: ['#x'],
    a: '- b: c',
  };
  // The same array stands under two keys and must be written out twice, not as an anchor and an
  // alias. The content comes back with a line break in front because the writer puts an empty line
  // after the block.
  const text = writePage({ ...data, again: data.same }, 'Text');
  expect(readFrontmatter(text)).toMatchObject({ data: { ...data, again: data.same }, content: '\nText' });
  expect(text).toContain(`z: ${data.z}\n`);
  expect(text).toContain('at: 2024-05-01T10:20:00.000Z\n');
  expect(Object.keys(readFrontmatter(text).data).slice(0, 2)).toEqual(['z', 'words']);
});

describe('a page as the engine sees it', () => {
  it('keeps the fields that can be used', () => {
    // The number as icon and the 1 among the tags are dropped, the date loses its time, and the
    // unknown key stays. The blanks around the notes go only in pageAgentNotes.
    const text = page('icon: 5\ntags: [a, 1, b]\ncreated: 2024-05-01T10:00:00Z\nagentNotes: " hm "\nmore: {a: 1}');
    expect(parsePage(text)).toEqual({
      frontmatter: { tags: ['a', 'b'], created: '2024-05-01', agentNotes: ' hm ', more: { a: 1 } },
      body: '\nText\n',
      hasFrontmatter: true,
    });
    expect(pageAgentNotes(parsePage(text).frontmatter)).toBe('hm');
    expect(pageTags(text)).toEqual(['a', 'b']);
    expect(pageMemoryFields({ description: 'd', type: 1 })).toEqual({
      description: 'd',
      type: null,
      originRunId: null,
    });
  });

  // A lone "~" or some words are valid YAML but no mapping, so the fences stay in the body just as
  // with a syntax error.
  test.each([['Text'], [page('a: [')], [page('~')], [page('Some words')]])('has no frontmatter in %j', (text) => {
    expect(parsePage(text)).toEqual({ frontmatter: {}, body: text, hasFrontmatter: false });
  });
});

describe('changing entries', () => {
  // Each line has something that a rewrite would lose: extra spaces, quotes, comments, a list
  // without indent, and an id with more digits than a number holds exactly.
  const written = [
    '# about',
    'title:   "Weekly: plan" # quoted',
    'tags: [a, b] # some',
    'id: 12345678901234567890',
    'created: 2024-05-01',
    'people:',
    '- Ada',
    '',
    '# the end',
  ];
  // Counts lines from 0 and replaces one of them; without new lines it removes it, so changed(1)
  // is the page without its title.
  const changed = (line: number, ...lines: string[]): string => page(written.toSpliced(line, 1, ...lines).join('\n'));

  // A plain date replaced by a plain date stays unquoted, but text with a time gets quotes, or it
  // would read back as a date. A new key goes after the last line, even after a closing comment.
  test.each([
    [{ tags: ['x', 'y z'] }, changed(2, 'tags: [x, y z] # some')],
    [{ title: 'Plan' }, changed(1, 'title: "Plan" # quoted')],
    [{ title: null, none: null }, changed(1)],
    [{ created: '2024-06-01' }, changed(4, 'created: 2024-06-01')],
    [{ created: '2024-06-01T10:00:00Z' }, changed(4, 'created: "2024-06-01T10:00:00Z"')],
    [{ people: ['Bo'] }, changed(6, '  - Bo')],
    [{ icon: '🌱' }, changed(8, '# the end', 'icon: 🌱')],
    [{ people: undefined, id: 1 }, page(written.toSpliced(5, 2).with(3, 'id: 1').join('\n'))],
  ])('%j leaves all others as they were', (patch, after) => {
    expect(updatePageFrontmatter(page(written.join('\n')), patch)).toBe(after);
  });

  // Several rows reach the fallback that writes the whole block anew: anchors, a key written
  // twice, and braces, after which a further line cannot stand. With "a: b # c" the old comment
  // would end up inside the new block text as "e # c", so reading back fails and the comment is
  // given up.
  test.each([
    ['the last entry takes the block with it', page('a: 1'), { a: null }, 'Text\n'],
    ['line breaks stay', '---\r\na: 1\r\n---\r\n\r\nb\n', { b: [1] }, '---\r\na: 1\r\nb:\r\n  - 1\r\n---\r\n\r\nb\n'],
    ['a page without a block gets one', 'Text', { a: 1 }, '---\na: 1\n---\n\nText'],
    ['its block has the line breaks of the page', 'a\r\nb', { a: 1 }, '---\r\na: 1\r\n---\r\n\r\na\r\nb'],
    ['a byte-order mark stays', '\uFEFF---\na: 1\n---\n', { a: 2 }, '\uFEFF---\na: 2\n---\n'],
    ['a byte-order mark stays before a new block', '\uFEFFText', { a: 1 }, '\uFEFF---\na: 1\n---\n\nText'],
    ['nothing to remove', '\nText', { a: null }, '\nText'],
    ['a key that is a number', page('1: x'), { '1': 'y' }, page('1: y')],
    ['shared values are written out', page('a: &x [1]\nb: *x'), { c: 2 }, page('a:\n  - 1\nb:\n  - 1\nc: 2')],
    [
      'dates survive that',
      page('a: &x 2024-05-01\nb: 2024-05-01T10:20:00Z'),
      { c: 2 },
      page('a: 2024-05-01\nb: 2024-05-01T10:20:00.000Z\nc: 2'),
    ],
    ['a quoted date', page("a: '2024-05-01'"), { a: '2024-06-01' }, page("a: '2024-06-01'")],
    ['a key written twice', page('a: 1\na: 2'), { a: 3 }, page('a: 3')],
    ['a mapping in braces', page('{a: 1}'), { b: 2 }, page('a: 1\nb: 2')],
    ['several lines in place of one', page('a: b # c'), { a: 'd\ne' }, page('a: |-\n  d\n  e')],
  ])('%s', (_, text, patch, after) => expect(updatePageFrontmatter(text, patch)).toBe(after));

  // Only the first is broken YAML; a list, a text and a number are refused because they have no
  // entries to change.
  test.each(['a: [1', '- a', 'Some words', '5'])('refuses %j', (yaml) => {
    expect(() => updatePageFrontmatter(page(yaml), { a: 1 })).toThrow(NOT_YAML);
  });
});
