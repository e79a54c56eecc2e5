import { expect, test } from 'vitest';
import { BUILTIN_PROFILES, CORVELANE_PROFILE } from '../models/profiles.ts';
import type { ToolSetOptions } from '../runtime/calls/tool-set-options.ts';
import { workspaceTools } from './index.ts';
import { providerSearchTools } from './provider-search.ts';
import { contextWith, type Facts } from './test/context-with.ts';
import { options, toolsAt } from './test/tools-at.ts';

const READ = 'read_file read_canvas search_workspace list_files list_tags read_history';
const WRITE = 'write_file edit_file copy_lines delete_file move create_folder edit_canvas';
const REMEMBER = 'write_memory edit_memory forget_memory';
const review = { project: { folder: 'P', role: 'review' as const } };
const everything: Partial<ToolSetOptions> = {
  subagents: { spawn: async () => '', spill: async () => undefined },
  followUps: { timers: {} as never, runId: 'r', threadId: 't' },
  previousRuns: async () => [],
  builder: { open: null, skillKeys: [] },
};

test.each([
  ['ordinary', {}, {}, `${READ} ${WRITE} read_memory ${REMEMBER} read_url ask_user invalid_call`],
  [
    'read-only',
    {},
    { toolFamilyOverrides: { write: false, artifacts: false } },
    `${READ} read_memory ${REMEMBER} read_url ask_user invalid_call`,
  ],
  [
    'without the web',
    {},
    { toolFamilyOverrides: { webFetch: false } },
    `${READ} ${WRITE} read_memory ${REMEMBER} ask_user invalid_call`,
  ],
  [
    'writing blind',
    { persona: { tools: { read: false }, memory: false } },
    {},
    `${WRITE} read_url ask_user invalid_call`,
  ],
  ['review', {}, { ...everything, ...review }, `${READ} read_memory invalid_call mark_done`],
  ['blind review', { persona: { tools: { read: false } } }, review, 'read_memory invalid_call mark_done'],
  ['sub-agent', {}, { ...everything, subagent: true }, `${READ} read_memory read_url invalid_call`],
  [
    'full',
    { persona: { tools: { write: false } } },
    { ...everything, project: { folder: 'P', role: 'coordinator' } },
    `${READ} read_memory ${REMEMBER} read_url ask_user invalid_call create_subagent define_done mark_done follow_up cancel_follow_ups previous_runs show_settings`,
  ],
  [
    'read-only coordinator',
    {},
    { toolFamilyOverrides: { write: false }, project: { folder: 'P', role: 'coordinator' } },
    `${READ} read_memory ${REMEMBER} read_url ask_user invalid_call`,
  ],
] satisfies [string, Facts, Partial<ToolSetOptions>, string][])('the tools of a turn: %s', (_, facts, wish, names) => {
  expect(Object.keys(workspaceTools(contextWith(facts), options(wish)))).toEqual(names.split(' '));
});

test.each([
  ['anthropic', 'claude', ['web_search']],
  ['openai', 'gpt', ['web_search']],
  ['google', 'gemini-4-neon', ['google_search']],
  // With it, these models would lose every other tool.
  ['google', 'gemini-2.5-pro', []],
  ['mistral', 'mistral-large', []],
  ['custom', 'any', []],
  ['corvelane', 'gemini-4-neon', ['google_search']],
])('%s searches the web for %s by %j', (provider, id, names) => {
  const profile = [...BUILTIN_PROFILES, CORVELANE_PROFILE].find((known) => known.id === provider)!;
  expect(Object.keys(providerSearchTools({ profile, model: { id } }))).toEqual(names);
});

const client = {} as never;

test('a sub-agent that says too much is kept and shown in part', async () => {
  const kept: string[] = [];
  const spill = async (key: string, text: string) => void kept.push(`${key} ${text.length}`);
  const spawn = async ({ prompt }: { prompt: string }) => 'x'.repeat(Number(prompt));
  const { use } = toolsAt({ client }, {}, { subagents: { spawn, spill } });
  const start = (prompt: string) => use('create_subagent', { title: 'T', prompt });
  expect(await start('20000')).toHaveLength(20_000);
  expect(await start('20001')).toMatch(/x{20000}\n\nShowing 20,000 of 20,001 characters\. .* result:\/\/call\.$/);
  expect(kept).toEqual(['call 20001']);
  for (let more = 3; more <= 50; more += 1) await start('1');
  expect(await start('1')).toBe('You have already started 50 subagents this turn.');
});

test('an agent wakes itself later, and says when it cannot', async () => {
  const set: { dueAt: string; createdAt: string; note: string }[] = [];
  const timers = {
    conversations: true,
    set: async (followUp: (typeof set)[0]) => void set.push(followUp),
    cancel: async () => set.splice(0).length,
  };
  const { use } = toolsAt({ client }, {}, { followUps: { timers, runId: 'r', threadId: 't' } });
  const wake = (input: object) => use('follow_up', { note: ' Look ', ...input });
  expect(await wake({})).toBe('Give exactly one of `in_minutes` and `at`.');
  expect(await wake({ in_minutes: 1, at: '2099-01-01' })).toBe('Give exactly one of `in_minutes` and `at`.');
  expect(await wake({ at: 'soon' })).toMatch(/^"soon" is not a datetime\. It is now \d{4}-/);
  expect(await wake({ at: '2001-01-01' })).toMatch(/^That time has passed\./);
  expect(await wake({ in_minutes: 1e300 })).toMatch(/is not a datetime/);
  expect(await wake({ in_minutes: 0.5 })).toMatch(/^You will be woken here on \w{3}, \w{3} \d+, \d{4}, .* It is now /);
  expect(set[0]).toMatchObject({ threadId: 't', note: 'Look' });
  expect(Date.parse(set[0]!.dueAt) - Date.parse(set[0]!.createdAt)).toBe(30_000);
  await wake({ in_minutes: 5 });
  expect(await use('cancel_follow_ups')).toBe('Cancelled 2 pending follow-ups.');
  expect(await use('cancel_follow_ups')).toBe('No follow-up was pending.');
});

test('earlier runs are read by their words and times', async () => {
  const asked: object[] = [];
  const runs = [
    { at: '2026-01-02', text: 'Two' },
    { at: '2026-01-01', text: 'One' },
  ];
  const previousRuns = async (which: object) => (asked.push(which), asked.length > 1 ? [] : runs);
  const { use } = toolsAt({ client }, {}, { previousRuns });
  expect(await use('previous_runs', { query: ' ' })).toBe('## 2026-01-02\nTwo\n\n## 2026-01-01\nOne');
  expect(await use('previous_runs', { query: 'shed', before: '2026-01-01', limit: 9 })).toBe('No earlier run matches.');
  expect(await use('previous_runs', { before: 'long ago' })).toBe('"long ago" is not a datetime.');
  expect(asked).toEqual([{ limit: 3 }, { limit: 9, query: 'shed', before: '2026-01-01T00:00:00.000Z' }]);
});

test('a card opens a page of the settings', async () => {
  const { use } = toolsAt({ client }, {}, everything);
  expect(await use('show_settings', { section: 'providers' })).toEqual({
    status: 'shown',
    section: 'providers',
    message: 'The person sees a card that opens Settings → AI providers. Nothing has changed.',
  });
});
