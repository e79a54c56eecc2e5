/*
 * Tests for permission declarations, grants, the spend ledger and the sentences a person reads
 * before installing a plugin. Declarations are judged by the first message of the schema, stored
 * files by what parsing accepts or fills in, and the sheet by the full lists it returns. The cases
 * share no changing state, so they can run in any order.
 */
import { describe, expect, it } from 'vitest';
import { addsList, capabilitySentence, installSheet, sentenceDomainParts } from './permission-sentences.ts';
import { PluginEditorLease, PluginEnvironment, PluginExportArgs, PluginGrantStoreFile } from './plugin-grants.ts';
import { PackageFingerprint } from './plugin-ids.ts';
import { grantedCapabilitiesOf, PluginPermissions } from './plugin-permissions.ts';
import { PluginSpendLedgerFile } from './plugin-spend.ts';
import type { PluginManifest } from './plugins.ts';

/**
 * Repeated word for word from the schema, so a new wording there has to be copied here.
 */
const LOCAL = 'a local address belongs in localAddresses, not domains';
const NOT_LOCAL =
  'must be localhost, a loopback, private, CGNAT or unique-local IP, or a hostname, optionally :port-suffixed';

describe('what a plugin asks for', () => {
  // Undefined means that the declaration parses. The optional read is refused although its scope
  // is narrower, because the rule compares permission ids and not scopes. 'localhost:3000' is
  // still found to be local, since the port is cut off before the address is tested.
  it.each([
    [{ read: 'workspace', optional: { edit: 'current-page' } }, undefined],
    [{ read: 'workspace', optional: { read: 'current-page' } }, 'optional may not repeat a required capability'],
    [{ ai: false }, 'Invalid input: expected true'],
    [{ network: {} }, 'network names domains, localAddresses or both'],
    [{ network: { domains: [] } }, expect.any(String)],
    [{ network: { domains: ['*'] } }, 'a wildcard domain requires a written reasoning'],
    [{ network: { domains: ['*'], reasoning: 'It reads any feed.' } }, undefined],
    [{ network: { domains: ['*.example.org:8443', '8.8.8.8'] } }, undefined],
    [{ network: { domains: ['-a.org'] } }, expect.stringContaining('must be a hostname')],
    [{ network: { domains: ['https://example.org'] } }, expect.stringContaining('must be a hostname')],
    [{ network: { domains: ['10.0.0.5'] } }, LOCAL],
    [{ network: { domains: ['LOCALHOST'] } }, LOCAL],
    [{ network: { domains: ['localhost:3000'] } }, LOCAL],
    [{ network: { localAddresses: ['192.168.1.10:8080'] } }, undefined],
    [{ network: { localAddresses: ['8.8.8.8'] } }, NOT_LOCAL],
  ])('%j: %s', (permissions, problem) => {
    // A successful parse has no error, so the optional chain ends in undefined and matches the
    // rows without a problem.
    expect(PluginPermissions.safeParse(permissions).error?.issues[0]?.message).toEqual(problem);
  });

  it('is granted without what is optional', () => {
    const network = { localAddresses: ['localhost'] };
    // The optional edit is left out. The scope word 'current-page' becomes an object with a kind,
    // while network is passed on as declared.
    expect(grantedCapabilitiesOf({ read: 'current-page', network, optional: { edit: 'workspace' } })).toEqual({
      read: { kind: 'current-page' },
      network,
    });
  });
});

describe('grants', () => {
  it('are bound to one package and one device', () => {
    // The second has the right length but is uppercase, and the third is one digit short of 64.
    const prints = ['a'.repeat(64), 'A'.repeat(64), 'a'.repeat(63)];
    expect(prints.map((print) => PackageFingerprint.safeParse(print).success)).toEqual([true, false, false]);
    // The part after 'device:' may not be empty, and case counts.
    const places = ['cloud', 'device:abc', 'device:', 'Cloud'];
    expect(places.map((place) => PluginEnvironment.safeParse(place).success)).toEqual([true, true, false, false]);
    const lease = { pluginId: 'a', page: 'a.md', issuedAt: 'now', capabilities: ['editor', 'editor'] };
    expect(PluginEditorLease.safeParse(lease).success).toBe(false);
  });

  it('and spend read with what is absent empty', () => {
    // Files without these lists must still parse, so that readers can loop over them without a
    // check for undefined.
    expect(PluginGrantStoreFile.parse({ formatVersion: 2, grants: [] })).toMatchObject({
      disabled: [],
      development: [],
    });
    expect(PluginSpendLedgerFile.parse({ formatVersion: 3 }).months).toEqual({});
  });
});

it('lets plugins pass each other JSON only', () => {
  const shared = { a: 1 };
  // One object in two places is no cycle; only a value that contains itself is refused.
  expect(PluginExportArgs.parse([shared, shared, null])).toEqual([shared, shared, null]);
  const circle: Record<string, unknown> = {};
  // The loop passes through an inner object: circle.self.circle is circle again. A check that only
  // compared a value with its direct children would miss it.
  circle['self'] = { circle };
  expect(PluginExportArgs.safeParse(circle).error?.issues[0]?.message).toBe('must not contain a cycle');
  // None of these has a JSON form: JSON.stringify turns NaN into null, throws on a bigint and
  // gives undefined for a function.
  for (const value of [Number.NaN, 1n, () => 0]) expect(PluginExportArgs.safeParse(value).success).toBe(false);
});

describe('the install sheet', () => {
  // The cast passes a manifest that has nothing but permissions, so installSheet has to cope with
  // every other field being absent.
  const sheet = (permissions: PluginPermissions, runsProgram = false) =>
    installSheet({ permissions } as PluginManifest, runsProgram);
  const outside = 'Cannot see files outside Corvelane';

  // Each row holds the permissions, then what the plugin can and cannot do. Reading the workspace
  // and reaching any website merge into one stronger sentence, while reading only the current page
  // keeps the sentence that names the scope and '*'. The optional delete adds no sentence to the
  // first list, yet it removes 'Cannot delete pages' from the second.
  it.each([
    [{}, [], ['Cannot reach any website', outside, 'Cannot delete pages']],
    [
      { read: 'workspace', network: { domains: ['*'], reasoning: 'a' } },
      ['Can send anything in this workspace to any website'],
      [outside, 'Cannot delete pages'],
    ],
    [
      { read: 'current-page', network: { domains: ['*'], reasoning: 'a' }, optional: { delete: 'workspace' } },
      ['Can read pages in the current page and send data to *'],
      [outside],
    ],
    [
      { network: { localAddresses: ['localhost', 'nas.local'] }, delete: 'workspace' },
      ['Can connect to localhost, nas.local on your computer or local network', 'Can delete pages in this workspace'],
      ['Cannot reach other websites', outside],
    ],
  ] satisfies [PluginPermissions, string[], string[]][])('%j', (permissions, can, cannot) => {
    expect(sheet(permissions)).toEqual({ can, cannot, adds: [] });
  });

  it('says when a program runs outside all limits', () => {
    const { can, cannot } = sheet({ storage: true }, true);
    expect(can.at(-1)).toBe('Runs a connector as a program on your computer, which these limits do not cover');
    // The promise about outside files has to go, because the program is not held by the limits
    // that would keep it.
    expect(cannot).not.toContain(outside);
  });

  it('counts what the plugin adds', () => {
    // The same command is listed twice below and counts as two, while a single view is described
    // by its place instead of a number.
    const command = { id: 'a', title: 'A' };
    const view = { id: 'a', title: 'A', source: 'a.html', place: 'pane' } as const;
    const contributes = { commands: [command, command], views: [view], slash: [{ token: 'todo', command: 'a' }] };
    expect(addsList({ contributes, skills: ['a'] } as unknown as PluginManifest)).toEqual([
      '2 commands',
      'a full-pane view',
      'a skill',
      'the /todo slash command',
    ]);
    expect(capabilitySentence('read')).toBe('Can read pages in this workspace');
  });
});

it('sets domains apart, the longer one first', () => {
  const plain = (text: string) => ({ text, domain: false });
  const domain = (text: string) => ({ text, domain: true });
  // 'a.org' also begins 'a.org:80'; were it matched first, ':80' would be left behind as plain
  // text. The empty domain has to be ignored, since an empty string matches at every position.
  expect(sentenceDomainParts('To a.org:80, a.org.', ['', 'a.org', 'a.org:80'])).toEqual([
    plain('To '),
    domain('a.org:80'),
    plain(', '),
    domain('a.org'),
    plain('.'),
  ]);
  expect(sentenceDomainParts('Plain', ['a.org'])).toEqual([plain('Plain')]);
  // Empty text gives no parts at all, not one empty plain part.
  expect(sentenceDomainParts('', ['a.org'])).toEqual([]);
});
