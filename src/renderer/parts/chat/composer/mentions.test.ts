import { expect, test } from 'vitest';
import { matchingItems, type MentionItem } from './mention-items.ts';
import { type KnownMention, mentionRanges, mentionTrigger, slashCommandOf, splitMentions } from './mentions.ts';

test.each([
  ['@', { sigil: '@', query: '', start: 0 }],
  ['see (@La', { sigil: '@', query: 'La', start: 5 }],
  ['run /weekly-notes', { sigil: '/', query: 'weekly-notes', start: 4 }],
  ['@a@b', { sigil: '@', query: 'a@b', start: 0 }],
  ['mara@acme', null],
  ['a/b', null],
  ['@La ', null],
])('typing %j opens %j', (text, trigger) => {
  expect(mentionTrigger(text)).toEqual(trigger);
});

const known: KnownMention[] = [
  { kind: 'agent', label: 'Writer', target: 'agt_1' },
  { kind: 'page', label: 'Writers', target: 'Writers.md' },
  { kind: 'page', label: 'Launch plan', target: 'Launch/Launch plan.md' },
  { kind: 'skill', label: 'tidy', target: 'tidy' },
];

test.each([
  ['@Writers', ['Writers.md']],
  ["@Writer's desk", ['agt_1']],
  ['@writer', ['agt_1']],
  ['@Writer2 @Writer-x @Writerß /Writer @tidy', []],
  ['x@Writer "@Writer" (@launch PLAN) /tidy.', ['agt_1', 'Launch/Launch plan.md', 'tidy']],
])('%j mentions %j', (text, targets) => {
  expect(mentionRanges(text, known).map(({ mention }) => mention.target)).toEqual(targets);
});

test('a text is cut at its mentions', () => {
  expect(splitMentions('Ask @Writer now', known).map(({ text }) => text)).toEqual(['Ask ', '@Writer', ' now']);
  expect(splitMentions('', known)).toEqual([{ text: '' }]);
});

test('a page can be named as pages name it', () => {
  const segments = splitMentions('Read [[Launch/Budget.csv|the budget]] with @Writer', known);
  expect(segments.map(({ text, mention }) => [text, mention?.target])).toEqual([
    ['Read ', undefined],
    ['the budget', 'Launch/Budget.csv'],
    [' with ', undefined],
    ['@Writer', 'agt_1'],
  ]);
});

test("a message can be a plugin's command", () => {
  const commands = [{ token: 'roll' }, { token: 'tidy' }];
  const rolled = { command: { token: 'roll' }, text: 'two\ndice ' };
  expect(slashCommandOf('/roll \ttwo\ndice ', commands, ['tidy'])).toEqual(rolled);
  expect(slashCommandOf('/roll', commands, [])).toEqual({ ...rolled, text: '' });
  expect(slashCommandOf('/tidy up', commands, ['tidy'])).toBeNull();
  expect(slashCommandOf('/Roll', commands, [])).toBeNull();
  expect(slashCommandOf('do /roll', commands, [])).toBeNull();
});

test('a page is offered by its name, however many others its folder has', () => {
  const page = (path: string): MentionItem => ({
    type: 'page',
    id: path,
    label: path.split('/')[1]!,
    sublabel: path,
    icon: '',
  });
  const others = Array.from({ length: 40 }, (_, place) => page(`Launch/${place}`));
  const items = [
    ...others.slice(0, 20),
    page('Launch/Launch plan'),
    ...others.slice(20),
    page('Old/Before the launch'),
  ];
  const offered = (query: string) => matchingItems(items, { sigil: '@', query, start: 0 }).map(({ id }) => id);
  expect(offered('LAUNCH')).toEqual([
    ...others.slice(0, 10).map(({ id }) => id),
    'Launch/Launch plan',
    'Old/Before the launch',
  ]);
  expect(offered('')).toEqual(others.slice(0, 12).map(({ id }) => id));
  expect(offered('plan')).toEqual(['Launch/Launch plan']);
});
