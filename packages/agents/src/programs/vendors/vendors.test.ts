/*
 * Checks the vendors through tables of cases, each run against the object that vendorFor returns.
 * The cases cover whose server a tool call is for, which tools a search found, how failures are
 * sorted and worded, how permission questions are answered, and what a billed turn reports. Some
 * go through the session code in failures.ts and permissions.ts, so a change there can break them
 * too. The helpers at the top build the smallest frames that the vendors can read.
 */
import type { PermissionOption } from '@agentclientprotocol/sdk';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { expect, test, vi } from 'vitest';
import {
  adapterTail,
  classifyExternalError,
  failureMessage,
  warnAdapterTail,
  type FailureContext,
} from '../session/failures.ts';
import { answerPermission, type RefusedEdit } from '../session/permissions.ts';
import { vendorFor } from './index.ts';
import type { ToolCallFrame } from './vendor.ts';

/**
 * Cases that name jira or other expect no match, because those names are missing from this set.
 */
const servers = new Set(['corvelane', 'linear']);
const frame = (fields: Omit<ToolCallFrame, 'toolCallId'>): ToolCallFrame => ({ toolCallId: 'call', ...fields });
const claudeCode = (toolName: string) => ({ _meta: { claudeCode: { toolName } } });

// The name of a tool is not enough for a match. Codex needs one of its two _meta flags, Claude
// needs the name in _meta and not in the title, and Grok needs the UseTool variant or a use_tool
// kind.
test.each<[ExternalAgentId, Omit<ToolCallFrame, 'toolCallId'>, string | null]>([
  ['claude-agent', { kind: 'edit', ...claudeCode('mcp__linear__make_issue') }, 'linear'],
  ['claude-agent', claudeCode('mcp__jira__make_issue'), null],
  ['claude-agent', { title: 'mcp__corvelane__read_file' }, null],
  ['codex', { title: 'mcp.corvelane.read_file', _meta: { is_mcp_tool_call: true } }, 'corvelane'],
  ['codex', { title: 'mcp.corvelane.read_file' }, null],
  ['codex', { rawInput: { serverName: 'linear' }, _meta: { is_mcp_tool_approval: true } }, 'linear'],
  ['codex', { rawInput: { serverName: 'jira' }, _meta: { is_mcp_tool_approval: true } }, null],
  ['grok-build', { rawInput: { variant: 'UseTool', tool_name: 'corvelane__read_file' } }, 'corvelane'],
  ['grok-build', { rawInput: { tool_name: 'linear__x' }, _meta: { 'x.ai/tool': { kind: 'use_tool' } } }, 'linear'],
  ['grok-build', { rawInput: { variant: 'Bash', tool_name: 'corvelane__read_file' } }, null],
])('%s calls with %o the server %s', (agentId, fields, server) => {
  expect(vendorFor(agentId).ownServerOf(frame(fields), servers)).toBe(server);
});

// Search results are cut down to the turn's own servers, so mcp__other__x is dropped from the
// list.
test('programs tell which of our tools they have found', () => {
  const claude = frame({
    title: 'ToolSearch',
    rawOutput: [
      { type: 'tool_reference', tool_name: 'mcp__corvelane__read_file' },
      { type: 'tool_reference', tool_name: 'mcp__other__x' },
    ],
  });
  const grok = frame({
    rawInput: { variant: 'SearchTool', query: 'x' },
    rawOutput: { results: [{ tools: [{ tool_name: 'linear__make_issue' }] }] },
  });
  expect(vendorFor('claude-agent').loadedToolsOf(claude, servers)).toEqual([
    { server: 'corvelane', tool: 'read_file' },
  ]);
  // A search that has no output yet gives null, not an empty list.
  expect(vendorFor('claude-agent').loadedToolsOf({ ...claude, rawOutput: undefined }, servers)).toBeNull();
  expect(vendorFor('grok-build').loadedToolsOf(grok, servers)).toEqual([{ server: 'linear', tool: 'make_issue' }]);
  // The same frame means nothing to Codex: each vendor reads only its own form of a search.
  expect(vendorFor('codex').loadedToolsOf(claude, servers)).toBeNull();
});

const internal = (message: string) => ({ code: -32603, message });
/**
 * Carries two messages, so that a case can show which one is told: a plan limit gives the inner
 * 'Until 5 pm.', a missing login the outer 'no'.
 */
const codexFailure = (codexErrorInfo: unknown) => ({
  code: 1,
  message: 'no',
  data: { codexErrorInfo, message: 'Until 5 pm.' },
});

// The last column is the message for the person and is compared only where a case gives one. The
// context decides between like endings: cancelled is a timeout only when the run was aborted, and
// a refusal becomes transport when the program exited early. An empty string in that column is
// still compared: a bare 'Internal error' leaves no message once its prefix is gone.
test.each<[ExternalAgentId, unknown, Partial<FailureContext>, string, string?]>([
  ['codex', { code: 'cancel_ignored', message: 'x' }, { aborted: true }, 'timeout', 'x'],
  ['codex', undefined, { stopReason: 'cancelled', aborted: true }, 'timeout'],
  ['codex', undefined, { stopReason: 'cancelled' }, 'unknown'],
  ['codex', undefined, { stopReason: 'max_turn_requests' }, 'step_limit'],
  ['codex', undefined, { stopReason: 'max_tokens' }, 'context_exceeded'],
  ['codex', undefined, { stopReason: 'refusal' }, 'unknown'],
  ['codex', undefined, { stopReason: 'refusal', exitedEarly: true }, 'transport'],
  ['codex', { code: 'ENOENT', message: 'spawn x ENOENT' }, {}, 'agent_missing'],
  ['codex', codexFailure('usageLimitExceeded'), {}, 'plan_limit', 'Until 5 pm.'],
  ['codex', codexFailure('unauthorized'), {}, 'auth_missing', 'no'],
  ['codex', codexFailure({ http: { httpStatusCode: 401 } }), {}, 'auth_missing'],
  ['grok-build', new Error('login: auth_required'), {}, 'auth_missing'],
  ['grok-build', { code: -32000, message: 'x' }, {}, 'auth_missing'],
  ['grok-build', new Error('The QUOTA is used up'), {}, 'rate_limited'],
  [
    'claude-agent',
    internal("Internal error: You've hit your session limit"),
    {},
    'plan_limit',
    "You've hit your session limit",
  ],
  ['claude-agent', internal("Internal error: You've hit your rate limit"), {}, 'rate_limited'],
  ['claude-agent', internal("Internal error: You're out of usage credits"), {}, 'plan_limit'],
  ['claude-agent', internal('Reached maximum number of turns (3)'), {}, 'step_limit'],
  ['claude-agent', internal('Internal error'), {}, 'unknown', ''],
])('a failure of %s: %o', (agentId, failure, context, kind, message) => {
  const vendor = vendorFor(agentId);
  // The case's context is spread last, so it overrides the two false defaults.
  expect(classifyExternalError(failure, vendor, { aborted: false, exitedEarly: false, ...context })).toBe(kind);
  if (message !== undefined) expect(failureMessage(vendor, failure)).toBe(message);
});

test('the log gets the end of what a program complained of, in one line and without its token', () => {
  // Seven of these lines hold text and the last five are kept, so one and two fall away. Colour
  // codes and outer spaces go, and each occurrence of the token becomes ***.
  const tail = ['one', 'two', '', '\u001B[31mthree\u001B[0m', ' a secret ', 'b secret', 'four', 'five\n\n'].join('\n');
  expect(adapterTail(tail, 'secret')).toBe('three a *** b *** four five');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // Neither blank output nor a timeout is logged, even when the timeout comes with a full tail.
  warnAdapterTail('codex', 'unknown', ' \n ');
  warnAdapterTail('codex', 'timeout', tail);
  expect(warn).not.toHaveBeenCalled();
  warnAdapterTail('codex', 'unknown', tail, 'secret');
  expect(warn).toHaveBeenCalledWith('[external_adapter_output] codex', { kind: 'unknown', said: expect.any(String) });
  warn.mockRestore();
});

/**
 * The id equals the kind unless a case sets it, so most cases find their option either way.
 */
const option = (kind: PermissionOption['kind'], optionId: string = kind): PermissionOption => ({
  optionId,
  kind,
  name: kind,
});

test.each<[string, ExternalAgentId, object, PermissionOption[], string, object?]>([
  ['our own tool', 'claude-agent', claudeCode('mcp__corvelane__x'), [option('allow_once')], 'allow_once'],
  [
    'a call known to be ours',
    'codex',
    { toolCallId: 'known' },
    [option('allow_always'), option('reject_once')],
    'allow_always',
  ],
  [
    'a page of an approved host',
    'codex',
    { kind: 'fetch', rawInput: { url: 'https://DOCS.example.org/x' } },
    [option('allow_once')],
    'allow_once',
  ],
  [
    'a page of another host',
    'codex',
    { kind: 'fetch', rawInput: { url: 'https://example.com' } },
    [option('reject_once', 'cancel'), option('reject_once', 'decline')],
    'decline',
  ],
  [
    'a local file as a page',
    'codex',
    { kind: 'fetch', rawInput: { url: 'file:///etc/passwd' } },
    [option('reject_always')],
    'reject_always',
  ],
  [
    'a page of this computer',
    'codex',
    { kind: 'fetch', rawInput: { url: 'http://localhost:8080/' } },
    [option('allow_once'), option('reject_once')],
    'reject_once',
  ],
  ['a command', 'grok-build', { kind: 'execute', rawInput: { path: '/x' } }, [option('reject_once')], 'reject_once'],
  [
    'an edit',
    'codex',
    { kind: 'edit', title: 'Edit', rawInput: { path: '', file_path: '/b' } },
    [option('reject_once')],
    'reject_once',
    { kind: 'edit', path: '/b', title: 'Edit' },
  ],
  [
    'an edit without a way to refuse it',
    'codex',
    { kind: 'delete', locations: [{ path: '/a' }] },
    [option('allow_once')],
    'cancelled',
    { kind: 'delete', path: '/a', title: '' },
  ],
])('a program that asks for %s', async (_, agentId, toolCall, options, expected, edit) => {
  const vendor = vendorFor(agentId);
  const refused: RefusedEdit[] = [];
  const { outcome } = await answerPermission(
    { sessionId: 's', toolCall: { toolCallId: 'call', ...toolCall }, options },
    {
      vendor,
      approvedDomains: ['.example.org', 'localhost'],
      ownServerOf: (call) => vendor.ownServerOf(call, servers),
      // The call named known carries nothing that shows its server, so it can be allowed only
      // through this lookup by id.
      ownServerOfCall: (id) => (id === 'known' ? 'corvelane' : null),
      onRefusedEdit: (found) => void refused.push(found),
    },
  );
  // Only a selected outcome has an option id; for others the outcome's own name is compared, which
  // lets cancelled share the column.
  expect(outcome.outcome === 'selected' ? outcome.optionId : outcome.outcome).toBe(expected);
  // Cases without an edit also prove that nothing was reported, as with the command whose input
  // holds a path.
  expect(refused).toEqual(edit ? [edit] : []);
});

test('Grok Build bills a turn in its answer', () => {
  // Taken off the vendor object and called bare, so these functions must not depend on this.
  const { costFromResponse, usageFromResponse, requestsFromResponse } = vendorFor('grok-build');
  const answer = (usage: object) => ({ stopReason: 'end_turn' as const, _meta: { usage } });
  // The cost comes in ticks, ten billion to one unit: 25,000,000,000 gives 2.5. Cached reads are
  // not taken off the input, which stays 10 beside 4, and counts that are left out become 0.
  const billed = answer({ inputTokens: 10, cachedReadTokens: 4, modelCalls: 2, costUsdTicks: 25_000_000_000 });
  expect(costFromResponse!(billed)).toBeCloseTo(2.5);
  expect(usageFromResponse!(billed)).toEqual({ input: 10, output: 0, cacheRead: 4, cacheWrite: 0 });
  expect(requestsFromResponse!(billed)).toBe(2);
  expect(costFromResponse!(answer({ costUsdTicks: 5, costIsPartial: true }))).toBeUndefined();
  // One impossible count spoils the whole bill: with modelCalls at -1, the cost and the input are
  // withheld too.
  const wrong = answer({ inputTokens: 1, modelCalls: -1, costUsdTicks: 5 });
  expect([costFromResponse!(wrong), usageFromResponse!(wrong), requestsFromResponse!(wrong)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
