/*
 * Checks the records exchanged with the cloud at their edges: what the schemas accept, refuse or
 * quietly drop. Most cases start from one valid record and spread a small change over it, so a
 * refusal can be traced to that change. The sync selection is tested through its path function
 * instead, and presence, device names and restore outcomes close the file.
 */
import { describe, expect, it } from 'vitest';
import { newResourceId } from './cloud-resources.ts';
import { DocumentStatesRequest, ManifestEntry, WorkspaceManifest } from './cloud-feed.ts';
import { IssuedRun, IssueRunRequest, Principal, PutProviderKeyRequest } from './cloud-runs.ts';
import { CloudTrashRestore, keptOutOfSync, SYNC_EVERYTHING } from './cloud-sync.ts';
import { CanvasPresenceState, HexColour, PresenceState } from './presence.ts';
import { DeviceName } from '../vocabulary.ts';

const uuid = crypto.randomUUID();

describe('the manifest', () => {
  const manifest = {
    version: 2,
    workspaceId: uuid,
    entries: [],
    cursor: 'a',
    relayUrl: 'wss://relay.example.org',
    storage: { maxFileBytes: 1, workspaceBytes: 1, usedBytes: 0 },
  };
  // The relay address must be a WebSocket one, with or without TLS. Versions on both sides of 2
  // are refused, so neither an older nor a newer answer is read by mistake.
  it.each([
    [{}, true],
    [{ relayUrl: 'ws://localhost:1' }, true],
    [{ relayUrl: 'https://relay.example.org' }, false],
    [{ version: 1 }, false],
    [{ version: 3 }, false],
    [{ cursor: '' }, false],
  ])('%j: %s', (change, valid) => {
    expect(WorkspaceManifest.safeParse({ ...manifest, ...change }).success).toBe(valid);
  });

  it('holds files without bytes', () => {
    const id = newResourceId();
    // A null head is valid for a file, so code that reads entries must not take a head for
    // granted.
    const file = { id, parentId: null, kind: 'file', name: 'a', metadataRevision: 1, contentEpoch: 1, head: null };
    expect(ManifestEntry.safeParse(file).success).toBe(true);
  });
});

it('asks for at most 200 pages at once', () => {
  // Builds a request with the given number of ids, to try both ends of the allowed range: 0 and
  // 201 fail, 1 and 200 pass.
  const accepts = (length: number) =>
    DocumentStatesRequest.safeParse({ version: 1, cursor: 'a', resourceIds: Array.from({ length }, newResourceId) })
      .success;
  expect([0, 1, 200, 201].map(accepts)).toEqual([false, true, true, false]);
});

describe('what stays out of sync', () => {
  const selection = { ...SYNC_EVERYTHING, images: false, excludedFolders: ['Archive'] };
  // An excluded folder covers itself and what lies below it, but not a sibling whose name merely
  // starts the same, such as Archives. With images off, a.png stays out, yet the image under
  // team:Skills is still synced.
  it.each([
    ['Archive', true],
    ['Archive/a.md', true],
    ['Archives/a.md', false],
    ['a.png', true],
    ['team:Skills/a/a.png', false],
    ['a.pdf', false],
  ])('%s: %s', (path, out) => {
    expect(keptOutOfSync(selection, path)).toBe(out);
    // The same paths against the full selection show that the exclusions come from the selection
    // and not from the paths themselves.
    expect(keptOutOfSync(SYNC_EVERYTHING, path)).toBe(false);
  });
});

describe('cloud runs', () => {
  const request = { version: 1, scope: null, assistantTrusted: false };
  const runSentence = 'a BYOK run names its provider, and only a BYOK run does';
  it.each([
    [{ funding: 'byok', provider: 'openai' }, undefined],
    [{ funding: null }, undefined],
    [{ funding: 'byok' }, runSentence],
    [{ funding: 'corvelane', provider: 'openai' }, runSentence],
  ])('%j: %s', (funding, problem) => {
    // An accepted request has no error, so the chain yields undefined; a refused one must give
    // exactly this sentence as its first issue.
    expect(IssueRunRequest.safeParse({ ...request, ...funding }).error?.issues[0]?.message).toBe(problem);
  });

  it('are known by their token and their attempt', () => {
    // These fields are common to an issued run and a run's principal; each check adds what its own
    // schema needs.
    const run = { runId: uuid, workspaceId: uuid, scope: null, funding: null };
    expect(['cvr_abc', 'abc'].map((token) => IssuedRun.safeParse({ ...run, token }).success)).toEqual([true, false]);
    const principal = { ...run, kind: 'run', userId: uuid, attempt: 1 };
    // An unknown field is dropped here instead of refused, unlike in the strict records, so a
    // principal with added fields can still be read.
    expect(Principal.parse({ ...principal, later: 1 })).toEqual(principal);
    expect(Principal.safeParse({ ...principal, attempt: 0 }).success).toBe(false);
    expect(PutProviderKeyRequest.safeParse({ version: 1, key: '  ' }).success).toBe(false);
  });
});

it('publishes presence in colours', () => {
  const colours = ['#a1B2c3', '#a1b2c3d4', '#a1b2c3d', 'a1b2c3'];
  // Six or eight hex digits in either case pass; seven digits or a missing # fail.
  expect(colours.map((colour) => HexColour.safeParse(colour).success)).toEqual([true, true, false, false]);
  const user = { name: 'A', color: '#aaaaaa', colorLight: '#aaaaaa33' };
  expect(PresenceState.safeParse({ user, cursor: null }).success).toBe(true);
  // The same user is enough for page presence with a null cursor, but canvas presence needs more
  // than the user.
  expect(CanvasPresenceState.safeParse({ user }).success).toBe(false);
});

it('reads device names trimmed, and one outcome of a restore at a time', () => {
  expect(DeviceName.parse(' Desk ')).toBe('Desk');
  // The first name is empty once trimmed, and the second is 101 characters long.
  expect([' ', 'a'.repeat(101)].map((name) => DeviceName.safeParse(name).success)).toEqual([false, false]);
  expect(CloudTrashRestore.safeParse({ folderFirst: 'a' }).success).toBe(true);
  // Each outcome has its own shape, so a record that carries two at once matches none of them.
  expect(CloudTrashRestore.safeParse({ restored: true, folderFirst: 'a' }).success).toBe(false);
});
