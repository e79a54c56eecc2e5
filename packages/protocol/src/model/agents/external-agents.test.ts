/*
 * Checks which model references lead to an external program, and what the schemas for stored
 * state, usage windows and pinned builds accept or refuse.
 */
import { expect, test } from 'vitest';

import {
  emptyExternalAgentsState,
  externalAgentOf,
  ExternalAgentsState,
  ExternalBinary,
  PlanLimitsByAgent,
} from './external-agents.ts';

// The part before the colon must equal a known id, case included; a bare id without a model is no
// reference.
test.each([
  ['codex:small', 'codex'],
  ['codex', null],
  ['Codex:small', null],
  ['corvelane:auto', null],
])('%s runs on %s', (ref, agent) => {
  expect(externalAgentOf(ref)).toBe(agent);
});

test('the state may lack a program but holds no other key', () => {
  // An empty entry is enough, since its defaults fill in the rest.
  const state = ExternalAgentsState.parse({ version: 1, agents: { codex: {} } });
  expect(state.agents).toEqual({ codex: { signedIn: false, models: [] } });
  expect(ExternalAgentsState.parse(emptyExternalAgentsState()).agents).toEqual({});
  expect(ExternalAgentsState.safeParse({ version: 1, agents: { copilot: {} } }).success).toBe(false);
  expect(ExternalAgentsState.safeParse({ version: 2, agents: {} }).success).toBe(false);
});

test('usage windows name every program and no other', () => {
  const none = { unavailable: 'not_installed' };
  const read = { fetchedAt: 'now', windows: [] };
  const all = { 'claude-agent': none, codex: read, 'grok-build': none };
  expect(PlanLimitsByAgent.parse(all)).toEqual(all);
  // Refused because "claude-agent" is absent: a record keyed by an enum needs all its keys, unlike
  // the partial record of the state.
  expect(PlanLimitsByAgent.safeParse({ codex: read, 'grok-build': none }).success).toBe(false);
  expect(PlanLimitsByAgent.safeParse({ ...all, copilot: none }).success).toBe(false);
});

test('a pinned build names the digest of its archive', () => {
  const build = {
    package: '@vendor/program',
    version: '1.0.0',
    tarball: 'https://registry.example.org/program.tgz',
    sha512: 'sha512-q0+/Zg==',
    executable: 'bin/program',
    unpackedBytes: 9,
  };
  expect(ExternalBinary.parse(build)).toEqual({ ...build, brotli: false });
  // The digest must carry the sha512 prefix, and the archive needs a full URL.
  expect(ExternalBinary.safeParse({ ...build, sha512: 'sha1-q0+/Zg==' }).success).toBe(false);
  expect(ExternalBinary.safeParse({ ...build, tarball: 'program.tgz' }).success).toBe(false);
});
