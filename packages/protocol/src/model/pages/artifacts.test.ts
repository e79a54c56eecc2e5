/*
 * Covers the folder list an artifact declares, the limit on its bridge calls, and the exact
 * wording of refusals and the sandbox policy.
 */
import { expect, test } from 'vitest';
import { BRIDGE_REFUSALS, bridgeCallPacer, declaredScopes, SANDBOX_DOCUMENT_CSP } from './artifacts.ts';

test('the folders that an artifact declares', () => {
  const meta = '<meta name="cvl-scopes" content=" Research/ ,Projects//,, Notes">';
  expect(declaredScopes(meta)).toEqual(['Research', 'Projects', 'Notes']);
  expect(declaredScopes('<meta content="Notes" name="cvl-scopes">')).toEqual([]);
});

test('120 calls go through in one minute', () => {
  // The window opens at 1000 when the pacer is created. At 61000 exactly 60000 ms have passed,
  // which is not yet more than the window; 61001 starts a new count.
  let time = 1000;
  const pacer = bridgeCallPacer({ now: () => time });
  expect(Array.from({ length: 120 }, () => pacer.take())).not.toContain(false);
  expect(pacer.take()).toBe(false);
  time += 60_000;
  expect(pacer.take()).toBe(false);
  time += 1;
  expect(pacer.take()).toBe(true);
});

test('fixed texts', () => {
  expect(BRIDGE_REFUSALS.stateTooLarge).toBe('State is limited to 262144 bytes.');
  expect(BRIDGE_REFUSALS.hostNotApproved('a.test')).toMatch(/^a\.test is not a host this workspace allows\./);
  expect(SANDBOX_DOCUMENT_CSP).toMatch(/^default-src 'none'; script-src 'unsafe-inline' https:[^;]*; style-src/);
  // Without its own `connect-src`, the policy falls back to `default-src 'none'` for connections.
  expect(SANDBOX_DOCUMENT_CSP).not.toMatch(/connect-src|frame-src|unsafe-eval/);
});
