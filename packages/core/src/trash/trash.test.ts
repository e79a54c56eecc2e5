/*
 * Runs Trash and Recovery against real folders on disk. Before each test a new temporary workspace
 * goes into root, and the test builds its own instances on it, so nothing kept by one test reaches
 * another. The tests call the public methods, then check both the answers and what lies under
 * .corvelane, which makes stored names and folder layout part of what is held fixed.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { newResourceId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { uuidV7 } from '@corvelane/protocol/util/uuid';
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { Recovery, recoveryTarget } from './recovery.ts';
import { Trash } from './trash.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'trash-'));
});

describe('the trash', () => {
  const folder = (): string => join(root, '.corvelane/trash');

  it('keeps every deleted page with its document', async () => {
    const trash = new Trash(root);
    // Both pages have the same path and are put at once: the ids must keep their copies apart, and
    // neither change to the index may overwrite the other.
    const [first, second] = await Promise.all([
      trash.put('Notes/Plan.md', 'one', 'Ada', new Uint8Array([1])),
      trash.put('Notes/Plan.md', 'two', 'Ada'),
    ]);
    // An id beginning 3fa91c gives Plan--3fa91c.md.
    expect(first.storedAs).toBe(`Plan--${first.id.slice(0, 6)}.md`);
    expect(await trash.read(first.id)).toMatchObject({ entry: first, text: 'one', document: Buffer.from([1]) });
    expect(await trash.read(second.id)).toMatchObject({ text: 'two', document: null });
    // A new Trash has no parsed index yet, so this reads what reached the disk. Ids are sorted
    // because simultaneous puts have no fixed order.
    expect((await new Trash(root).list()).map(({ id }) => id).toSorted()).toEqual([first.id, second.id].toSorted());

    // The index still lists the entry after its copy is gone. Reading then answers null, yet drop
    // must still clear the entry and its saved document.
    await rm(join(folder(), first.storedAs));
    expect(await trash.read(first.id)).toBeNull();
    await trash.drop(first.id);
    await trash.drop('none');
    expect(await trash.list()).toEqual([second]);
    expect(readdirSync(folder()).toSorted()).toEqual([second.storedAs, 'index.json'].toSorted());
  });

  // A leading dot starts no extension, and only the last of several counts. Each é takes two
  // bytes: 120 make 240, and after 13 reserved bytes and the 3 of .md, 119 whole ones fit.
  test.each([
    ['.env', /^\.env--[\da-f]{6}$/],
    ['a/archive.tar.gz', /^archive\.tar--[\da-f]{6}\.gz$/],
    [`${'é'.repeat(120)}.md`, /^é{119}--[\da-f]{6}\.md$/],
  ])('stores %s', async (path, name) => {
    writeFileSync(join(root, 'file'), '');
    const { storedAs } = await new Trash(root).putFile(path, join(root, 'file'), 'Ada');
    expect(storedAs).toMatch(name);
  });

  it('ties entries to the cloud while one is served', async () => {
    const trash = new Trash(root);
    const resourceId = newResourceId();
    const cloud = { resourceIdOf: () => resourceId, list: vi.fn(), restore: vi.fn(), purge: vi.fn() };
    // Must come before put, which asks for the resource id while it builds the entry.
    const end = trash.serveCloud(cloud);
    await trash.put('a.md', '', 'Ada');
    // An id that matches no entry must not cause a write, so the index keeps its modification
    // time.
    const { mtimeMs } = statSync(join(folder(), 'index.json'));
    await trash.markRestored(newResourceId(), 'b.md');
    expect(statSync(join(folder(), 'index.json')).mtimeMs).toBe(mtimeMs);
    await trash.markRestored(resourceId, 'b.md');
    expect(await trash.list()).toMatchObject([{ resourceId, restoredTo: 'b.md' }]);
    // The spread makes a different object. Ending the first service compares identity and so
    // leaves its successor in place.
    trash.serveCloud({ ...cloud });
    end();
    expect(trash.cloud()).not.toBeNull();
  });

  it('keeps the hidden rest of a folder', async () => {
    const trash = new Trash(root);
    // Data/b holds only folders, so nothing of it is kept; the HEAD file written next is what
    // makes Data/a worth keeping.
    for (const path of ['Data/a/.git/objects', 'Data/b/empty']) mkdirSync(join(root, path), { recursive: true });
    writeFileSync(join(root, 'Data/a/.git/HEAD'), 'ref');
    await trash.keepRemains('a', join(root, 'Data/a'));
    await trash.keepRemains('b', join(root, 'Data/b'));
    const [kept = '', ...others] = readdirSync(folder()).toSorted();
    expect(others).toEqual(['index.json']);
    expect(readFileSync(join(folder(), kept, '.git/HEAD'), 'utf8')).toBe('ref');
    expect(existsSync(join(root, 'Data/a'))).toBe(false);
  });
});

describe('what sync set aside', () => {
  it('is kept until it is removed', async () => {
    const recovery = new Recovery(root);
    const id = await recovery.put('Notes/a.md', 'mine', {
      reason: 'binary_conflict',
      baseVersion: 1,
      headVersion: null,
    });
    // Ids made in the same millisecond have no order.
    await vi.waitUntil(() => uuidV7().slice(0, 13) > id.slice(0, 13), { interval: 1 });
    // The first 13 characters of a version 7 UUID are its millisecond time with one hyphen, so
    // this id sorts after the first, as the list below expects.
    const later = await recovery.put('team:Agents/b.md', new Uint8Array([1]), { reason: 'read_only' });
    const candidatePath = `.corvelane/recovery/${id}/Data/Notes/a.md`;
    expect(await recovery.list()).toMatchObject([
      { id, candidatePath, origin: { path: 'Notes/a.md', reason: 'binary_conflict', headVersion: null } },
      { id: later, candidatePath: `.corvelane/recovery/${later}/Team/Agents/b.md` },
    ]);
    expect(await recovery.readText(id)).toBe('mine');
    expect(readFileSync(recoveryTarget(root, candidatePath)!, 'utf8')).toBe('mine');
    await rm(join(root, candidatePath));
    await expect(recovery.readText(id)).rejects.toThrow(`no recovery entry ${id}`);
    await recovery.remove(id);
    await expect(recovery.relativePath(id)).rejects.toThrow('no recovery entry');
    await expect(recovery.remove('..')).rejects.toThrow('no recovery entry ..');
    expect(await recovery.list()).toHaveLength(1);
  });

  it('writes nothing it could not read back, and nothing outside', async () => {
    const recovery = new Recovery(root);
    // TypeScript objects to extra keys only in a literal passed directly; through a variable, more
    // gets as far as the check at run time.
    const details = { reason: 'read_only' as const, more: 1 };
    await expect(recovery.put('a.md', '', details)).rejects.toThrow();
    await expect(recovery.put('../a.md', '', { reason: 'read_only' })).rejects.toThrow('path escapes workspace');
    // Both refusals must come before any folder is made.
    expect(existsSync(join(root, '.corvelane'))).toBe(false);
    // A path outside the recovery folder answers null, while one that starts there and climbs out
    // throws.
    expect(recoveryTarget(root, 'Data/a.md')).toBeNull();
    expect(() => recoveryTarget(root, '.corvelane/recovery/../settings.json')).toThrow('path escapes workspace');
  });

  it('leaves strangers in place and names each once', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const recovery = new Recovery(root);
    mkdirSync(join(root, '.corvelane/recovery'), { recursive: true });
    writeFileSync(join(root, '.corvelane/recovery/notes.txt'), '');
    // Listing twice with one instance shows that the second pass does not report the same stranger
    // again.
    expect([await recovery.list(), await recovery.list()]).toEqual([[], []]);
    expect(log.mock.calls).toEqual([
      ['.corvelane/recovery/notes.txt holds no recovery entry this app can read; left in place'],
    ]);
    log.mockRestore();
  });
});
