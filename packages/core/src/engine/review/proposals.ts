/*
 * Keeps changes waiting for review as checkpoints, and previews, applies or rejects them. A page's
 * change is stored as an edit of its document besides the two texts; other files have the texts
 * alone. Applying runs in a queue for each path, reads the proposal afresh there, and marks it
 * applied only once the change is in place. An edit that the document cannot take yet may be
 * prepared again once, on the device that made it.
 */
import {
  CHECKPOINT_SETTLED,
  errorCode,
  isPagePath,
  PROPOSAL_TEXT_MISSING,
  RpcError,
  STALE_OVERWRITE,
  type Actor,
  type Checkpoint,
  type MoveResult,
} from '@corvelane/protocol';
import { isHiddenPath } from '@corvelane/storage';
import { ORIGIN_AGENT, YjsShadowDoc } from '../../documents/shadow-doc.ts';
import type { Conversation } from '../../history/change-groups.ts';
import { moveBack } from '../../moves/renames.ts';
import { leadsElsewhere } from '../../workspace/real-paths.ts';
import { fileDelete, folderCreate, pageDelete } from '../deleting/deletes.ts';
import { onPageDocument } from '../pages/doc-open.ts';
import { fileNotFound, staleOverwrite } from '../refusals.ts';
import type { EngineState } from '../state.ts';
import { currentText } from '../writing/disk-text.ts';
import { EditWouldWait } from '../writing/text-change.ts';
import { writeThrough } from '../writing/write-path.ts';
import { type Change, changeOf, instantAfter, type PreparedEdit, prepareOn } from './prepared-edits.ts';

/**
 * A refusal is an answer, not an error: the proposal keeps its status and can be tried again, once
 * the page has arrived or the file has been looked at.
 */
type ApplyAnswer = { failedPages?: MoveResult['failedPages']; refused?: 'file_changed' | 'page_not_synced' };

/** Holds a change for review. A page's change is prepared as an edit, so that it lands on whatever the page becomes. */
export async function proposeWrite(
  engine: EngineState,
  path: string,
  actor: Actor,
  before: string,
  after: string,
  runId?: string,
  { threadId, toolCallId, via }: Conversation & { via?: string | undefined } = {},
): Promise<Checkpoint> {
  // One instant serves both the edit's stamp and the checkpoint.
  const at = new Date().toISOString();
  const stamps = { at, threadId, toolCallId, via };
  if (!isPagePath(path)) return engine.checkpoints.propose(path, actor, before, after, runId, stamps);
  return onPageDocument(
    engine,
    path,
    (document) => {
      // The stored `before` is the document's text at this moment, which can differ from the text
      // the caller worked on.
      const prepared = prepareOn(engine, document, { on: before, text: after }, actor, at);
      return engine.checkpoints.propose(path, actor, prepared.before, prepared.after, runId, {
        ...stamps,
        edit: prepared.edit,
      });
    },
    async () => {
      // A change to existing text needs its page. With an empty `before` the page may be new, so
      // its absence is fine.
      if (before !== '' && !(await engine.files.exists(path))) throw staleOverwrite(path);
    },
  );
}

/** Prepares a further change on top of a waiting proposal, so that the two stay one. Nothing for other files than pages. */
export async function prepareEdit(
  engine: EngineState,
  path: string,
  change: Change,
  proposalId: string | undefined,
  actor: Actor,
  at: string,
): Promise<(PreparedEdit & { endedAt: string }) | null> {
  if (!isPagePath(path)) return null;
  return onPageDocument(engine, path, (document) => {
    const proposal = proposalId === undefined ? null : engine.checkpoints.get(proposalId);
    // The joined proposal ends at least a millisecond after the one it extends, so the two
    // versions can be told apart.
    const endedAt = proposal ? instantAfter(proposal.endedAt) : at;
    let edit = proposal?.edit;
    // The waiting edit builds on parts this document lacks, so nothing can be stacked on it as it
    // is. The device that made it prepares it again from its texts; any other has to wait for the
    // missing parts.
    if (proposal && edit && document.wouldHold(Buffer.from(edit, 'base64'))) {
      if (!engine.checkpoints.madeHere(proposal.id)) {
        throw new RpcError(
          'This page has a change waiting for review whose text has not arrived on this device yet. Try again shortly.',
          PROPOSAL_TEXT_MISSING,
        );
      }
      // Keeps the proposal's own actor and instant, so the earlier part is not credited to whoever
      // adds to it now.
      edit = prepareOn(engine, document, changeOf(proposal), proposal.actor, proposal.endedAt).edit;
    }
    return { ...prepareOn(engine, document, change, actor, endedAt, edit), endedAt };
  });
}

/**
 * A delete is recorded as a change from the current text to nothing, and that text is what a later
 * restore of a page writes back. With `propose` false it is carried out at once, but still leaves
 * its checkpoint.
 */
export async function proposeDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  runId?: string,
  { propose = true, threadId, toolCallId }: Conversation & { propose?: boolean | undefined } = {},
): Promise<{ checkpointId: string; inboundLinks: number }> {
  if (!(await engine.files.exists(path))) throw fileNotFound(path);
  const before = await currentText(engine, path);
  const stamps = { intent: 'delete' as const, threadId, toolCallId };
  const { id } = engine.checkpoints.propose(path, actor, before, '', runId, stamps);
  // Counted before the delete can run, while the page is still there.
  const inboundLinks = (await engine.index.backlinksOf(path)).length;
  // The answer needs no look: a delete either throws or returns no refusal.
  if (!propose) await applyCheckpoint(engine, id);
  return { checkpointId: id, inboundLinks };
}

/** The text of the page as it is now, and as it would be with the proposal carried out. */
export async function previewCheckpoint(engine: EngineState, id: string): Promise<{ before: string; after: string }> {
  const proposal = found(engine, id);
  const { pagePath, before, after, edit, actor, endedAt } = proposal;
  // Without an edit, or without the page on this device, the stored texts are the best there is to
  // show.
  if (!edit || !(await engine.files.exists(pagePath))) return { before, after };
  return onPageDocument(engine, pagePath, (document) => {
    const update = Buffer.from(edit, 'base64');
    // Prepared again for the preview only; the stored proposal keeps its edit.
    if (document.wouldHold(update)) return textsOf(prepareOn(engine, document, changeOf(proposal), actor, endedAt));
    // The update goes into a copy, because the live document must not change before anyone has
    // agreed.
    const copy = YjsShadowDoc.fromState(document.encode());
    try {
      copy.applyUpdate(update, ORIGIN_AGENT);
      return { before: document.text(), after: copy.text() };
    } finally {
      copy.destroy();
    }
  });
}

const textsOf = ({ before, after }: PreparedEdit) => ({ before, after });

/** Carries a proposal out. Two who decide at once cannot both do so. */
export function applyCheckpoint(engine: EngineState, id: string): Promise<ApplyAnswer> {
  // Proposals for one path take turns. An unknown id queues under itself and then fails in
  // `found`.
  return engine.checkpointApplies.run(engine.checkpoints.get(id)?.pagePath ?? id, async () => {
    // Read inside the queue: the second of two deciders sees the status the first one set, and is
    // refused below.
    const proposal = found(engine, id);
    const { status, pagePath, after, intent, actor, endedAt, runId } = proposal;
    // 'rejected' is not among these, so a rejected proposal can still be carried out later.
    if (status === 'applied' || status === 'withdrawn') {
      throw new RpcError(`checkpoint ${id} is ${status} already`, CHECKPOINT_SETTLED);
    }
    // Somebody may have done the same by hand meanwhile. Then only the status changes, and the
    // file is left alone.
    if (await standsAlready(engine, proposal)) {
      engine.checkpoints.setStatus(id, 'applied', endedAt);
      return {};
    }
    await refuseHiddenOrLinked(engine, proposal);
    if (intent === 'delete') {
      const remove = isPagePath(pagePath) ? pageDelete : fileDelete;
      const { trashId } = await remove(engine, pagePath, actor, { alwaysTrash: true, history: 'none' });
      // The restore of a delete finds the trashed file through this id.
      if (trashId) engine.checkpoints.setTrashId(id, trashId);
      engine.checkpoints.setStatus(id, 'applied');
      return {};
    }
    if (intent === 'create_folder') {
      await folderCreate(engine, pagePath, actor);
      engine.checkpoints.setStatus(id, 'applied');
      return {};
    }
    if (intent === 'move') {
      // For a move, `after` holds the destination path, not a text.
      const { failedPages } = await moveBack(engine, pagePath, after, actor, { history: 'none' });
      engine.checkpoints.setStatus(id, 'applied');
      return { failedPages };
    }
    if (proposal.edit) {
      const answer = await landEdit(engine, proposal, true);
      // Read again, because landing may have gone on with a newer shape of the proposal, with
      // another `endedAt`.
      if (!answer.refused) engine.checkpoints.setStatus(id, 'applied', found(engine, id).endedAt);
      return answer;
    }
    const writtenAt = new Date().toISOString();
    // A page merges; any other file must still be the one that was reviewed.
    const basedOn = isPagePath(pagePath) ? undefined : proposal.before;
    try {
      await writeThrough(engine, pagePath, after, actor, { writtenAt, runId, basedOn });
    } catch (error) {
      // Only files that are no pages are compared with the reviewed text, so only they turn
      // staleness into a refusal.
      if (basedOn !== undefined && errorCode(error) === STALE_OVERWRITE) return { refused: 'file_changed' };
      throw error;
    }
    engine.checkpoints.setStatus(id, 'applied', writtenAt);
    return {};
  });
}

/** The person agreed to the path on the card. Nobody's proposal changes what is hidden, or what a link has put there since. */
async function refuseHiddenOrLinked(engine: EngineState, { intent, pagePath, after }: Checkpoint): Promise<void> {
  // Both ends of a move are paths and both are checked; for other intents `after` is text or
  // empty.
  for (const path of intent === 'move' ? [pagePath, after] : [pagePath]) {
    if (isHiddenPath(path)) throw new Error(`${path} is hidden, so this change is not carried out.`);
    if (await leadsElsewhere(engine.files, path)) {
      throw new Error(`A link leads from ${path} to another place, so this change is not carried out.`);
    }
  }
}

/** Lands a later shape that another device approved of a change that is applied here already. */
export function reapplyCheckpoint(engine: EngineState, id: string): Promise<ApplyAnswer> {
  return engine.checkpointApplies.run(engine.checkpoints.get(id)?.pagePath ?? id, async () => {
    const applied = engine.checkpoints.get(id);
    if (applied?.status !== 'applied' || !applied.edit) throw new Error(`checkpoint ${id} is no applied page change`);
    return landEdit(engine, applied, true);
  });
}

export function rejectCheckpoint(engine: EngineState, id: string): void {
  const proposal = found(engine, id);
  engine.checkpoints.setStatus(id, 'rejected', proposal.edit ? proposal.endedAt : undefined);
}

export function found(engine: EngineState, id: string): Checkpoint {
  const checkpoint = engine.checkpoints.get(id);
  if (!checkpoint) throw new Error(`checkpoint not found: ${id}`);
  return checkpoint;
}

/**
 * Tells whether the outcome is there already. A move from a.md to b.md counts as done when a.md is
 * gone and b.md exists; if both exist, it still has to run. A write is never assumed done.
 */
async function standsAlready(engine: EngineState, { intent, pagePath, after }: Checkpoint): Promise<boolean> {
  if (intent === 'write') return false;
  const exists = await engine.files.exists(pagePath);
  if (intent === 'delete') return !exists;
  if (intent === 'create_folder') return exists;
  return !exists && (await engine.files.exists(after));
}

async function landEdit(engine: EngineState, proposal: Checkpoint, mayTryAgain: boolean): Promise<ApplyAnswer> {
  const { pagePath, before, after, actor, endedAt, edit, runId } = proposal;
  // The proposal was made on a page with text. If that page is not here, landing the edit would
  // start from nothing, so it waits.
  if (before !== '' && !(await engine.files.exists(pagePath))) return { refused: 'page_not_synced' };
  try {
    const update = Buffer.from(edit ?? '', 'base64');
    await writeThrough(engine, pagePath, after, actor, { edit: update, writtenAt: endedAt, runId });
    return {};
  } catch (error) {
    // Only an edit that the document cannot take yet is worth a second attempt; other failures go
    // to the caller.
    if (!(error instanceof EditWouldWait)) throw error;
    const remade = mayTryAgain ? await remadeHere(engine, proposal) : null;
    // The second call passes false, so there are at most two attempts.
    return remade ? landEdit(engine, remade, false) : { refused: 'page_not_synced' };
  }
}

/** Only the device that made a proposal may prepare it again: every other must land the same items. */
async function remadeHere(engine: EngineState, { id, pagePath }: Checkpoint): Promise<Checkpoint | null> {
  if (!engine.checkpoints.madeHere(id)) return null;
  return onPageDocument(engine, pagePath, (document) => {
    const proposal = found(engine, id);
    // The proposal may have been prepared again since it was read. If its stored edit fits now, it
    // is used as it stands.
    if (!proposal.edit || !document.wouldHold(Buffer.from(proposal.edit, 'base64'))) return proposal;
    const { actor, endedAt, runId, toolCallId } = proposal;
    const prepared = prepareOn(engine, document, changeOf(proposal), actor, endedAt);
    // The new shape is stored before it lands, so that the checkpoint and the page hold the same
    // edit.
    return engine.checkpoints.takeShape(id, { ...prepared, endedAt, runId, toolCallId });
  });
}
