/*
 * Runs the hand-off tools through `toolsAt` with a fake dispatch that records what reaches it.
 * `handing` builds one tool set per call, so repeated `give` calls within a test share the memory
 * of what was already handed on, while every other test starts empty. The cases go from an
 * untrusted agent's proposal over refusals, direct hand-offs and a retry after failure to a
 * project's coordinator.
 */
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { expect, test } from 'vitest';
import type { ToolSetOptions } from '../../runtime/calls/tool-set-options.ts';
import { toolsAt } from '../test/tools-at.ts';

const agent = (id: string, more: Partial<Persona> = {}): Persona =>
  Persona.parse({ id: `agt_${id}`, name: id.toUpperCase(), instructions: '', path: `team:Agents/${id}.md`, ...more });

const personas = [agent('a', { collaborators: ['agt_b', 'agt_c', 'agt_off'] }), agent('b'), agent('c')];
personas.push(agent('off', { active: false }), agent('d'));

/**
 * `trusted` is split off because it belongs on the persona, while the rest of the wish goes into
 * the tool options. As `wish` is spread last, a test can replace the recording dispatch as well,
 * and `made` then stays empty.
 */
function handing({ trusted = false, ...wish }: Partial<ToolSetOptions> & { trusted?: boolean } = {}) {
  const made: object[] = [];
  const dispatch: ToolSetOptions['dispatch'] = async (action, origin) => {
    made.push({ ...action, from: origin.agentId });
    return { taskPath: 'team:Tasks/T.md' };
  };
  const persona = { ...personas[0], trusted };
  const { use } = toolsAt({ client: {} as never }, { persona }, { personas, dispatch, ...wish });
  const give = (input: object = {}) => use('create_task', { agent: 'agt_b', title: 'T', prompt: 'Do it', ...input });
  return { give, use, made };
}

test('an agent that is not trusted proposes, once', async () => {
  // The target already stands in the chain here, which would stop a trusted agent. A proposal
  // still goes through.
  const { give, made } = handing({ ancestorIds: ['agt_b', 'agt_a'] });
  expect(await give()).toEqual({
    status: 'proposed',
    message:
      'Proposed handing "T" to agt_b. Nothing has changed yet: the person approves or rejects it on a card they already see.',
  });
  expect(await give()).toMatch(/^You already proposed exactly this/);
  // Another title makes another fingerprint, so this is not taken for a repeat.
  expect(await give({ title: 'Other' })).toMatchObject({ status: 'proposed' });
  expect(made).toEqual([]);
});

test.each([
  [{ agent: 'agt_off' }, /is inactive/],
  [{ agent: 'agt_d' }, /is not one of this agent's collaborators/],
  [{ agent: 'nobody' }, /No agent named "nobody"/],
  [{ schedule: '* * * *' }, /is not a valid 5-field cron/],
  [{ schedule: '0 9 * * 1', at: '2030-01-01' }, /\S/],
])('%j is refused', async (input, sentence) => {
  // Refusals come back as plain strings and not as errors, so the result itself is matched.
  expect(await handing().give(input)).toMatch(sentence);
});

test('a trusted agent hands on at once, except where nobody would notice a circle', async () => {
  const { give, made } = handing({ trusted: true, ancestorIds: ['agt_c', 'agt_a'] });
  expect(await give({ agent: 'agt_c' })).toMatch(/Your dispatches run without review, so this one is refused\./);
  // A blank `at` counts as no time at all: the action recorded below carries none.
  expect(await give({ at: ' ' })).toMatchObject({
    status: 'dispatched',
    message: 'Handed "T" to agt_b. It took effect at once.',
    outcome: { status: 'dispatched', taskPath: 'team:Tasks/T.md', by: { id: 'agt_a' } },
  });
  expect(made).toEqual([{ type: 'CREATE_TASK', agent: 'agt_b', title: 'T', prompt: 'Do it', from: 'agt_a' }]);
  expect(await give()).toMatch(/^You already did exactly this/);
});

test('what could not be handed on may be tried again', async () => {
  const { give } = handing({ trusted: true, dispatch: () => Promise.reject(new Error('There are no tasks yet.')) });
  await expect(give()).rejects.toThrow('There are no tasks yet.');
  // If the failed first try had stayed noted, this would resolve with the sentence about a repeat
  // instead of rejecting again.
  await expect(give()).rejects.toThrow('There are no tasks yet.');
});

test('a coordinator starts threads, its own among them, as far as the project lets it', async () => {
  const refusals = ['The cap is spent.'];
  const dispatch = {
    // The single refusal is used up by the first call; after that `pop` gives undefined and the
    // guard lets work through.
    guard: async () => refusals.pop(),
    sendToThread: async (threadId: string, message: string) => `${threadId} got ${message}`,
  };
  const project = { folder: 'P', role: 'coordinator' as const, dispatch };
  const { give, use, made } = handing({ project, ancestorIds: ['agt_a'] });
  const itself = { agent: 'agt_a', readOnly: true };
  expect(await give(itself)).toBe('The cap is spent.');
  expect(await give(itself)).toMatchObject({ status: 'dispatched' });
  expect(made).toMatchObject([{ agent: 'agt_a', readOnly: true }]);
  expect(await use('send_to_thread', { thread: 't1', message: 'more' })).toBe('t1 got more');
});
