/*
 * Checks the helper's work on page text: splitting into lines, finding frontmatter, sections and
 * fences, editing lines and fields, and making YAML text and file names. Each test gives strings
 * to the helper and compares what comes back, so no bridge, step or timer is needed and the tests
 * can run in any order. The tables hold the edge cases; a null in them means that the helper
 * declines to edit rather than risk damaging the page.
 */
import { expect, test } from 'vitest';
import { loadHelper } from './load-helper.ts';

/**
 * One helper serves all the tests here, loaded without a bridge.
 */
const helper = loadHelper();
const page = (...lines: string[]): string => lines.join('\n');

// A carriage return without a line feed behind it, as in "a\rb", ends no line but must still
// survive.
test.each(['', 'a', 'a\n', 'a\r\nb\r\n', 'a\rb\nc\r', '\n\n'])('%j is split without loss', (text) => {
  const { lines } = helper.lines(text);
  expect(lines.map((line) => line.text + line.ending).join('')).toBe(text);
});

// The number is the index of the first line behind the frontmatter, and 0 means that none was
// recognised. A block without an end still counts and takes the whole page, while a single line
// that cannot be read as YAML, such as "no key", turns the block into ordinary text.
test.each([
  ['---\na: 1\n---\nText', 3],
  ['\uFEFF---\na: 1\n---\nText', 3],
  ['---\n---\nText', 2],
  ['---\na: 1\nText: no end', 3],
  ['---\n"a b" : 1\n\'c\': "x: y" # z\n- item\n  more: { a: b }\n# note\n\n-x: 1\n---', 9],
  ['---\na: [b: c\nd: "two\n  lines"\n---', 5],
  ['----\na: 1\n---', 0],
  ['Text', 0],
  ['---\na: b: c\n---', 0],
  ['---\na: b # c: d\n---', 3],
  ['---\na: b:\n---', 0],
  ['---\na: @b\n---', 0],
  ['---\na: - b\n---', 0],
  ["---\na: 'b' c\n---", 0],
  ["---\na: 'b''\n  c'\n---", 4],
  ['---\n\ta: 1\n---', 0],
  ['---\n  a: 1\n---', 0],
  ['---\na: 1\nno key\n---', 0],
])('the body of %j begins at line %i', (text, body) => expect(helper.lines(text).body).toBe(body));

test('lines know their sections and fences', () => {
  const text = page(
    '---',
    'a: 1',
    '---',
    'intro',
    '# Plan',
    '## Done ##',
    '- x',
    '```js',
    '# no',
    '````',
    '### `` ` ``',
    '# End',
    '``` a`b',
    '~~~',
    'x',
  );
  const { lines } = helper.lines(text);
  // Four backticks close a fence of three, and the unclosed tildes hold to the end of the page.
  // The backticks before "a`b" open nothing, because another backtick follows on that line.
  expect(lines.filter(({ fenced }) => fenced).map(({ text: fenced }) => fenced)).toEqual([
    '```js',
    '# no',
    '````',
    '~~~',
    'x',
  ]);
  const plan = '# Plan\n## Done ##';
  const deepest = `${plan}\n### \`\` \` \`\``;
  expect(lines.slice(3, 7).map(({ section }) => section)).toEqual([null, '# Plan', plan, plan]);
  // The slice begins at the closing fence. "# no" stood inside the fence and so changed no
  // section, and "# End" drops the whole chain of deeper headings.
  expect(lines.slice(9).map(({ section }) => section)).toEqual([plan, deepest, '# End', '# End', '# End', '# End']);
});

test('lines are replaced and inserted with the endings of the page', () => {
  expect(helper.setLine('a\r\nb', 0, 'x')).toBe('x\r\nb');
  expect(helper.insertLines('a\r\nb\n', 1, ['x', 'y'])).toBe('a\r\nx\r\ny\r\nb\n');
  // Index 2 is one past the last line: "b" gains an ending and "y" has none.
  expect(helper.insertLines('a\r\nb', 2, ['x', 'y'])).toBe('a\r\nb\r\nx\r\ny');
  // An empty page is one empty line, which stays behind the inserted ones and leaves the final
  // break.
  expect(helper.insertLines('', 0, ['x', 'y'])).toBe('x\ny\n');
  expect(helper.insertLines('a', 1, [])).toBe('a');
  expect(() => helper.insertLines('a', 0, ['x\ny'])).toThrow('A line cannot hold a line break.');
  for (const index of [-1, 1, 0.5, Number.NaN]) {
    expect(() => helper.setLine('a', index, 'x')).toThrow(new RangeError(`The page has no line ${index}.`));
  }
});

// New lines join a list directly but keep a blank line from other text and from the next heading.
// A subsection belongs to "## Done", so its list is the one that grows. A heading inside a fence
// or of another level is not the one asked for, which gives null.
test.each([
  ['## Done\n- a\n\n## Next', '## Done\n- a\n- x\n\n## Next'],
  ['## Done\ntext\n', '## Done\ntext\n\n- x\n'],
  ['## Done\n### Sub\n1) a', '## Done\n### Sub\n1) a\n- x'],
  ['## DONE ##\n## Next', '## DONE ##\n\n- x\n\n## Next'],
  ['## Done\n\n## Next', '## Done\n\n- x\n\n## Next'],
  ['## Done\n\n\n## Next', '## Done\n\n- x\n\n## Next'],
  ['## Done', '## Done\n\n- x'],
  ['## Done\n', '## Done\n\n- x\n'],
  ['```\n## Done\n```', null],
  ['### Done', null],
])('under "Done" in %j', (text, added) => expect(helper.addUnder(text, '## Done', ['- x'])).toBe(added));

test('only a heading can be added under', () => {
  expect(() => helper.addUnder('# a', '#a', ['x'])).toThrow('#a is not a heading.');
});

test('a line is found again near its old place', () => {
  const text = page('- a', '# One', '- a', '- b', '- a', '# Two', '- a');
  const find = (section: string | null, near: number): number | null =>
    helper.findLine(text, section, ({ text: line }) => line === '- a', near);
  expect([find('# one #', 2), find('# One', 3), find('# One', 9), find(null, 6), find('# Two', 0)]).toEqual([
    2, 2, 4, 0, 6,
  ]);
  expect(find('# Three', 0)).toBeNull();
});

// The old value decides the style. Over the number 2 the text "3" stays bare, but over text it is
// quoted so that it remains text. Single and double quotes are kept, and so is a note behind the
// value. Anchors, lists, blocks and values over several lines give null, and of two equal keys the
// last one changes.
test.each<[string, string | number | boolean, string | null]>([
  ['status: todo  # note', 'done', 'status: done  # note'],
  ['status: todo # note', '', 'status: # note'],
  ['status: todo', '', 'status:'],
  ['status:', 'done', 'status: done'],
  ['status:   # note', 'done', 'status:   done # note'],
  ['status: 2', 3, 'status: 3'],
  ['status: 2', '3', 'status: 3'],
  ['status: text', '3', 'status: "3"'],
  ['status: text', 'yes', 'status: "yes"'],
  ['status: yes', 'no', 'status: no'],
  ['status: text', true, 'status: true'],
  ['status:', '2027-01-02', 'status: 2027-01-02'],
  ['status: text', '2027-01-02', 'status: "2027-01-02"'],
  ["status: 'a' # b", "it's", "status: 'it''s' # b"],
  ['"status": "a"', 'say "x"', '"status": "say \\"x\\""'],
  ['status: a', 'b: c', 'status: "b: c"'],
  ['status: a', 'b #c', 'status: "b #c"'],
  ['status: a', '@b', 'status: "@b"'],
  ['status: a', 'b\u0007\u0085', 'status: "b\\u0007\\u0085"'],
  ['status: &a b', 'c', null],
  ['status: "a\n  b"', 'c', null],
  ['status:\n  - a', 'c', null],
  ['status:\n- a', 'c', null],
  ['status: |\n  a', 'c', null],
  ['other: a', 'c', null],
  ['status: a\nstatus: b', 'c', 'status: a\nstatus: c'],
])('%j set to %j', (fields, value, changed) => {
  // The line below the frontmatter looks like the field and has to stay as it is. The endings have
  // to stay too.
  const around = (text: string): string => `---\r\n${text}\r\n---\r\nstatus: text`;
  expect(helper.setField(around(fields), 'status', value)).toBe(changed && around(changed));
});

test('only simple values are set', () => {
  for (const value of [null, Number.NaN, {}]) {
    expect(() => helper.setField('', 'a', value as never)).toThrow(
      'A value must be text, a finite number, true or false.',
    );
  }
  // The value is checked before the field is looked for, so even a page without frontmatter
  // throws.
  expect(() => helper.setField('', 'a', 'x\ny')).toThrow('A line cannot hold a line break.');
  expect(helper.fieldLine('---\na: 1\nb: 2\na: 3\n---', 'a')).toBe(3);
  expect(helper.fieldLine('a: 1', 'a')).toBeNull();
});

// Here no old value sets the style, so text that YAML could take for something else, such as "No",
// is quoted.
test.each([
  ['Plan für Q3 (draft), v2.1', 'Plan für Q3 (draft), v2.1'],
  ['3 items', '"3 items"'],
  ['No', '"No"'],
  ['a: b', '"a: b"'],
  ['', '""'],
  ['a ', '"a "'],
])('%j in new frontmatter', (text, yaml) => expect(helper.yamlText(text)).toBe(yaml));

// 252 characters and ".md" make 255. In the last case the emoji does not fit whole, so it goes,
// and the space before it goes too.
test.each([
  ['2027-01-02: Kick-off', '2027-01-02 Kick-off'],
  ['[[Plan]] a/b', 'Plan a b'],
  ['CON', 'CON_'],
  ['...', ''],
  [' .a. ', 'a'],
  ['a'.repeat(300), 'a'.repeat(252)],
  [`${'a'.repeat(250)} 😀`, 'a'.repeat(250)],
])('a page named %j', (name, file) => expect(helper.fileName(name)).toBe(file));
