/*
 * Decides how a file gets its new content: as a proposal that waits among the checkpoints, as text
 * through `writeThrough`, or as bytes put straight on the disk. The first two meet in `fileWrite`,
 * which makes its checks before it chooses, so a proposed write is refused on the same grounds as
 * a direct one. `writeThrough` brings its own lock, history and announcements; the byte writers
 * handle locks, own-file marks and tree updates here, as far as each needs them. An import uses
 * both roads.
 */
import { chmod, rename, stat } from 'node:fs/promises';
import { isDocumentPath, isPagePath, type Actor, type Checkpoint } from '@corvelane/protocol';
import { mergedText } from '../../documents/merged-change.ts';
import { BYTES_JUDGED, irreplaceableReason, officeTargetFor, unwritableReason } from '../../formats/index.ts';
import { copyDroppedFiles } from '../../intake/dropped-files.ts';
import { namesIn, writeUnderFreeName } from '../../intake/write-under-free-name.ts';
import { attachmentFolder, relativeLink, safeAttachmentName } from '../../workspace/attachments.ts';
import { loadSettings } from '../../workspace/settings.ts';
import { raisePageEvent, treeChanged } from '../announce.ts';
import { assertFolder } from '../folder-there.ts';
import { lockPath } from '../locks.ts';
import { statePathFor } from '../reads.ts';
import { assertNameIsSafe, fileNotFound, staleOverwrite } from '../refusals.ts';
import { prepareEdit, proposeWrite } from '../review/proposals.ts';
import type { EngineState } from '../state.ts';
import { currentText } from './disk-text.ts';
import type { WriteOptions } from './page-writes.ts';
import { writeThrough } from './write-path.ts';

interface FileWriteOptions extends WriteOptions {
  /**
   * `content` is only the part to add. It goes after the waiting draft's text if there is one,
   * else after the live text.
   */
  append?: boolean | undefined;
  /** What the writer read of a page, if others have typed since. */
  knownText?: string | undefined;
  /** The runs of this conversation whose waiting change this write may extend. */
  draftRuns?: readonly string[] | undefined;
}

/** Writes a text to any file. Several proposed writes of one conversation grow into one proposal. */
export async function fileWrite(
  engine: EngineState,
  path: string,
  content: string,
  actor: Actor,
  options: FileWriteOptions = {},
): Promise<{ checkpointId: string; bytes: number }> {
  const { propose, append, basedOn, knownText, runId, threadId, toolCallId, via } = options;
  const unwritable = unwritableReason(path);
  if (unwritable) throw new Error(unwritable);
  const existed = await engine.files.exists(path);
  if (existed) await refuseToReplaceData(engine, path);
  const draft = propose ? draftOf(engine, path, actor, options) : undefined;
  const live = existed ? await currentText(engine, path) : '';
  // A writer that continues a draft builds on its own proposed text: with "a" on disk and "ab"
  // waiting, `basedOn` must be "ab".
  const expected = draft ? draft.after : live;
  if (basedOn !== undefined && basedOn !== expected) throw staleOverwrite(path);
  if (existed && actor.kind === 'agent' && basedOn === undefined && !append) refuseUnread(engine, path, runId);
  // A draft already holds plain text, so adding to one is allowed even for an office file.
  if (append && existed && !draft && officeTargetFor(path)) {
    throw new Error(`${path} is a document that cannot be appended to. Read it, then write it whole.`);
  }
  const wanted = knownText === undefined ? content : mergedText(knownText, expected, content);
  const text = append ? expected + content : wanted;

  if (draft) {
    const at = new Date().toISOString();
    const prepared = await prepareEdit(engine, path, { on: draft.after, text }, draft.id, actor, at);
    // `before` stays the draft's first one unless `prepareEdit` answers otherwise: a draft from
    // "a" to "ab", rewritten as "abc", becomes one proposal from "a" to "abc".
    const grown = engine.checkpoints.updatePending(draft.id, {
      ...(prepared ?? { before: draft.before, after: text, endedAt: at }),
      runId: runId ?? draft.runId,
      toolCallId: toolCallId ?? draft.toolCallId,
    });
    return { checkpointId: grown.id, bytes: grown.after.length };
  }
  if (propose) {
    const proposal = await proposeWrite(engine, path, actor, live, text, runId, { threadId, toolCallId, via });
    return { checkpointId: proposal.id, bytes: proposal.after.length };
  }
  const stamps = { runId, threadId, toolCallId, basedOn, via, append };
  // Passes `wanted`, not `text`, because `writeThrough` puts the current text in front itself,
  // under the lock. Appending "c" to "ab" would otherwise give "ababc".
  const checkpoint = await writeThrough(engine, path, wanted, actor, { ...stamps, checkpoint: 'immediate' });
  if (!isPagePath(path)) treeChanged(engine, [path]);
  return { checkpointId: checkpoint?.id ?? '', bytes: text.length };
}

/** Nothing keeps the bytes of a file that holds no text, so none is written over them. */
async function refuseToReplaceData(engine: EngineState, path: string): Promise<void> {
  if (isDocumentPath(path) || officeTargetFor(path)) return;
  // Documents and office files have left by now; for the rest the first `BYTES_JUDGED` bytes
  // decide, so a large file is not read whole.
  const reason = irreplaceableReason(path, await engine.files.readStart(path, BYTES_JUDGED));
  if (reason) throw new Error(reason);
}

/** The newest waiting change that this write continues. */
function draftOf(engine: EngineState, path: string, actor: Actor, options: FileWriteOptions): Checkpoint | undefined {
  const { runId, threadId, draftRuns } = options;
  return engine.checkpoints.list({ pagePath: path, status: 'pending' }).find((proposal) => {
    if (proposal.intent !== 'write' || proposal.actor.id !== actor.id) return false;
    // With a thread and a list of runs, drafts from other listed runs of the same thread count
    // too. Otherwise the run must be the same, and two missing run ids match each other.
    if (draftRuns && threadId) return proposal.threadId === threadId && draftRuns.includes(proposal.runId ?? '');
    return proposal.runId === runId;
  });
}

/** What another run wrote last must be read before it is overwritten. */
function refuseUnread(engine: EngineState, path: string, runId: string | undefined): void {
  // Null means that no run is on record, and the write passes. If "r1" wrote last, "r2" is
  // refused, and so is a write without a run id.
  const last = engine.checkpoints.lastRunOn(path);
  if (last !== null && last !== runId) throw staleOverwrite(path);
}

/**
 * Writes an artifact's HTML without the draft and staleness checks of `fileWrite`: each proposal
 * stands on its own, with the text current at that moment as its `before`.
 */
export async function artifactWrite(
  engine: EngineState,
  path: string,
  html: string,
  actor: Actor,
  options: WriteOptions = {},
): Promise<{ checkpointId: string }> {
  const { runId, threadId, toolCallId } = options;
  if (options.propose) {
    const before = await currentText(engine, path);
    return { checkpointId: engine.checkpoints.propose(path, actor, before, html, runId, { threadId, toolCallId }).id };
  }
  const stamps = { runId, threadId, toolCallId, checkpoint: 'immediate' as const };
  return { checkpointId: (await writeThrough(engine, path, html, actor, stamps))?.id ?? '' };
}

/**
 * Stores an artifact's state in a sidecar file; it takes no path lock here and records no
 * checkpoint. The path is listed as the engine's own first, so the entry exists by the time the
 * file changes.
 */
export async function artifactStateWrite(engine: EngineState, path: string, state: string): Promise<{ bytes: number }> {
  const sidecar = statePathFor(path);
  engine.own.files.add(sidecar);
  await engine.files.writeAtomic(sidecar, state);
  return { bytes: state.length };
}

/**
 * Writes bytes under the path's lock. A document that exists is refused, since bytes put over it
 * here would bypass its shadow document and history.
 */
export async function fileWriteBinary(
  engine: EngineState,
  path: string,
  bytes: Uint8Array,
  actor?: Actor,
): Promise<void> {
  await engine.files.land(path);
  await lockPath(engine, path, async () => {
    assertNameIsSafe(path);
    const existed = await engine.files.exists(path);
    if (existed && isDocumentPath(path)) {
      throw new Error(`${path} already exists as a document; a script cannot replace one with a file`);
    }
    engine.own.files.add(path);
    await engine.files.disk.writeBinary(path, bytes);
    raisePageEvent(engine, existed ? 'page.changed' : 'page.created', path, actor);
    treeChanged(engine, [path]);
  });
}

/**
 * Gives a path the file that was brought down beside it, which keeps its identity on the way. `isAsKnown` looks once more
 * at what it replaces; answers whether it did.
 */
export async function fileTake(
  engine: EngineState,
  path: string,
  prepared: string,
  isAsKnown: () => Promise<boolean>,
): Promise<boolean> {
  return lockPath(engine, path, async () => {
    assertFolder(engine);
    // Asked under the lock, so no other locked write can come between the answer and the rename.
    // On false the prepared file stays where it is.
    if (!(await isAsKnown())) return false;
    const target = engine.files.abs(path);
    const replaced = await stat(target).catch(() => null);
    // The mask drops the file type and keeps the permission bits: 0o100644 becomes 0o644. This
    // comes before the rename, so the target never shows the prepared file's own mode.
    if (replaced) await chmod(prepared, replaced.mode & 0o7777);
    engine.own.files.add(path);
    await rename(prepared, target);
    raisePageEvent(engine, replaced ? 'page.changed' : 'page.created', path);
    treeChanged(engine, [path]);
    return true;
  });
}

/** Puts a file where the workspace keeps its attachments, and answers the link to it from the page. */
export async function attachmentWrite(
  engine: EngineState,
  pagePath: string,
  name: string,
  bytes: Uint8Array,
): Promise<{ relPath: string; link: string }> {
  const { attachmentLocation: location, attachmentPath } = (await loadSettings(engine.root)).files;
  const relPath = await fileAdd(engine, attachmentFolder(pagePath, { location, path: attachmentPath }), name, bytes);
  return { relPath, link: relativeLink(pagePath, relPath) };
}

/** Puts a file into a folder, which is made if need be, under the first free form of its name. Answers its path. */
export async function fileAdd(engine: EngineState, folder: string, name: string, bytes: Uint8Array): Promise<string> {
  if (folder) await engine.files.mkdirp(folder);
  const siblings = await namesIn(engine.files, folder);
  const path = await writeUnderFreeName(safeAttachmentName(name), false, folder, siblings, (free) =>
    engine.files.writeNew(free, bytes),
  );
  treeChanged(engine, [path]);
  return path;
}

/** Copies files and folders from outside into the workspace; the sources stay as they are. */
export async function importFiles(
  engine: EngineState,
  sources: readonly string[],
  into: string,
  actor: Actor,
): Promise<{ imported: string[]; failed: { path: string; code: string }[] }> {
  // An empty `into` is not looked up. A missing target, or one that is a file, is refused before
  // anything is copied.
  if (into && !(await engine.files.stat(into).catch(() => null))?.directory) throw fileNotFound(into);
  const made: string[] = [];
  const result = await copyDroppedFiles(
    {
      files: engine.files,
      // Not added to `made`: `writeThrough` announces a new file in the tree itself.
      writeDocument: async (path, text) => {
        await writeThrough(engine, path, text, actor, { create: true, checkpoint: 'immediate' });
      },
      copyFile: async (source, path) => {
        await engine.files.copyIn(source, path);
        engine.own.files.add(path);
        made.push(path);
        raisePageEvent(engine, 'page.created', path, actor);
      },
      makeFolder: async (path) => {
        await engine.files.mkdir(path);
        made.push(path);
      },
    },
    sources,
    into,
  );
  if (made.length) treeChanged(engine, made);
  return result;
}
