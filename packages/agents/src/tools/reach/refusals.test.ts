/*
 * Checks the rules that judge a path by its name, with no files on a disk: what may be changed,
 * read, listed, searched or remembered, and which changes wait for review. Each case turns a few
 * facts into a context with `contextWith` and puts it to a rule directly. What a case does not
 * state comes from the defaults of `contextWith`. No state passes from one test to the next.
 */
import { expect, test } from 'vitest';
import { stamp } from '../context.ts';
import { contextWith, type Facts } from '../test/context-with.ts';
import { effectiveFolders, memoryReadable, readable, scopedTags } from './access.ts';
import { readRefusalByName, refusalByName, writeRefusalByName } from './refusals.ts';
import { proposes } from './review.ts';

/**
 * Sets only the project, so a row can add a persona beside it.
 */
const alpha = (role: 'coordinator' | 'thread' | 'review'): Facts => ({
  project: { id: 'prj_a', folder: 'Projects/Alpha', role },
});
const inBeta = { persona: { spaces: ['Projects/Beta'] } };

// In the last column, undefined means the change is allowed, a string must occur in the refusal,
// and a pattern must match it. Trust does not lift the refusals for dots, memory or hidden files.
// Report.md shows the roles: a coordinator is held to Notes/, while a thread of the project may
// write it even though its spaces name only Beta. Betamax begins with the same letters as Beta but
// is not inside it. A limit of no folders closes everything, unlike an absent one, and a limit of
// four is counted instead of named.
test.each([
  ['Notes/Plan.md', {}, undefined],
  ['Notes/../Secret.md', { persona: { trusted: true }, ...alpha('thread') }, 'Refused: Notes/../Secret.md. Paths may'],
  ['team:../Secret.md', {}, 'Refused: '],
  ['Notes\\Plan.md', {}, 'Refused: '],
  ['team:Agents/memory/agt_a/Facts.md', { persona: { trusted: true } }, /is memory\. Use read_memory/],
  ['team:Agents/memory/agt_a/Facts.md', { persona: { memory: false } }, /yours is switched off/],
  ['team:Agents/Writer.md', {}, /holds an agent's settings/],
  ['user:Integrations/Mail.md', {}, /holds an integration's settings/],
  // The same files on a disk that ignores letter case or composition, or that folds empty segments.
  ['team:agents/Writer.md', {}, /holds an agent's settings/],
  ['team:/Agents/Writer.md', {}, /holds an agent's settings/],
  ['team:AGENTſ/MEMORY/agt_a/Facts.md', {}, /is memory/],
  ['team:Agents. /Writer.md', {}, /holds an agent's settings/],
  ['team:Agents::$INDEX_ALLOCATION/Writer.md', {}, /holds an agent's settings/],
  ['.git/config', { persona: { trusted: true } }, /^Refused: \.git\/config\. Hidden files/],
  ['Notes/.env', {}, /^Refused: /],
  ['team:Skills/x/node_modules/y.js', {}, /^Refused: /],
  ['projects/ÉTE\u0301/definition of DONE.md', { projectFolders: ['Projects/Été'] }, /belongs to a project/],
  ['Projects/Alpha/Alpha.md', alpha('coordinator'), /belongs to a project/],
  ['Projects/Alpha/Definition of done.md', alpha('review'), /belongs to a project/],
  ['Projects/Alpha/Notes/Today.md', alpha('coordinator'), undefined],
  ['Projects/Alpha/Report.md', alpha('coordinator'), /write only under Notes\//],
  ['Projects/Alpha/Report.md', { ...alpha('thread'), ...inBeta }, undefined],
  ['Projects/Beta', inBeta, undefined],
  ['Projects/Betamax/Plan.md', inBeta, /is outside your spaces \(Projects\/Beta\)\./],
  ['A/x.md', { scopeFolders: [] }, /limited to no folders, so no path is readable or writable\./],
  ['E/x.md', { scopeFolders: ['A', 'B', 'C'] }, /folder limit \(A, B and C\)\./],
  ['E/x.md', { scopeFolders: ['A', 'B', 'C', 'D'] }, /folder limit \(4 folders\)\./],
] satisfies [string, Facts, string | RegExp | undefined][])('changing %s (%#)', (path, facts, expected) => {
  const answer = refusalByName(contextWith(facts), path);
  // `toMatch` needs a string, so an allowed change takes its own branch.
  if (expected === undefined) expect(answer).toBeUndefined();
  else expect(answer).toMatch(expected);
});

// The first two paths are refused for changes in the table above. Memory stays closed to reading
// too, also in another letter case.
test('reading is refused for memory and outside the limits, but not for settings and project pages', () => {
  const context = contextWith(alpha('coordinator'));
  expect(readRefusalByName(context, 'team:Agents/Writer.md')).toBeUndefined();
  expect(readRefusalByName(context, 'Projects/Alpha/Definition of done.md')).toBeUndefined();
  expect(readRefusalByName(context, 'user:agents/Memory/agt_a/Facts.md')).toMatch(/is memory/);
  expect(readRefusalByName(contextWith(inBeta), 'Other/x.md')).toMatch(/^Access denied/);
});

test('artifacts are refused only to an agent that may not build them', () => {
  // The capital letters check that the extension counts in any case.
  expect(writeRefusalByName(contextWith(), 'Board.HTML')).toBeUndefined();
  expect(writeRefusalByName(contextWith({ persona: { tools: { artifacts: false } } }), 'Board.HTML')).toMatch(
    /is an artifact/,
  );
});

// The columns are the folder limit, the agent's spaces and the folders searched. As a result,
// undefined means everywhere and an empty list means nowhere. Empty spaces set no bound, but an
// empty limit allows nothing. Where both are set, the narrower of two nested folders stays:
// Projects with Projects/Alpha and Notes gives Projects/Alpha.
test.each([
  [undefined, [], undefined],
  [undefined, ['Projects'], ['Projects']],
  [[], ['Projects'], []],
  [['Projects'], [], ['Projects']],
  [['Projects'], ['Projects/Alpha', 'Notes'], ['Projects/Alpha']],
  [['Projects/Alpha', 'Projects/Beta'], ['Projects'], ['Projects/Alpha', 'Projects/Beta']],
  [['Notes'], ['Projects'], []],
])('a search under the limit %j by an agent of %j looks in %j', (scopeFolders, spaces, expected) => {
  // An empty array is truthy, so a limit of no folders is passed on; only undefined leaves the key
  // out.
  expect(effectiveFolders(contextWith({ persona: { spaces }, ...(scopeFolders && { scopeFolders }) }))).toEqual(
    expected,
  );
});

test('listings keep to the read scope, and memories to what their sources allow', () => {
  const reader = contextWith(inBeta);
  expect(readable(reader, 'Projects/Beta/x.md')).toBe(true);
  // The same settings page can be read by name, as the test for reading shows; only listings leave
  // it out.
  expect(readable(contextWith(), 'team:Agents/Writer.md')).toBe(false);
  // One source out of reach is enough: Beta is readable, Private is not.
  expect(memoryReadable(reader, { sources: ['Projects/Beta', 'Private'] })).toBe(false);
  // Without sources there is nothing to forbid it.
  expect(memoryReadable(reader, {})).toBe(true);
  // What was learned from a skill stays known to an agent that may read the skill again.
  expect(memoryReadable(contextWith(), { sources: ['team:Skills/pdf'] })).toBe(true);
  // Machinery is excused from the read scope, but not from the agent's spaces.
  expect(memoryReadable(reader, { sources: ['team:Skills/pdf'] })).toBe(false);
});

test('tags are counted over the pages of the spaces', async () => {
  const pages: Record<string, string[]> = { a: ['Projects/Beta/x.md', 'y.md'], b: ['y.md'] };
  const tags = [
    { tag: 'a', count: 2 },
    { tag: 'b', count: 1 },
  ];
  // The counts handed in are not trusted: a falls from 2 to 1 because y.md lies outside Beta, and
  // b reaches 0 and disappears.
  expect(await scopedTags(contextWith(inBeta).persona, tags, async (tag) => pages[tag]!)).toEqual([
    { tag: 'a', count: 1 },
  ]);
});

test('a change waits for review unless trust, the project or a fresh install lets it through', () => {
  // The install covers the folder CRM and remembers the one file it wrote there itself.
  const installed = contextWith({ install: { folder: 'CRM', wrote: new Set(['CRM/Own.md']) } });
  expect(proposes(contextWith(), 'x.md')).toBe(true);
  expect(proposes(contextWith({ persona: { trusted: true } }), 'x.md')).toBe(false);
  expect(proposes(contextWith(alpha('thread')), 'Projects/Alpha/x.md')).toBe(false);
  // With false as the third argument a new path in the install's folder goes through. Without it
  // only a file the install wrote does, even when spelled with a doubled slash, so Before.md
  // waits. Outside CRM the false changes nothing.
  expect(proposes(installed, 'CRM/New.md', false)).toBe(false);
  expect(proposes(installed, 'CRM//Own.md')).toBe(false);
  expect(proposes(installed, 'CRM/Before.md')).toBe(true);
  expect(proposes(installed, 'Elsewhere/New.md', false)).toBe(true);
});

test('an engine write names its tool call only when there is one', () => {
  // `toEqual` treats a key set to undefined as absent, but an empty `toolCallId` would fail here.
  expect(stamp(contextWith(), '')).toEqual({ runId: 'run', threadId: 'thread' });
  expect(stamp(contextWith(), 'call')).toEqual({ runId: 'run', threadId: 'thread', toolCallId: 'call' });
});
