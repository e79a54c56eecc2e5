/*
 * Runs the registry through its public calls against a real SQLite file in a temporary folder,
 * opened anew before each test and deleted after it. Small helpers place resources directly and
 * build commands with fresh ids, so that a test can set up what the folder holds and what the
 * outbox owes independently. The tests then check what is left: paths, trash dates, wanted
 * versions, and the order and content of the queued commands. The last table calls suggestedName
 * on its own, without using the registry.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { ThreadWrite } from '@corvelane/protocol/model/cloud/thread-writes';
import { ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { newCommandId, newResourceId, type ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ContentEpoch, ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ReplicaCommand } from './commands.ts';
import { ReplicaRegistry } from './registry.ts';
import { suggestedName } from './unsynced.ts';

let root: string;
/**
 * A test that closes this one itself must put an open one in its place, because the cleanup after
 * the test closes whatever stands here.
 */
let registry: ReplicaRegistry;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'registry-'));
  registry = ReplicaRegistry.open(root);
});
// The database is closed before its folder goes, since an open file cannot be deleted on every
// platform.
afterEach(() => {
  registry.close();
  rmSync(root, { recursive: true });
});

const database = (): string => join(root, '.corvelane/replica.db');
const workspaceId = crypto.randomUUID() as WorkspaceId;
const newBinding = { workspaceId, userId: 'mara', name: 'Notes', relayUrl: 'wss://relay.example.org', maxFileBytes: 1 };

/**
 * Writes the resource straight into the registry and queues no command for it. The parent is not
 * derived from the path: without the argument it is null even for A/x.md, so tests that leave it
 * out show what follows from paths alone. Revision 0 makes a resource that the cloud has not
 * accepted yet, which pendingCount treats differently.
 */
function put(path: string, kind: ResourceKind = 'markdown', parentId: ResourceId | null = null, revision = 1) {
  const id = newResourceId();
  const name = path.split('/').at(-1)!;
  registry.place({ id, parentId, kind, name, metadataRevision: revision, contentEpoch: 1 as ContentEpoch }, path);
  return id;
}
/**
 * Reads the row anew on each call, so an entry taken before a write does not show that write.
 */
const entry = (id: ResourceId) => registry.resource(id)!;
/**
 * Every call draws a new command id. A test that needs the id again, as the one about a taken name
 * does, has to keep the command.
 */
const request = <Fields extends object>(fields: Fields) => ({
  version: 1 as const,
  commandId: newCommandId(),
  ...fields,
});
const rename = (resourceId: ResourceId, name: string): ReplicaCommand => ({
  kind: 'rename',
  resourceId,
  request: request({ name }),
});
/**
 * The name is left out altogether when none is given, because dropSuperseded tells a plain move
 * from a move with a new name by whether the name is undefined.
 */
const move = (resourceId: ResourceId, from: ResourceId, parentId: ResourceId, name?: string): ReplicaCommand => ({
  kind: 'move',
  resourceId,
  request: request({ parentId, ...(name !== undefined && { name }) }),
  from,
});
const create = (id: ResourceId, parentId: ResourceId, name: string): ReplicaCommand => ({
  kind: 'create',
  request: request({ id, parentId, kind: 'markdown', name }),
});
/**
 * Refused commands are missing from this list, since pending leaves them out.
 */
const kinds = () => registry.pending().map(({ command }) => command.kind);

describe('the database', () => {
  // The two outcomes differ in what happens to the file: a version that cannot be used makes open
  // throw with a code, while bytes that are no database are moved aside and an empty registry
  // takes their place.
  it('is refused when a newer application wrote it, and set aside when it cannot be read', () => {
    const versions: [number, string][] = [
      [24, 'written-by-newer-app'],
      [5, 'replica-migration-failed'],
    ];
    for (const [version, code] of versions) {
      const db = new DatabaseSync(database());
      db.exec(`PRAGMA user_version = ${version}`);
      db.close();
      expect(() => ReplicaRegistry.open(root)).toThrow(expect.objectContaining({ code }));
    }
    // The connection has to be gone before its file is overwritten. The registry opened afterwards
    // goes into the shared variable, so that the cleanup closes the new one.
    registry.close();
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    writeFileSync(database(), 'no database '.repeat(100));
    registry = ReplicaRegistry.open(root);
    expect(registry.binding()).toBeNull();
    expect(readdirSync(join(root, '.corvelane')).some((name) => name.startsWith('replica.unreadable-'))).toBe(true);
    expect(log).toHaveBeenCalledWith(expect.stringContaining('was set aside'));
    log.mockRestore();
  });

  // The put inside is a write with a transaction call of its own, yet the error thrown after it
  // must undo it too, and must reach the caller unchanged.
  it('stores several writes as one', () => {
    const failing = () =>
      registry.together(() => {
        put('a.md');
        throw new Error('no');
      });
    expect(failing).toThrow('no');
    expect(registry.resources()).toEqual([]);
    expect(existsSync(database())).toBe(true);
  });
});

describe('the binding', () => {
  it('is for one workspace, whose records go with it', () => {
    const first = registry.bind(newBinding);
    expect(first).toMatchObject({ ...newBinding, cursor: null, paused: false, syncedAt: null });
    expect(() => registry.bind(newBinding)).toThrow('this folder is already bound to a cloud workspace');
    put('a.md');
    registry.queueOccurrenceTakeBack({ workspaceId, replicaId: first.replicaId, userId: 'mara' });
    registry.unbind();
    expect([registry.binding(), registry.resources()]).toEqual([null, []]);
    // A round that was under way wrote once more.
    put('late.md');
    // Binding again draws a new replica id and clears what was written after the unbind, so
    // late.md does not leak into the next workspace. The take-back queued earlier outlives both
    // steps.
    expect(registry.bind(newBinding).replicaId).not.toBe(first.replicaId);
    expect(registry.resources()).toEqual([]);
    expect(registry.occurrenceTakeBacks()).toHaveLength(1);
  });

  // An advance names the cursor it started from. After the doubt, going from 2 to 3 must leave the
  // cursor null; storing 3 would lose the doubt.
  it('keeps a doubt that came while a page of the feed was taken in', () => {
    registry.bind(newBinding);
    registry.followFrom('1');
    registry.advance('1', '2');
    expect(registry.binding()!.cursor).toBe('2');
    registry.doubt();
    registry.advance('2', '3');
    expect(registry.binding()!.cursor).toBeNull();
  });
});

describe('resources', () => {
  // In an SQL LIKE pattern, _ stands for one character and % for any run of them, so A_% used as a
  // pattern would also catch AB%/x.md. Only the leading folder is replaced: A_%/A_%/x.md becomes
  // B/A_%/x.md. The unsynced mark has to follow its file.
  it('move with their folder, however it is called', () => {
    const folder = put('A_%', 'folder');
    const page = put('A_%/x.md');
    const deep = put('A_%/A_%/x.md');
    const other = put('AB%/x.md');
    registry.markUnsynced({ path: 'A_%/x.md', reason: 'too_large', folder: false, size: 3 });
    registry.place(entry(folder), 'B');
    expect([page, deep, other].map((id) => entry(id).path)).toEqual(['B/x.md', 'B/A_%/x.md', 'AB%/x.md']);
    expect(registry.unsynced()).toEqual([{ path: 'B/x.md', reason: 'too_large', folder: false, size: 3 }]);
  });

  // Once the outer folder is in the trash, the inner one moves from A/A to A while the innermost
  // takes A/A, the path just given up. As live paths are unique, this fails if the rows change in
  // an order that lets two of them hold A/A at once.
  it('take the place of the folder that they were in', () => {
    const outer = put('A', 'folder');
    const inner = put('A/A', 'folder');
    const innermost = put('A/A/A', 'folder');
    const pages = ['A/A/x.md', 'A/A/A/x.md'].map((path) => put(path));
    registry.markDeleted(outer, '2026-01-01');
    for (const id of [inner, innermost, ...pages]) registry.place(entry(id), entry(id).path);
    registry.place(entry(inner), 'A');
    expect([inner, innermost, ...pages].map((id) => entry(id).path)).toEqual(['A', 'A/A', 'A/x.md', 'A/A/x.md']);
  });

  // A second delete of the old folder neither changes its date nor touches the new page now living
  // under the same path. Removing the old folder takes along the page that was deleted with it,
  // but not its successor at H/a.md.
  it('go with their folder at one time, and a new folder of that name is another', () => {
    const old = put('H', 'folder');
    const page = put('H/a.md');
    registry.markDeleted(old, '2026-01-01');
    expect([old, page].map((id) => entry(id).deletedAt)).toEqual(['2026-01-01', '2026-01-01']);
    put('H', 'folder');
    const next = put('H/a.md');
    registry.holdLocal(next, { ino: '7', size: 1, mtimeNs: '1' });
    registry.markDeleted(old, '2026-01-02');
    expect([entry(old).deletedAt, entry(next).local?.ino]).toEqual(['2026-01-01', '7']);
    registry.remove(old);
    expect(registry.resources().map(({ id }) => id)).not.toContain(page);
    expect(registry.live('H/a.md')?.id).toBe(next);
  });

  it('never share a path', () => {
    put('a.md');
    expect(() => put('a.md')).toThrow('UNIQUE');
  });

  // Wanting 2 after 3 does not lower the wish. Holding bytes of an unknown version, given as null,
  // records them but leaves 3 wanted; only holding 3 settles it. The head likewise stays at 4 when
  // news of version 3 arrives late.
  it('want the newest version until they hold it', () => {
    const id = put('a.pdf', 'file');
    const held = { checksum: 'c', size: 1, mtimeMs: 1.5 };
    registry.wantVersion(id, 3);
    registry.wantVersion(id, 2);
    registry.holdVersion(id, null, held);
    expect(entry(id)).toMatchObject({ wanted: { fileVersion: 3 }, held });
    registry.holdVersion(id, 3, held);
    expect(entry(id).wanted).toBeNull();
    registry.recordHead(id, { version: 4, size: 1, modifiedAt: 'now' });
    registry.recordHead(id, { version: 3, size: 9, modifiedAt: 'then' });
    expect(entry(id).head).toEqual({ version: 4, size: 1, modifiedAt: 'now' });
    expect(registry.unfetched()).toHaveLength(1);
  });

  // An edit normally turns the waiting state to send. On the second page, clash has to survive, or
  // the text would go out before the comparison was settled.
  it('are to be sent as soon as their new file is known, unless a comparison waits', () => {
    const ids = ['a.md', 'b.md'].map((path) => put(path));
    registry.textWaits(ids[1]!, 'clash');
    for (const id of ids) registry.holdEdited(id, { ino: '7', size: 1, mtimeNs: '1' });
    expect(ids.map((id) => entry(id).textWaiting)).toEqual(['send', 'clash']);
  });
});

describe('the outbox', () => {
  // With null as the change, the create takes over b.md and the new folder but stays refused, and
  // the rename and move leave the queue. With a change it becomes pending again, so a third call
  // finds no refused create and answers false.
  it('folds renames and moves into a refused create', () => {
    const [page, from, to] = [newResourceId(), newResourceId(), newResourceId()];
    const seq = registry.enqueue(create(page, from, 'a.md'));
    registry.refuse(seq, 'invalid_name');
    registry.enqueue(rename(page, 'b.md'));
    registry.enqueue(move(page, from, to));
    expect(registry.reviseRefusedCreate(page, null)).toBe(true);
    expect(registry.refusedCreate(page)!.command.request).toMatchObject({ name: 'b.md', parentId: to });
    expect(registry.queuedFor(page)).toHaveLength(1);
    registry.reviseRefusedCreate(page, { name: 'c.md', parentId: from });
    expect(registry.pending()).toMatchObject([{ command: { request: { name: 'c.md', parentId: from } } }]);
    expect(registry.reviseRefusedCreate(page, null)).toBe(false);
  });

  // Place 99 lies behind all four, so each counts as earlier. The accepted move has no name and
  // replaces only the plain move. The accepted rename then replaces both renames, but not the move
  // to c.md, which still asks for a folder.
  it('settles what an accepted command replaced', () => {
    const [page, from, to] = [newResourceId(), newResourceId(), newResourceId()];
    const refused = [rename(page, 'a.md'), rename(page, 'b.md'), move(page, from, to), move(page, from, to, 'c.md')];
    for (const command of refused) registry.refuse(registry.enqueue(command), 'name_unavailable');
    registry.dropSuperseded(99, move(page, to, from));
    expect(registry.refused().map(({ command }) => command.kind)).toEqual(['rename', 'rename', 'move']);
    registry.dropSuperseded(99, rename(page, 'd.md'));
    expect(registry.refused().map(({ command }) => command.kind)).toEqual(['move']);
  });

  // The folder's own create is dropped, as the cloud has that folder already. The page's move
  // names the folder both as target and as origin, and both must be changed.
  it('passes what was put into a folder on to the cloud’s folder of that name', () => {
    const [mine, theirs] = [put('F', 'folder', null, 0), newResourceId()];
    const page = put('F/a.md', 'markdown', mine, 0);
    registry.enqueue(create(mine, newResourceId(), 'F'));
    registry.enqueue(create(page, mine, 'a.md'));
    registry.enqueue(move(page, mine, mine));
    registry.yieldFolder(mine, theirs);
    expect(registry.pending().map(({ command }) => command)).toMatchObject([
      { kind: 'create', request: { id: page, parentId: theirs } },
      { kind: 'move', request: { parentId: theirs }, from: theirs },
    ]);
    expect([registry.resource(mine), entry(page).parentId]).toEqual([null, theirs]);
  });

  // The page that came has the deleted folder as its parent here, but its queued move says it came
  // from elsewhere, so that move stays. The page in the inner folder is reached through that
  // folder, which itself counts as inside.
  it('forgets what was asked below a folder that the cloud deleted, but not what came from elsewhere', () => {
    const [folder, elsewhere] = [put('F', 'folder'), put('E', 'folder')];
    const inner = put('F/G', 'folder', folder);
    const [own, came, under] = [
      put('F/a.md', 'markdown', folder),
      put('F/b.md', 'markdown', folder),
      put('F/G/c.md', 'markdown', inner),
    ];
    registry.enqueue(rename(own, 'x.md'));
    registry.enqueue(move(came, elsewhere, folder));
    registry.enqueue(rename(under, 'y.md'));
    registry.dropAskedUnder(folder);
    expect(kinds()).toEqual(['move']);
  });

  // In a new outbox the three commands get places 1, 2 and 3. The rename at 1 does not wait, the
  // one at 2 does. Requeuing from 2 up to but not including 3 gives that rename place 4, so the
  // delete goes out before it.
  it('lets a delete go before the command that took its name', () => {
    const [taken, moved] = [newResourceId(), newResourceId()];
    const takes = rename(moved, 'a.md');
    const before = registry.enqueue(rename(newResourceId(), 'z.md'));
    const first = registry.enqueue(takes);
    registry.giveWay({
      takenId: taken,
      movedId: moved,
      commands: [takes.kind === 'rename' ? takes.request.commandId : newCommandId()],
    });
    expect([before, first].map((seq) => registry.waitsForGaveWay(moved, seq))).toEqual([false, true]);
    registry.asksInstead(registry.gaveWayOf(taken)!, 'a 2.md');
    const last = registry.enqueue({ kind: 'delete', resourceId: taken, request: request({}) });
    registry.requeueBehind(first, last);
    expect(registry.pending().map(({ command }) => command)).toMatchObject([
      { request: { name: 'z.md' } },
      { kind: 'delete' },
      { request: { name: 'a 2.md' } },
    ]);
  });

  // All three texts wait, but new.md has revision 0 and counts by its create alone, and marked.md
  // is left out for its unsynced mark. That makes one create and one text, so 2; settling typed.md
  // leaves 1.
  it('counts what waits to be sent once', () => {
    registry.enqueue(create(put('new.md', 'markdown', null, 0), newResourceId(), 'new.md'));
    const [typed, marked] = [put('typed.md'), put('marked.md')];
    for (const { id } of registry.resources()) registry.textWaits(id, 'send');
    registry.markUnsynced({ path: entry(marked).path, reason: 'name_clash', folder: false });
    expect(registry.pendingCount()).toBe(2);
    registry.textSettled(typed);
    expect(registry.pendingCount()).toBe(1);
  });
});

// The new text takes the place of the old one, ahead of the file. Settling with the old body must
// not remove it, since that body is no longer what is stored. The rewrite makes the queued append
// needless.
it('sends of each run only the newest record, and no message twice', () => {
  const threadId = 'chat';
  const file = { kind: 'file', threadId, fileId: 'a.png' } satisfies ThreadWrite;
  const text = { kind: 'text', threadId, textKind: 'extract', key: 'a', text: 'old' } satisfies ThreadWrite;
  registry.enqueueThreadWrite({ kind: 'append', threadId, messages: [] });
  registry.enqueueThreadWrite(text);
  const [, sent] = registry.pendingThreadWrites();
  registry.enqueueThreadWrite(file);
  registry.enqueueThreadWrite({ ...text, text: 'new' });
  registry.settleThreadWrite(sent!.seq, sent!.body);
  registry.enqueueThreadWrite({ kind: 'rewrite', threadId, messages: [], revision: 1 });
  expect(registry.pendingThreadWrites().map(({ write }) => write)).toEqual([
    { ...text, text: 'new' },
    file,
    { kind: 'rewrite', threadId, messages: [], revision: 1 },
  ]);
});

// The two changes merge into one write with the newest meta and the union of the changed fields. A
// delete then clears everything queued for the conversation, the append included.
it('sends changes of one meta together, and of a deleted conversation nothing else', () => {
  const meta = (title: string) => ThreadMeta.parse({ id: 'chat', agentId: 'a', title, createdAt: '', updatedAt: '' });
  const change = (title: string, ...changed: string[]): void =>
    registry.enqueueThreadWrite({ kind: 'meta', threadId: 'chat', meta: meta(title), changed });
  change('one', 'title');
  change('two', 'title', 'webOff');
  const both = { kind: 'meta', threadId: 'chat', meta: meta('two'), changed: ['title', 'webOff'] };
  expect(registry.nextThreadWrite(0)?.write).toEqual(both);
  registry.enqueueThreadWrite({ kind: 'append', threadId: 'chat', messages: [] });
  registry.enqueueThreadWrite({ kind: 'delete', threadId: 'chat' });
  expect(registry.pendingThreadWrites().map(({ write }) => write)).toEqual([{ kind: 'delete', threadId: 'chat' }]);
});

// Siblings are compared without regard to case, so plan.md blocks Plan.md, and as 2 is taken the
// number becomes 3. A page gets the number before its extension, a folder at the very end, because
// .v1 is part of its name. Null means there is nothing to suggest.
it.each([
  ['markdown', 'Plan.md', ['plan.md', 'Plan 2.md'], 'Plan 3.md'],
  ['folder', 'Plan.v1', ['plan.v1'], 'Plan.v1 2'],
  ['markdown', 'a:b.md', [], 'a b.md'],
  ['markdown', '...', [], null],
  ['folder', 'a.md', [], null],
] as const)('suggests for the %s %s beside %j %s', (kind, name, siblings, suggestion) => {
  expect(suggestedName(kind, name, siblings)).toBe(suggestion);
});
